/*
 * Reads tables of texts from JSON files, finds which languages a folder offers, and looks up and
 * fills single texts. Loading stacks the tables as layers, the most specific first, and a lookup
 * takes the first layer that has the key. A file that is unreadable or of the wrong shape counts
 * as an empty table, so the search just goes on to the next layer and in the end to the key
 * itself.
 */
#include "KolvaSettings/logic/texts/ui_strings.h"

#include <algorithm>
#include <tuple>

#include "KolvaSettings/logic/state/json_value.h"
#include "platform/ascii.h"
#include "platform/directories.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

constexpr uint64_t kMostBytes = 16u << 20;

std::optional<JSONValue> readObject(const std::string& path) {
  std::string bytes;
  if (!platform::read_file(path, kMostBytes, &bytes)) return {};
  auto value = JSONValue::parsed(bytes);
  if (!value || !value->isObject()) return {};
  return value;
}

}  // namespace

NamedTexts UIStrings::readTable(const std::string& at) {
  NamedTexts table;
  const auto value = readObject(at);
  if (!value) return table;
  for (const auto& [key, text] : *value->objectValue()) {
    // Values that aren't strings are left out, so a lookup passes on to the next layer instead of
    // finding an empty text.
    if (text.stringValue()) table.emplace(key, *text.stringValue());
  }
  return table;
}

// The order of the layers is the order of the search. For "zh-CN" it is ui.mac.zh-CN, ui.zh-CN,
// ui.mac.en-US, ui.en-US.
UIStrings UIStrings::load(const std::string& language, const std::string& from) {
  std::vector<Layer> layers;
  const auto add = [&](std::string_view code) {
    // What is said differently here goes before what all applications say.
    for (const char* prefix : {"ui.mac.", "ui."}) {
      const std::string name = prefix + std::string(code);
      layers.push_back({name, readTable(platform::with_slash(from) + name + ".json")});
    }
  };
  if (language != fallbackLanguage) add(language);
  add(fallbackLanguage);
  return {language, std::move(layers)};
}

std::vector<UILanguage> UIStrings::availableLanguages(const std::string& in) {
  constexpr std::string_view kPrefix = "ui.", kSuffix = ".json";
  std::vector<platform::DirectoryEntry> entries;
  platform::list_directory(in, &entries);
  std::vector<UILanguage> languages;
  for (const auto& entry : entries) {
    std::string_view code = entry.name;
    if (!code.starts_with(kPrefix) || !code.ends_with(kSuffix)) continue;
    // In "ui.json" prefix and suffix share the dot. Its 7 characters are fewer than 3 + 5, so the
    // subtraction below would wrap around and "json" would pass as a code.
    if (code.size() <= kPrefix.size() + kSuffix.size()) continue;
    code = code.substr(kPrefix.size(), code.size() - kPrefix.size() - kSuffix.size());
    // A dot is not allowed in a code, which keeps "ui.mac.en-US.json" from being listed as the
    // language "mac.en-US".
    if (!isLanguageCode(code)) continue;
    const auto value = readObject(platform::with_slash(in) + entry.name);
    if (!value) continue;
    const JSONValue* name = value->member("_language_name");
    languages.push_back({std::string(code),
                         name && name->stringValue() ? *name->stringValue() : std::string(code)});
  }
  // False sorts before true, so the default language comes first and the others follow by code.
  std::sort(languages.begin(), languages.end(), [](const UILanguage& a, const UILanguage& b) {
    return std::tuple(a.code != defaultLanguage, a.code) <
           std::tuple(b.code != defaultLanguage, b.code);
  });
  return languages;
}

std::string UIStrings::resolveLanguage(const std::string& setting,
                                       const std::vector<UILanguage>& available,
                                       const std::vector<std::string>& systemLanguages) {
  const auto offered = [&](const std::string& code) {
    return std::any_of(available.begin(), available.end(),
                       [&](const UILanguage& language) { return language.code == code; });
  };
  if (setting != autoLanguage && offered(setting)) return setting;
  // The order of the system's languages counts more than an exact match: with "en-GB" before
  // "zh-CN", an offered "en-US" is chosen although "zh-CN" is offered too.
  for (const std::string& tag : systemLanguages) {
    if (offered(tag)) return tag;
    for (const UILanguage& language : available) {
      if (primarySubtag(language.code) == primarySubtag(tag)) return language.code;
    }
  }
  // Returned even when `available` is empty.
  return std::string(fallbackLanguage);
}

bool UIStrings::isLanguageCode(std::string_view text) {
  return !text.empty() && text.size() <= 16 && std::all_of(text.begin(), text.end(), [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
  });
}

// Hyphens in front are skipped and the rest is cut at the next one, in lower case: "zh-Hant-TW"
// gives "zh". A tag without a hyphen is taken whole.
std::string UIStrings::primarySubtag(std::string_view tag) {
  const size_t start = tag.find_first_not_of('-');
  if (start == std::string_view::npos) return "";
  tag.remove_prefix(start);
  return platform::ascii_lower(std::string(tag.substr(0, tag.find('-'))));
}

UIStrings::Resolution UIStrings::resolution(std::string_view of) const {
  for (const Layer& layer : layers_) {
    const auto found = layer.table.find(of);
    if (found != layer.table.end()) return {found->second, layer.name};
  }
  return {std::string(of), {}};
}

std::string UIStrings::operator()(std::string_view key) const { return resolution(key).text; }

std::string UIStrings::format(std::string_view key, const std::vector<std::string>& args,
                              const NamedTexts& named) const {
  return substitute((*this)(key), args, named);
}

std::string UIStrings::substitute(std::string_view text, const std::vector<std::string>& args,
                                  const NamedTexts& named) {
  const auto argument = [&](std::string_view name) -> const std::string* {
    for (size_t i = 0; i < args.size(); ++i) {
      // Compared as text, so only the plain decimal form is a position; "{01}" and "{-1}" aren't.
      // Positions win over named texts of the same name.
      if (name == std::to_string(i)) return &args[i];
    }
    const auto found = named.find(name);
    return found == named.end() ? nullptr : &found->second;
  };
  std::string out;
  for (size_t at = 0; at < text.size();) {
    const size_t end = text[at] == '{' ? text.find('}', at) : std::string_view::npos;
    const std::string* filling =
        end == std::string_view::npos ? nullptr : argument(text.substr(at + 1, end - at - 1));
    if (filling) {
      out += *filling;
      // Goes on behind the brace, so braces inside a filling are never filled in turn.
      at = end + 1;
    } else {
      // Copies one character only, so that a later "{" inside an unfilled piece is still tried.
      out += text[at++];
    }
  }
  return out;
}

}  // namespace kolva::settings
