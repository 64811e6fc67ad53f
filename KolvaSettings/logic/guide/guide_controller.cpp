/*
 * Works out how far the input method is set up and which page opens first. The desktop's sources
 * are boiled down to one state, which refresh fetches through the query and passes on to observers
 * only when it differs. The first page depends on the command line and on the guide memory, whose
 * lasting form is a single text preference.
 */
#include "KolvaSettings/logic/guide/guide_controller.h"

#include <algorithm>

#include "formats/info_plist.h"
#include "platform/files.h"
#include "platform/preferences.h"

namespace kolva::settings {

const char* messageKey(InputSourceState state) {
  switch (state) {
    case InputSourceState::unknown:
      return "mac.guide.state_unknown";
    case InputSourceState::notListed:
      return "mac.guide.state_not_listed";
    case InputSourceState::notEnabled:
      return "mac.guide.state_not_enabled";
    case InputSourceState::enabled:
      return "mac.guide.state_enabled";
    case InputSourceState::selected:
      return "mac.guide.state_selected";
  }
  return "";
}

const char* symbol(InputSourceState state) {
  switch (state) {
    case InputSourceState::unknown:
      return "circle-question-mark";
    case InputSourceState::notListed:
      return "triangle-alert";
    case InputSourceState::notEnabled:
      return "circle";
    // Both count as done, so they share a symbol; only their messages differ.
    case InputSourceState::enabled:
    case InputSourceState::selected:
      return "circle-check";
  }
  return "";
}

// The furthest source decides, and selected outweighs enabled: one source that is enabled and
// another that is selected give selected.
InputSourceState inputSourceState(const std::vector<InputSource>& sources) {
  if (sources.empty()) return InputSourceState::notListed;
  const auto any = [&](bool InputSource::*flag) {
    return std::any_of(sources.begin(), sources.end(), [&](const auto& one) { return one.*flag; });
  };
  if (any(&InputSource::selected)) return InputSourceState::selected;
  return any(&InputSource::enabled) ? InputSourceState::enabled : InputSourceState::notEnabled;
}

bool DefaultsGuideMemory::finished() const {
  std::string value;
  // A preference that is absent or holds other text means unfinished, which is why
  // setFinished(false) can write an empty text.
  return platform::read_preference(domain_, key, &value) && value == "true";
}

void DefaultsGuideMemory::setFinished(bool finished) {
  platform::write_preference(domain_, key, finished ? "true" : "");
}

std::string GuideController::inputMethodName(const std::string& language,
                                             const std::string& fallback) const {
  // The fallback serves both when there is no name function and when it finds no name.
  return (parts_.name ? parts_.name(language) : std::nullopt).value_or(fallback);
}

void GuideController::refresh() {
  if (!parts_.query) return;
  const InputSourceState state = parts_.query();
  if (state == state_) return;
  // Stored before the notice goes out, so that observers who ask for the state get the new one.
  state_ = state;
  changed();
}

void GuideController::openKeyboardSettings() {
  // A later success clears an earlier failure. Observers are told each time, even if the outcome
  // is the same.
  paneFailed_ = !parts_.openKeyboardSettings();
  changed();
}

SettingsPage GuideController::initialPage(const std::vector<std::string>& arguments) const {
  const auto has = [&](const char* option) {
    return std::find(arguments.begin(), arguments.end(), option) != arguments.end();
  };
  if (has("--guide")) return SettingsPage::guide;
  // A named page wins over an unfinished guide, but --guide above wins over both.
  if (has("--page") || !isFirstRun()) return Router::initialPage(arguments);
  return SettingsPage::guide;
}

namespace InputMethodNames {

std::optional<std::string> displayName(const std::string& bundle, const std::string& language) {
  const std::string contents = bundle + (bundle.ends_with('/') ? "Contents/" : "/Contents/");
  const std::string texts = language.starts_with("zh") ? "zh-Hans.lproj" : "en.lproj";
  // The localized name comes first. A file that can't be read, or one with no name or an empty
  // one, leads on to Info.plist.
  for (const std::string& file :
       {contents + "Resources/" + texts + "/InfoPlist.strings", contents + "Info.plist"}) {
    std::string xml;
    if (!platform::read_file(file, 1 << 20, &xml)) continue;
    const mivora::InfoPlist info = mivora::parse_info_plist(xml);
    const auto found = info.find("CFBundleDisplayName");
    if (found != info.end() && !found->second.empty()) return found->second;
  }
  return {};
}

}  // namespace InputMethodNames
}  // namespace kolva::settings
