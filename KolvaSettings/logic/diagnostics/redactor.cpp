/*
 * Builds a list of search and replace rules once, in the constructor, and runs each text through
 * them in that order. Given folders come first, then general patterns for homes and disks, then
 * personal names. Each rule sees what the earlier ones left, so marks such as "<user>" may already
 * stand in the text and the order of the rules matters. JSON is walked recursively down to its
 * strings, which take the same path as plain texts.
 */
#include "KolvaSettings/logic/diagnostics/redactor.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

#include "platform/ascii.h"
#include "platform/graphemes.h"

namespace kolva::settings {
namespace {

using platform::Pattern;

const std::string user = "<user>";

// Names that say nothing about anybody; some of them stand in our own marks.
const std::set<std::string, std::less<>>& genericNames() {
  static const std::set<std::string, std::less<>> names = {
      "mac",     "macbook",   "macbook air", "macbook pro", "macbook-air", "macbook-pro",
      "imac",    "mac mini",  "mac-mini",    "mac studio",  "mac-studio",  "mac pro",
      "mac-pro", "localhost", "local",       "localdomain", "debian",      "ubuntu",
      "fedora",  "linux",     "arch",        "mint",        "suse",        "opensuse",
      "user",    "root",      "admin",       "home",        "pc",          "desktop",
      "laptop",  "computer",  "notebook",    "workstation", "data",        "folder",
      "volume",  "left",      "out",         "kolva"};
  return names;
}

std::string trimmed(std::string_view text) {
  constexpr std::string_view space = " \t\r\n\v\f";
  const size_t first = text.find_first_not_of(space);
  if (first == text.npos) return {};
  return std::string(text.substr(first, text.find_last_not_of(space) - first + 1));
}

// Long texts first: a name may hold another one.
void sortByLength(std::vector<std::string>& texts) {
  // Length counts graphemes, not bytes. Equal lengths fall back to comparing the strings, which
  // keeps the order fixed.
  std::sort(texts.begin(), texts.end(), [](const std::string& a, const std::string& b) {
    const size_t first = platform::graphemes(a).size(), second = platform::graphemes(b).size();
    return first != second ? first > second : a < b;
  });
}

// Without the cast, a signed char would make the bytes of UTF-8 characters negative and let them
// pass as ASCII.
bool isAscii(char c) { return static_cast<unsigned char>(c) < 0x80; }

}  // namespace

DiagnosticsRedactor::DiagnosticsRedactor(const Folders& folders,
                                         const std::vector<std::string>& names) {
  const auto add = [this](const std::string& expression, const std::string& with) {
    rules_.push_back({Pattern(expression, Pattern::ignored), with});
  };
  // "/System/Volumes/Data/Users/ann" becomes "/Users/ann", the form that the rules below look for.
  add("/System/Volumes/Data(?=/)", "");

  std::map<std::string, std::string> replacements;
  for (const auto& [folder, with] : folders) {
    std::string path = folder;
    while (path.size() > 1 && path.ends_with('/')) path.pop_back();
    // Relative paths and a bare "/" get no rule.
    if (!path.starts_with('/') || path.size() == 1) continue;
    std::error_code error;
    // Texts may show a folder under its real path or through a link, so both spellings get a rule.
    // If it can't be resolved, the given spelling still counts.
    const std::string resolved = std::filesystem::canonical(path, error);
    replacements.emplace(path, with);
    if (!error && resolved.size() > 1) replacements.emplace(resolved, with);
  }
  std::vector<std::string> paths;
  for (const auto& [path, with] : replacements) paths.push_back(path);
  sortByLength(paths);
  for (const std::string& path : paths) {
    // "/Users/ann" is found in "/Users/ann/x" but not in "/Users/anna" or "/Users/ann-old".
    add(Pattern::escaped(path) + "(?![A-Za-z0-9._-])", replacements[path]);
  }

  // Homes of others, and disks by the names that people gave them.
  add(R"(/Users/(?!Shared(?![^/\s"':]))(?!USER(?![^/\s"':]))(?!<user>)[^/\s"':]+)",
      "/Users/" + user);
  add(R"(/home/(?!<user>)[^/\s"':]+)", "/home/" + user);
  // Names of disks may hold spaces, so only a slash, quote, colon or line end stops the match:
  // "/Volumes/My Disk/a" becomes "/Volumes/<volume>/a".
  add(R"((?<!/System)/Volumes/(?!<volume>)[^/"'\n:]+)", "/Volumes/<volume>");
  add(R"(/media/(?!<user>/<volume>)[^/\s"':]+/[^/"'\n:]+)", "/media/" + user + "/<volume>");

  std::set<std::string> personal;
  for (const std::string& name : names) {
    const std::string text = trimmed(name);
    // A name such as "user" would match inside "<user>" and make it "<<user>>".
    if (platform::graphemes(text).size() > 1 &&
        !genericNames().count(platform::ascii_lower(text))) {
      personal.insert(text);
    }
  }
  std::vector<std::string> sorted(personal.begin(), personal.end());
  sortByLength(sorted);
  for (const std::string& name : sorted) {
    // "Ann" isn't found in "Anna". An end that isn't ASCII gets no such check, as such names may
    // stand in running text without spaces.
    add((isAscii(name.front()) ? "(?<![A-Za-z0-9])" : "") + Pattern::escaped(name) +
            (isAscii(name.back()) ? "(?![A-Za-z0-9])" : ""),
        user);
  }
}

std::string DiagnosticsRedactor::redact(const std::string& text) const {
  std::string redacted = text;
  for (const Rule& rule : rules_) {
    redacted = rule.pattern.replace(redacted, rule.with).value_or("<left out>");
  }
  return redacted;
}

JSONValue DiagnosticsRedactor::redactJSON(const JSONValue& json) const {
  if (json.stringValue()) return redact(*json.stringValue());
  if (const auto* array = json.arrayValue()) {
    JSONValue::Array redacted;
    for (const JSONValue& value : *array) redacted.push_back(redactJSON(value));
    return redacted;
  }
  if (const auto* object = json.objectValue()) {
    JSONValue::Object redacted;
    for (const auto& [key, value] : *object) redacted.emplace(key, redactJSON(value));
    return redacted;
  }
  return json;
}

}  // namespace kolva::settings
