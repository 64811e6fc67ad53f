/*
 * Holds the table of settings, with the kind of value and the default for each, and answers
 * questions from it. The table is built on the first call of `specs()`; `spec()` indexes its rows
 * by key, `accepts` checks a value against a row's kind, and `effectiveValue` falls back to a
 * row's default when a document has no value. The choice lists are built on first use in the same
 * way and serve both the table and the pages. The functions at the end map stored values to text
 * keys and back, and give unknown values a fallback instead of failing.
 */
#include "KolvaSettings/logic/settings/config_schema.h"

#include <algorithm>
#include <map>

#include "KolvaSettings/logic/models/model_rules.h"
#include "KolvaSettings/logic/packs/glossary_catalog.h"
#include "KolvaSettings/logic/packs/voice_model_kind.h"
#include "KolvaSettings/logic/settings/fuzzy_presets.h"
#include "KolvaSettings/logic/texts/ui_strings.h"
#include "formats/scheme_ref.h"

namespace kolva::settings {

// Splits at the dots and drops empty parts, so "a..b" gives the same path as "a.b".
// "engine.page_size" becomes {"engine", "page_size"}.
ConfigKey::ConfigKey(std::string_view dotted) {
  while (!dotted.empty()) {
    // Without a further dot `find` returns `npos`; taking the smaller of that and the size makes
    // the rest of the text the last part.
    const size_t dot = std::min(dotted.find('.'), dotted.size());
    if (dot > 0) path.emplace_back(dotted.substr(0, dot));
    // Skips the part and its dot. The last part has no dot behind it, hence the limit, since
    // `remove_prefix` must not go past the end.
    dotted.remove_prefix(std::min(dot + 1, dotted.size()));
  }
}

std::string ConfigKey::description() const {
  std::string text;
  for (const std::string& part : path) text += (text.empty() ? "" : ".") + part;
  return text;
}

namespace {

// Null counts as not contained, so `accepts` can pass on the result of `stringValue()` without
// first checking that the value is a string.
bool contains(const Strings& list, const std::string* text) {
  return text && std::find(list.begin(), list.end(), *text) != list.end();
}

bool isImportedScheme(const std::string& text) {
  mivora::SchemeRef ref;
  return mivora::parse_scheme_ref(text, &ref) && ref.imported;
}

// Every element is readable by `name`, and no name comes twice.
template <typename Name>
bool allDifferent(const JSONValue::Array& elements, const Name& name) {
  // Searched from the start for each element, which is fine for the short lists of groups and
  // presets checked here. An empty array passes.
  Strings seen;
  return std::all_of(elements.begin(), elements.end(), [&](const JSONValue& element) {
    const std::optional<std::string> text = name(element);
    if (!text || contains(seen, &*text)) return false;
    seen.push_back(*text);
    return true;
  });
}

// Relies on `ValueKind` having `boolean` as its default case.
ValueKind boolean() { return {}; }
// Both bounds are allowed values.
ValueKind integer(int64_t lower, int64_t upper) {
  return {ValueKind::Case::integer, lower, upper, {}};
}
ValueKind choice(const Strings& of) { return {ValueKind::Case::choice, 0, 0, of}; }
ValueKind choiceList(const Strings& of) { return {ValueKind::Case::choiceList, 0, 0, of}; }
ValueKind scheme(const Strings& builtin) { return {ValueKind::Case::scheme, 0, 0, builtin}; }
ValueKind kind(ValueKind::Case of) { return {of, 0, 0, {}}; }

// Puts the empty string first, as the choice that stands for none. The list is taken by value, so
// the caller's own list stays as it is.
Strings withNone(Strings choices) {
  choices.insert(choices.begin(), "");
  return choices;
}

// A row is the dotted key, the kind and the default. A new setting needs a default that its own
// kind accepts and a key that no other row has, because `spec()` keeps only the first row of a
// key.
std::vector<ConfigKeySpec> makeSpecs() {
  using namespace ConfigSchema;
  // One upper limit is shared by the four context lengths; 0 is allowed as well.
  const ValueKind context = integer(0, ModelRules::mostContext);
  const ValueKind pluginID = kind(ValueKind::Case::pluginID);
  return {
      // General
      {"engine.input_style", choice(inputStyles()), "full"},
      {"engine.shuangpin_scheme", scheme(shuangpinSchemes()), "xiaohe_shuangpin"},
      {"advanced.aux_code", boolean(), false},
      {"advanced.aux_code_scheme", scheme(auxSchemes()), "components"},
      {"ui.language", kind(ValueKind::Case::languageCode), "auto"},
      {"ui.settings_theme", choice(settingsThemes()), ""},
      {"english.word_mode", boolean(), true},
      {"english.correction", boolean(), true},
      {"english.mixed_in_sentence", boolean(), false},
      {"engine.auto_space", boolean(), true},
      {"engine.emoji_candidates", boolean(), true},
      {"engine.slash_symbols", boolean(), true},
      {"vexa.enable", boolean(), false},
      {"vexa.exact_pinyin_first", boolean(), false},
      {"vexa.next_words", boolean(), true},
      // Skin
      {"theme", choice(themes()), "moon_light"},
      {"style.font_point", integer(8, 72), 14},
      {"style.layout", choice(layouts()), "vertical"},
      {"engine.page_size", integer(minPageSize, maxPageSize), 7},
      {"style.pinyin_in_candidates", boolean(), false},
      {"style.expand_on_down", boolean(), true},
      // Fuzzy pinyin
      {"engine.fuzzy_pinyin", boolean(), true},
      {"engine.fuzzy_groups", choiceList(fuzzyGroups()), JSONValue::Array{}},
      {"engine.fuzzy_presets", kind(ValueKind::Case::fuzzyPresets), JSONValue::Array{}},
      // Keys
      {"shortcuts.page_up", choice(pageUpKeys()), "-"},
      {"shortcuts.page_down", choice(pageDownKeys()), "="},
      // Learning candidates
      {"engine.candidate_learning", boolean(), true},
      // Phrases
      {"phrases.enable", boolean(), true},
      {"phrases.builtin_date", boolean(), true},
      {"phrases.builtin_time", boolean(), true},
      {"phrases.builtin_week", boolean(), true},
      // Advanced
      {"advanced.u_mode", boolean(), true},
      {"advanced.v_mode", boolean(), true},
      {"advanced.aux_code_key", choice(auxCodeKeys()), "`"},
      {"advanced.aux_code_match", choice(auxCodeMatches()), "last"},
      {"advanced.aux_code_show", boolean(), false},
      {"punctuation.auto_pair", boolean(), false},
      // Privacy
      {"privacy.experience_program", boolean(), false},
      {"privacy.collect_input", boolean(), false},
      // Learning and translation
      {LearningKeys::chineseTarget, choice(chineseTargets()), ""},
      {LearningKeys::englishTarget, choice(englishTargets()), ""},
      {LearningKeys::digits, boolean(), false},
      {LearningKeys::translator, boolean(), false},
      {LearningKeys::device, choice(withNone(translatorDevices())), ""},
      // Voice
      {VoiceKeys::enable, boolean(), false},
      {VoiceKeys::model, choice(voiceModels()), "sensevoice"},
      {VoiceKeys::language, choice(voiceLanguages()), "auto"},
      {VoiceKeys::itn, boolean(), true},
      {VoiceKeys::keyMode, choice(voiceKeyModes()), "tap"},
      // Models and plugins
      {"context.rank", context, 128},
      {"context.compose", context, 128},
      {"context.next", context, 256},
      {"context.translate", context, 32},
      {"plugins.enable", boolean(), false},
      {"plugins.rank", pluginID, ""},
      {"plugins.compose", pluginID, ""},
      {"plugins.next", pluginID, ""},
      {"plugins.translate", pluginID, ""},
      {"plugins.voice", pluginID, ""},
      {"plugins.translate_paused", pluginID, ""},
      {"plugins.voice_paused", pluginID, ""},
      // Updates
      {"update.notify", boolean(), true},
  };
}

}  // namespace

// `text` and `elements` are null when the value has another type, and each case that uses them
// tests for that. Values are never converted: the string "7" is not an integer here.
bool ConfigKeySpec::accepts(const JSONValue& value) const {
  const std::string* text = value.stringValue();
  const JSONValue::Array* elements = value.arrayValue();
  switch (kind.kind) {
    case ValueKind::Case::integer:
      // `isInt` comes first because `intValue()` is dereferenced right after it. With bounds 3 and
      // 10, both 3 and 10 pass while 2 and 11 fail.
      return value.isInt() && *value.intValue() >= kind.lower && *value.intValue() <= kind.upper;
    case ValueKind::Case::choice:
      return contains(kind.choices, text);
    case ValueKind::Case::choiceList:
      // An element that isn't a string or isn't among the choices yields no name, and that makes
      // `allDifferent` refuse the whole list.
      return elements &&
             allDifferent(*elements, [&](const JSONValue& element) -> std::optional<std::string> {
               const std::string* name = element.stringValue();
               if (!contains(kind.choices, name)) return {};
               return *name;
             });
    case ValueKind::Case::scheme:
      // Built-in names are looked up first; other text must parse as a scheme reference that is
      // marked as imported.
      return contains(kind.choices, text) || (text && isImportedScheme(*text));
    case ValueKind::Case::boolean:
      return value.boolValue().has_value();
    case ValueKind::Case::languageCode:
      return text && UIStrings::isLanguageCode(*text);
    case ValueKind::Case::pluginID:
      // Empty text is accepted before the ID check, since it is also the default of the plugin
      // settings.
      return text && (text->empty() || ModelRules::isPluginID(*text));
    case ValueKind::Case::fuzzyPresets:
      // Stricter than `FuzzyPreset::list`: a single unreadable preset, a repeated name or more
      // than 20 entries refuses the whole value, where `list` would keep what it can.
      return elements && elements->size() <= ConfigSchema::maxFuzzyPresets &&
             allDifferent(*elements, [](const JSONValue& element) -> std::optional<std::string> {
               const auto preset = FuzzyPreset::read(element);
               if (!preset) return {};
               return preset->name;
             });
  }
  // Reached only if `kind` holds none of the named cases. The switch has no default branch, so
  // compilers can warn when a new case is left out.
  return false;
}

namespace ConfigSchema {

// Defines a function that builds its list on the first call and then returns a reference to that
// same list. The parameter is variadic because the preprocessor splits a braced list at its
// commas. A local static is initialised once even when several threads call at the same time, and
// it doesn't depend on the order in which source files are initialised.
#define KOLVA_CHOICES(name, ...)             \
  const Strings& name() {                    \
    static const Strings list = __VA_ARGS__; \
    return list;                             \
  }
// Order matters in `fuzzyGroups`: `canonicalGroups` sorts by it, and the region lists in
// fuzzy_presets.cpp are compared with the result, so they must follow the same order.
KOLVA_CHOICES(inputStyles, {"full", "wubi", "shuangpin"})
KOLVA_CHOICES(shuangpinSchemes, {"microsoft_shuangpin", "xiaohe_shuangpin", "ziranma_shuangpin",
                                 "sogou_shuangpin", "abc_shuangpin", "shoudao_shuangpin"})
KOLVA_CHOICES(auxSchemes, {"components", "wubi", "strokes", "user"})
KOLVA_CHOICES(settingsThemes, {"", "system", "light", "dark"})
KOLVA_CHOICES(themes, {"moon_light", "moon_dark"})
KOLVA_CHOICES(layouts, {"vertical", "horizontal"})
KOLVA_CHOICES(fuzzyGroups, {"z_zh", "c_ch", "s_sh", "n_l", "an_ang", "en_eng", "in_ing", "l_r",
                            "f_h", "wang_huang"})
KOLVA_CHOICES(pageUpKeys, {"", "-", ",", "["})
KOLVA_CHOICES(pageDownKeys, {"", "=", ".", "]"})
KOLVA_CHOICES(auxCodeKeys, {"`", "/"})
KOLVA_CHOICES(auxCodeMatches, {"last", "any"})
KOLVA_CHOICES(chineseTargets, withNone(GlossaryCatalog::targets("zh")))
KOLVA_CHOICES(englishTargets, withNone(GlossaryCatalog::targets("en")))
KOLVA_CHOICES(translatorDevices, {"metal", "cpu"})
KOLVA_CHOICES(voiceModels, {std::string(storedName(VoiceModelKind::senseVoice)),
                            std::string(storedName(VoiceModelKind::qwen))})
KOLVA_CHOICES(voiceLanguages, {"auto", "zh", "en", "yue"})
KOLVA_CHOICES(voiceKeyModes, {"tap", "hold"})
#undef KOLVA_CHOICES

const std::vector<ConfigKeySpec>& specs() {
  // Never changed after it is built, so pointers to its rows, such as those that `spec` returns,
  // stay valid.
  static const std::vector<ConfigKeySpec> all = makeSpecs();
  return all;
}

const ConfigKeySpec* spec(const ConfigKey& key) {
  // The index is made on the first lookup and points into the rows of `specs()` instead of copying
  // them. `emplace` ignores a key that is already there.
  static const auto byKey = [] {
    std::map<ConfigKey, const ConfigKeySpec*> index;
    for (const ConfigKeySpec& row : specs()) index.emplace(row.key, &row);
    return index;
  }();
  const auto found = byKey.find(key);
  return found == byKey.end() ? nullptr : found->second;
}

JSONValue defaultDocument() {
  JSONValue document = JSONValue::Object{};
  for (const ConfigKeySpec& row : specs()) {
    // `setting` places the value at its nested path and returns the new document, so the rows add
    // up only because the result is assigned back.
    document = document.setting(row.key.path, row.defaultValue);
  }
  return document;
}

// A stored value is returned as it stands, even if the row's `accepts` would refuse it. The
// default replaces only a value that is absent, so callers must be ready for unexpected types.
JSONValue effectiveValue(const JSONValue& document, const ConfigKey& key) {
  if (const JSONValue* value = document.value(key.path)) return *value;
  const ConfigKeySpec* row = spec(key);
  return row ? row->defaultValue : JSONValue();
}

}  // namespace ConfigSchema

// The enum value is the index, so the array must keep the order of `FontSizeChoice`.
std::string titleKey(FontSizeChoice size) {
  constexpr const char* kKeys[] = {"general.small", "general.medium", "general.large"};
  return kKeys[static_cast<size_t>(size)];
}

int pointSize(FontSizeChoice size) { return ConfigSchema::fontPoints[static_cast<size_t>(size)]; }

// Maps any size to the nearest offered step: below 13 is small, 13 to 16 is medium and 17 upwards
// is large. The offered sizes 12, 14 and 17 come back as their own choice, and a stored 72, which
// the schema allows, shows as large.
FontSizeChoice fontSizeForPoint(int64_t point) {
  if (point < 13) return FontSizeChoice::small;
  return point <= 16 ? FontSizeChoice::medium : FontSizeChoice::large;
}

// The order must match `SettingsTheme`, and the names must be among `settingsThemes()` to be
// accepted when stored.
std::string storedName(SettingsTheme theme) {
  constexpr const char* kNames[] = {"system", "light", "dark"};
  return kNames[static_cast<size_t>(theme)];
}

std::string titleKey(SettingsTheme theme) {
  constexpr const char* kKeys[] = {"general.follow_system", "general.light", "general.dark"};
  return kKeys[static_cast<size_t>(theme)];
}

// Everything but "light" and "dark" means system, including the empty string that is the default
// of the setting.
SettingsTheme storedTheme(std::string_view text) {
  if (text == "light") return SettingsTheme::light;
  return text == "dark" ? SettingsTheme::dark : SettingsTheme::system;
}

// Text that isn't a known style is shown as "full", which is also the default of the setting.
std::string InputStyleChoice::shown(std::string_view stored) {
  const std::string style(stored);
  return contains(ConfigSchema::inputStyles(), &style) ? style : "full";
}

// Only these two styles have a text key built from their name; "full" and unknown styles share the
// last one.
std::string InputStyleChoice::titleKey(std::string_view style) {
  if (style == "wubi" || style == "shuangpin") return "general." + std::string(style);
  return "general.full_pinyin";
}

std::string ShuangpinChoice::titleKey(std::string_view scheme) {
  const std::string id(scheme);
  // An imported scheme such as "custom:mine" isn't in the built-in list, so it gets the title of
  // the default scheme.
  const std::string known =
      contains(ConfigSchema::shuangpinSchemes(), &id) ? id : "xiaohe_shuangpin";
  // Keeps what precedes the first underscore: "xiaohe_shuangpin" gives "general.shuangpin_xiaohe".
  // A new built-in scheme therefore needs a distinct first word and a text under that key.
  return "general.shuangpin_" + known.substr(0, known.find('_'));
}

// Serves the keys for both paging directions. The empty choice and unknown keys end at the last
// line.
std::string PageKeyChoice::titleKey(std::string_view key) {
  if (key == "-") return "keys.page_minus";
  if (key == ",") return "keys.page_comma";
  if (key == "[") return "keys.page_left_bracket";
  if (key == "=") return "keys.page_equal";
  if (key == ".") return "keys.page_period";
  if (key == "]") return "keys.page_right_bracket";
  return "keys.page_none";
}

}  // namespace kolva::settings
