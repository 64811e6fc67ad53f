#pragma once

// The settings that this application edits: what each may be, and what it is when the
// settings document doesn't say. Tables are built once; any thread may read them.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "KolvaSettings/logic/settings/config_key.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

using Strings = std::vector<std::string>;

// Which values a setting takes.
struct ValueKind {
  enum class Case {
    integer,     // within `lower` and `upper`
    choice,      // one of `choices`
    choiceList,  // some of `choices`, none twice
    scheme,      // one of `choices`, or an imported scheme pack
    boolean,
    languageCode,
    pluginID,      // may be empty
    fuzzyPresets,  // named groups of similar sounds
  };
  Case kind = Case::boolean;
  int64_t lower = 0;
  int64_t upper = 0;
  Strings choices;

  bool operator==(const ValueKind&) const = default;
};

struct ConfigKeySpec {
  ConfigKey key;
  ValueKind kind;
  JSONValue defaultValue;

  bool accepts(const JSONValue& value) const;
};

namespace ConfigSchema {

inline constexpr int minPageSize = 3, maxPageSize = 10;
inline constexpr int maxFuzzyPresets = 20;
inline constexpr int maxFuzzyPresetNameChars = 20;
inline constexpr std::array fontPoints = {12, 14, 17};

const Strings& inputStyles();
const Strings& shuangpinSchemes();
const Strings& auxSchemes();
const Strings& settingsThemes();
const Strings& themes();
const Strings& layouts();
const Strings& fuzzyGroups();
const Strings& pageUpKeys();
const Strings& pageDownKeys();
const Strings& auxCodeKeys();
const Strings& auxCodeMatches();
const Strings& chineseTargets();
const Strings& englishTargets();
const Strings& translatorDevices();  // that a stored setting may name
const Strings& voiceModels();
const Strings& voiceLanguages();
const Strings& voiceKeyModes();

// What the built-in translator runs on when it is switched on for the first time.
inline constexpr std::string_view defaultTranslatorDevice = "cpu";

const std::vector<ConfigKeySpec>& specs();
// Null for a setting that isn't ours.
const ConfigKeySpec* spec(const ConfigKey& key);

// Every default in its place.
JSONValue defaultDocument();

// The document's value, else the default, else null.
JSONValue effectiveValue(const JSONValue& document, const ConfigKey& key);

}  // namespace ConfigSchema

// How stored values are offered on the pages. `titleKey` is the key of a text.

enum class FontSizeChoice { small, medium, large };
inline constexpr std::array allFontSizes = {FontSizeChoice::small, FontSizeChoice::medium,
                                            FontSizeChoice::large};
std::string titleKey(FontSizeChoice size);
int pointSize(FontSizeChoice size);
FontSizeChoice fontSizeForPoint(int64_t point);

enum class SettingsTheme { system, light, dark };
inline constexpr std::array allSettingsThemes = {SettingsTheme::system, SettingsTheme::light,
                                                 SettingsTheme::dark};
std::string storedName(SettingsTheme theme);
std::string titleKey(SettingsTheme theme);
SettingsTheme storedTheme(std::string_view text);

namespace InputStyleChoice {
std::string shown(std::string_view stored);
std::string titleKey(std::string_view style);
}  // namespace InputStyleChoice

namespace ShuangpinChoice {
std::string titleKey(std::string_view scheme);
}

namespace PageKeyChoice {
std::string titleKey(std::string_view key);
}

namespace LearningKeys {
inline constexpr const char* chineseTarget = "learning.chinese_target";
inline constexpr const char* englishTarget = "learning.english_target";
inline constexpr const char* digits = "learning.digits_type_translation";
inline constexpr const char* translator = "learning.translator";
inline constexpr const char* device = "learning.translator_device";
// Of a source language.
constexpr const char* target(std::string_view of) {
  return of == "en" ? englishTarget : chineseTarget;
}
}  // namespace LearningKeys

namespace VoiceKeys {
inline constexpr const char* enable = "voice.enable";
inline constexpr const char* model = "voice.model";
inline constexpr const char* language = "voice.language";
inline constexpr const char* itn = "voice.itn";
inline constexpr const char* keyMode = "voice.key_mode";
}  // namespace VoiceKeys

}  // namespace kolva::settings
