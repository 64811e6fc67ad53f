/*
 * Turns the scheme tool's JSON answers and the catalog's entries into LocalText. A refused answer
 * becomes the text of its error code; otherwise the fields are read through small helpers that
 * take a missing or wrongly typed member as empty, false or zero. Error codes and issue keys both
 * end in finding(), which words the arguments in Chinese and English and fills them into the
 * sentence that the code names. Results of checks and imports get a headline, with a limited
 * number of issues as bullets below it.
 */
#include "KolvaSettings/logic/schemes/scheme_text.h"

#include <algorithm>

#include "KolvaSettings/logic/texts/one_line.h"
#include "formats/scheme_findings.h"

namespace kolva::settings::SchemeText {
namespace {

using Texts = std::vector<LocalText>;

// message() stops here, so further arguments are dropped.
constexpr size_t kMostArguments = 10;
constexpr size_t kLongestFormat = 40;

std::string line(const std::string& text) { return oneLine(text, mostCharacters); }

// A missing member or one that is no array gives a shared empty array, so callers can loop and
// search without a check. It is static because a reference is returned.
const JSONValue::Array& arrayAt(const JSONValue& object, const char* key) {
  static const JSONValue::Array none;
  const JSONValue* value = object.member(key);
  return value && value->arrayValue() ? *value->arrayValue() : none;
}

// Without a true value the answer is no: an answer that lacks "ok" counts as refused, and an issue
// that lacks "error" counts as a warning.
bool isTrue(const JSONValue& object, const char* key) {
  const JSONValue* value = object.member(key);
  return value && value->boolValue().value_or(false);
}

int64_t number(const JSONValue& object, const char* key) {
  const JSONValue* value = object.member(key);
  return value ? value->intValue().value_or(0) : 0;
}

// Entries that aren't strings are skipped. The separator goes in only once there is text: ["ui",
// "v"] with " " gives "ui v".
std::string words(const JSONValue* value, const char* separator) {
  std::string all;
  if (!value || !value->arrayValue()) return all;
  for (const JSONValue& one : *value->arrayValue()) {
    if (one.stringValue()) all += (all.empty() ? "" : separator) + *one.stringValue();
  }
  return all;
}

// [["zhang", ["vh"]], ...]
std::string pairs(const JSONValue::Array& list, const char* between, const char* codes,
                  const char* separator) {
  // With " = ", " " and ", " the list [["zhang", ["vh"]], ["a", ["aa", "oa"]]] gives "zhang = vh,
  // a = aa oa".
  std::string all;
  for (const JSONValue& one : list) {
    const JSONValue::Array* pair = one.arrayValue();
    // An entry of another shape is left out and the rest still shows. The second element needs no
    // check here, since words() gives an empty text for anything but an array.
    if (!pair || pair->size() != 2 || !(*pair)[0].stringValue()) continue;
    if (!all.empty()) all += separator;
    all += *(*pair)[0].stringValue() + between + words(&(*pair)[1], codes);
  }
  return all;
}

// The code serves twice: it decides how the arguments are explained, and it is the key of the
// sentence they fill. Each argument carries both languages, so the choice between them can wait
// until the text is shown.
LocalText finding(const std::string& code, const std::vector<std::string>& args) {
  Texts texts;
  for (const mivora::SchemeWords& argument : mivora::explain_scheme_finding(code, args)) {
    texts.push_back(LocalText::byLanguage(LocalText::literal(line(argument.zh)),
                                          LocalText::literal(line(argument.en))));
  }
  return LocalText::filled(code, std::move(texts));
}

LocalText issueText(const JSONValue& issue) {
  LocalText text = message(issue.text("key"), issue.member("args"));
  const std::string where = line(issue.text("where"));
  // Most sentences say where already.
  const auto& args = arrayAt(issue, "args");
  // With "where" as "/kind" and the arguments "/kind" and "missing", the sentence names the place
  // itself and gets no suffix. If no argument equals it, " (/kind)" is added.
  const bool isSaid = std::ranges::any_of(
      args, [&](const JSONValue& one) { return one.stringValue() && *one.stringValue() == where; });
  if (where.empty() || isSaid) return text;
  return LocalText::joined({std::move(text), LocalText::literal(" (" + where + ")")}, "");
}

// The pieces are joined with nothing between them, so each bullet brings its own line break.
// Without items only the head remains.
LocalText bulleted(LocalText head, const Texts& items) {
  Texts all = {std::move(head)};
  for (const LocalText& item : items) {
    all.push_back(LocalText::literal("\n• "));
    all.push_back(item);
  }
  return LocalText::joined(std::move(all), "");
}

LocalText plainKey(const char* key) { return LocalText::key(key); }

}  // namespace

// For aux the key is put together here: "wubi" gives "advanced.aux_code_scheme_wubi". A new
// built-in aux scheme therefore needs a text under such a key.
std::string titleKey(SchemeKind kind, const std::string& builtIn) {
  return kind == SchemeKind::aux ? "advanced.aux_code_scheme_" + builtIn
                                 : ShuangpinChoice::titleKey(builtIn);
}

// Takes the code and its arguments as one string and has them parsed apart; message() is for those
// that arrive separately. An empty code gives the general sentence about a failed load.
LocalText error(const std::string& code) {
  if (code.empty()) return finding("scheme.err_load_failed", {});
  const mivora::SchemeFinding found = mivora::parse_scheme_error(code);
  return finding(found.code, found.args);
}

LocalText message(const std::string& key, const JSONValue* args) {
  std::vector<std::string> texts;
  if (args && args->arrayValue()) {
    for (const JSONValue& one : *args->arrayValue()) {
      if (texts.size() == kMostArguments) break;
      // An argument that is no string becomes an empty text instead of being skipped, so that
      // those after it keep their places in the sentence.
      texts.push_back(one.stringValue() ? *one.stringValue() : "");
    }
  }
  return finding(key, texts);
}

// A label key wins over the names in the pack. Otherwise Chinese falls back to the pack's ID, and
// English to whatever Chinese got: a pack with only the name "甲" shows "甲" in both languages.
LocalText name(const SchemeEntry& entry) {
  if (!entry.labelKey.empty()) return LocalText::key(entry.labelKey);
  std::string chinese = line(entry.name);
  if (chinese.empty()) chinese = entry.packID;
  std::string english = line(entry.englishName);
  if (english.empty()) english = chinese;
  return LocalText::byLanguage(LocalText::literal(chinese), LocalText::literal(english));
}

// The order matters: a built-in scheme is called so whatever its format says. Of the others, an
// empty format means imported as it was, and a format name means converted from that.
LocalText source(const SchemeEntry& entry) {
  if (entry.builtin) return plainKey("scheme.source_builtin");
  if (entry.format.empty()) return plainKey("scheme.source_imported");
  return LocalText::key("scheme.source_converted", {oneLine(entry.format, kLongestFormat)});
}

LocalText state(const SchemeEntry& entry) {
  switch (entry.state) {
    case SchemeEntry::State::ok:
      return plainKey("scheme.state_ok");
    case SchemeEntry::State::warnings:
      return LocalText::key("scheme.state_warnings", {std::to_string(entry.warnings)});
    case SchemeEntry::State::failed:
      return LocalText::filled("scheme.state_failed", {error(entry.error)});
    case SchemeEntry::State::changed:
      return plainKey("scheme.changed");
    case SchemeEntry::State::notChecked:
      return plainKey("scheme.state_not_checked");
    // Leaves the switch for the return below, where the pack "user" gets a sentence of its own.
    case SchemeEntry::State::noData:
      break;
  }
  return plainKey(entry.packID == "user" ? "scheme.state_no_user_table" : "scheme.state_no_data");
}

LocalText details(const SchemeEntry& entry) {
  Texts lines = {LocalText::joined({name(entry), LocalText::literal("  (" + entry.ref + ")")}, ""),
                 state(entry)};
  if (entry.builtin) lines.push_back(plainKey("scheme.builtin_note"));
  return LocalText::lines(std::move(lines));
}

// Makes one line for each key that types something, then the special cases, then a line about
// erhua. A refused answer gives just its error.
LocalText keyMap(const JSONValue& answer) {
  if (!isTrue(answer, "ok")) return error(answer.text("error"));
  Texts lines = {plainKey("scheme.keys_heading")};
  for (const JSONValue& key : arrayAt(answer, "keys")) {
    const std::string initials = words(key.member("initials"), " ");
    const std::string finals = words(key.member("finals"), " ");
    if (initials.empty() && finals.empty()) continue;
    std::string letter = key.text("key");
    // Raises a single ASCII letter as on a key cap: "v" becomes "V", while ";" and longer names
    // stay as they are.
    if (letter.size() == 1 && letter[0] >= 'a' && letter[0] <= 'z') letter[0] -= 'a' - 'A';
    Texts parts = {LocalText::literal(letter)};
    const auto add = [&](const char* label, const std::string& names) {
      // A key with finals only shows no label for initials.
      if (names.empty()) return;
      parts.push_back(LocalText::joined({plainKey(label), LocalText::literal(names)}, " "));
    };
    add("scheme.keys_initials", initials);
    add("scheme.keys_finals", finals);
    lines.push_back(LocalText::joined(std::move(parts), "   "));
  }
  const auto add = [&](const char* key, const std::string& text) {
    if (!text.empty()) lines.push_back(LocalText::key(key, {text}));
  };
  add("scheme.keys_zero", pairs(arrayAt(answer, "zero_initials"), " = ", " ", ", "));
  add("scheme.keys_exceptions", pairs(arrayAt(answer, "exceptions"), " = ", " ", ", "));
  add("scheme.keys_single", words(answer.member("single_key_codes"), " "));
  const std::string erhua = answer.text("erhua_key");
  // Unlike the sections above, erhua gets a line even when the answer has no key for it.
  lines.push_back(erhua.empty() ? plainKey("scheme.keys_no_erhua")
                                : LocalText::key("scheme.keys_erhua", {erhua}));
  return LocalText::lines(std::move(lines));
}

LocalText table(const JSONValue& answer) {
  if (!isTrue(answer, "ok")) return error(answer.text("error"));
  const auto count = [&](const char* key) { return std::to_string(number(answer, key)); };
  const int64_t total = number(answer, "common_total");
  // Whole numbers, rounded down: 6500 of 7000 is 650000 / 7000, so 92. A total that is missing or
  // below 1 gives 0 instead of a division by zero.
  const int64_t percent = total < 1 ? 0 : number(answer, "common_covered") * 100 / total;
  Texts lines = {
      LocalText::key("scheme.table_stats", {count("lines_read"), count("skipped"),
                                            count("characters"), count("max_code_len")}),
      LocalText::key("scheme.table_common",
                     {count("common_covered"), count("common_total"), std::to_string(percent)})};
  const std::string samples = pairs(arrayAt(answer, "samples"), " ", ",", "   ");
  if (!samples.empty()) lines.push_back(LocalText::key("scheme.table_samples", {samples}));
  return LocalText::lines(std::move(lines));
}

LocalText recheck(const JSONValue& answer) {
  const JSONValue* issues = answer.member("issues");
  // The list decides here, not "ok": a check that found errors has "ok" false and still has issues
  // to show. Only without a list is the answer reduced to its error.
  if (!issues || !issues->arrayValue()) return error(answer.text("error_key"));
  const auto warnings = std::ranges::count_if(
      *issues->arrayValue(), [](const JSONValue& issue) { return !isTrue(issue, "error"); });
  // Failure comes before the warnings, so an answer that has both is called failed. The number
  // counts all warnings, though the list ends at mostIssues: 15 warnings say 15 above 12 bullets.
  LocalText head = !isTrue(answer, "ok") ? plainKey("scheme.recheck_failed")
                   : warnings > 0
                       ? LocalText::key("scheme.recheck_warnings", {std::to_string(warnings)})
                       : plainKey("scheme.recheck_ok");
  Texts items;
  for (const JSONValue& issue : *issues->arrayValue()) {
    if (items.size() == mostIssues) break;
    items.push_back(issueText(issue));
  }
  return bulleted(std::move(head), items);
}

// Looks for the most exact reason: the first issue that is an error, else the answer's own error
// key with its arguments, else the sentence that this is no package.
LocalText importFailed(const JSONValue& answer) {
  LocalText detail = message("scheme.err_not_package", nullptr);
  const auto& issues = arrayAt(answer, "issues");
  const auto found =
      std::ranges::find_if(issues, [](const JSONValue& issue) { return isTrue(issue, "error"); });
  if (found != issues.end()) {
    detail = issueText(*found);
  } else if (!answer.text("error_key").empty()) {
    detail = message(answer.text("error_key"), answer.member("error_args"));
  }
  return LocalText::filled("scheme.import_failed", {std::move(detail)});
}

LocalText importDone(const JSONValue& answer) {
  Texts items;
  for (const JSONValue& issue : arrayAt(answer, "issues")) {
    // Counts the warnings taken so far, as errors are not added. The note on ignored files comes
    // after the loop and can be one more bullet beyond the limit.
    if (items.size() == mostWarnings) break;
    if (!isTrue(issue, "error")) items.push_back(issueText(issue));
  }
  const std::string ignored = words(answer.member("ignored_files"), ", ");
  if (!ignored.empty()) {
    items.push_back(LocalText::key("scheme.warn_ignored_files", {line(ignored)}));
  }
  return bulleted(LocalText::key("scheme.import_done", {answer.text("id")}), items);
}

}  // namespace kolva::settings::SchemeText
