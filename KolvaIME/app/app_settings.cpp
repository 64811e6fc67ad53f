/*
 * Turns the engine's runtime JSON into AppSettings, and loads the theme catalogue from its file.
 * Both start from defaults and take over only what can be read, so the caller gets a usable value
 * and no error.
 */
#include "KolvaIME/app/app_settings.h"

#include "KolvaIME/app/log.h"
#include "KolvaIME/values/json_value.h"
#include "platform/files.h"

namespace kolva {
namespace {

// 16 << 20 is 16,777,216, the limit handed to read_file().
constexpr uint64_t themesLimit = 16 << 20;

const JSONValue* member(const JSONValue& root, const char* object, const char* key) {
  const JSONValue* inner = root[object];
  return inner ? (*inner)[key] : nullptr;
}

// Only a JSON true counts. A missing key, a missing object and the number 1 all give false.
bool flag(const JSONValue& root, const char* object, const char* key) {
  const JSONValue* value = member(root, object, key);
  return value && value->boolValue().value_or(false);
}

}  // namespace

AppSettings AppSettings::read(std::string_view runtimeJSON, bool uiLanguageIsChinese) {
  AppSettings settings;
  AdapterSettings& adapter = settings.adapter;
  // Set before parsing, so that it holds even when the text is bad.
  adapter.uiLanguageIsChinese = uiLanguageIsChinese;
  const auto root = JSONValue::parse(runtimeJSON);
  if (!root || !root->entries()) return settings;

  settings.style = CandidateStyle::read(*root);
  if (const JSONValue* schemes = (*root)["resolved_color_schemes"]) {
    settings.colorSchemes = ThemeCatalog::readSchemes(*schemes).value_or(ThemeCatalog());
  }
  if (const JSONValue* type = member(*root, "style", "preedit_type")) {
    const std::string wanted = type->stringValue().value_or("");
    // The comparison is exact: "Preview" is not "preview" and leaves the default.
    if (wanted == "composition" || wanted == "preview") adapter.preeditType = wanted;
  }
  adapter.pinyinInCandidates = flag(*root, "style", "pinyin_in_candidates");
  adapter.reportsInputTarget = flag(*root, "privacy", "collect_input");
  adapter.readsContext = flag(*root, "vexa", "enable");
  // Next words need the context as well, so "next_words" has no effect while "enable" is off.
  adapter.showsNextWords = adapter.readsContext && flag(*root, "vexa", "next_words");
  return settings;
}

ThemeCatalog loadThemeCatalog(const std::string& dataDirectory) {
  std::string json;
  // An unreadable file and one that does not parse end alike, in the message below and an empty
  // catalogue.
  if (platform::read_file(dataDirectory + "/themes.json", themesLimit, &json)) {
    if (auto catalog = ThemeCatalog::parse(json)) return *catalog;
  }
  Log::error("themes.json is missing or invalid; using the built-in theme");
  return {};
}

}  // namespace kolva
