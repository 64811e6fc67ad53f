/*
 * Works out the interface language and keeps its strings loaded. The environment gives the user's
 * preferred tags, and the setting is resolved against these and the languages found in the
 * directory. follow() ties this to a model: its changes lead to update(), which tells listeners
 * only when the resolved language is a different one.
 */
#include "KolvaSettings/logic/texts/localizer.h"

#include <algorithm>
#include <cstdlib>

#include "KolvaSettings/logic/settings/config_model.h"

namespace kolva::settings {

std::vector<std::string> preferredLanguages() {
  std::vector<std::string> tags;
  for (const char* variable : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* set = std::getenv(variable);
    std::string_view left = set ? set : "";
    // "zh_CN:zh:en", or "zh_CN.UTF-8@pinyin".
    while (!left.empty()) {
      const size_t colon = std::min(left.find(':'), left.size());
      // The search for "." or "@" covers all that is left, but a hit beyond the colon cuts
      // nothing. "zh_CN:zh:en" yields zh-CN, zh and en; "zh_CN.UTF-8@pinyin" yields zh-CN.
      std::string tag(left.substr(0, colon).substr(0, left.find_first_of(".@")));
      left.remove_prefix(std::min(colon + 1, left.size()));
      std::replace(tag.begin(), tag.end(), '_', '-');
      // LC_ALL=C adds no tag, yet still hides LANG through the break below.
      if (!tag.empty() && tag != "C" && tag != "POSIX") tags.push_back(std::move(tag));
    }
    // Of the last three, the first that is set counts alone.
    if (set && *set && std::string_view(variable) != "LANGUAGE") break;
  }
  return tags;
}

// The strings are loaded from the other three members, which must stay declared before them.
Localizer::Localizer(std::string directory, const std::string& setting,
                     std::vector<std::string> systemLanguages)
    : directory_(std::move(directory)),
      systemLanguages_(std::move(systemLanguages)),
      languages_(UIStrings::availableLanguages(directory_)),
      strings_(UIStrings::load(UIStrings::resolveLanguage(setting, languages_, systemLanguages_),
                               directory_)) {}

void Localizer::update(const std::string& setting) {
  const std::string language = UIStrings::resolveLanguage(setting, languages_, systemLanguages_);
  if (language == strings_.language()) return;
  // Replaced before the listeners run, as they read the new strings at once.
  strings_ = UIStrings::load(language, directory_);
  changed();
}

void Localizer::follow(const std::shared_ptr<ConfigModel>& model) {
  // The weak pointer keeps this listener from holding the model alive.
  const auto apply = [this, weak = std::weak_ptr(model)] {
    const auto followed = weak.lock();
    if (!followed) return;
    const JSONValue setting = followed->value("ui.language");
    // A setting that is not a string counts as automatic.
    update(setting.stringValue() ? *setting.stringValue() : std::string(UIStrings::autoLanguage));
  };
  // Replaces, and so ends, any earlier following.
  following_ = model->subscribe(apply);
  // Applied once by hand, so the language fits without waiting for a change.
  apply();
}

}  // namespace kolva::settings
