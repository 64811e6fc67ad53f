#pragma once

// The language of the interface. Follows the setting "ui.language"; pages listen to it
// and refresh. Main thread only.

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/texts/local_text.h"
#include "KolvaSettings/logic/texts/ui_strings.h"

namespace kolva::settings {

class ConfigModel;

// What the user prefers, first things first: "zh-CN", "en-US".
std::vector<std::string> preferredLanguages();

class Localizer : public Observable {
 public:
  explicit Localizer(std::string directory, const std::string& setting = "auto",
                     std::vector<std::string> systemLanguages = preferredLanguages());

  const UIStrings& strings() const { return strings_; }
  const std::vector<UILanguage>& languages() const { return languages_; }
  const std::string& directory() const { return directory_; }

  std::string tr(std::string_view key) const { return strings_(key); }
  std::string tr(const LocalText& text) const { return text.resolve(strings_); }
  std::string format(std::string_view key, const std::vector<std::string>& args,
                     const NamedTexts& named = {}) const {
    return strings_.format(key, args, named);
  }

  void update(const std::string& setting);
  void follow(const std::shared_ptr<ConfigModel>& model);

 private:
  const std::string directory_;
  const std::vector<std::string> systemLanguages_;
  const std::vector<UILanguage> languages_;
  UIStrings strings_;
  Subscription following_;
};

}  // namespace kolva::settings
