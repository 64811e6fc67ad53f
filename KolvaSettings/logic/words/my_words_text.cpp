/*
 * Turns what the input method reports about the user's own words into LocalText for people to
 * read. A preview row is built from the line's text, its reading and its status, and an invalid
 * status in turn takes its reason from problem(). A stored word's row shares the same reading text
 * but carries no status. Nothing here keeps state, so the same input gives the same text.
 */
#include "KolvaSettings/logic/words/my_words_text.h"

#include <algorithm>
#include <utility>

#include "KolvaSettings/logic/texts/user_file_messages.h"

namespace kolva::settings::MyWordsText {
namespace {

constexpr const char* kColumns = "    ";
constexpr const char* kDot = " · ";

LocalText code(const char* key, const std::string& code) {
  return LocalText::key(key, {}, {{"code", LocalText::literal(code)}});
}

}  // namespace

LocalText number(int64_t count) { return LocalText::literal(std::to_string(count)); }

// A code outside the table gets the "not_text" message, so a code this table lacks still yields a
// key from the fixed set.
LocalText problem(const std::string& code) {
  constexpr const char* kKnown[] = {"not_pinyin", "syllable_count", "no_reading",
                                    "extra_text", "mixed",          "too_long"};
  const bool isKnown = std::find(std::begin(kKnown), std::end(kKnown), code) != std::end(kKnown);
  return LocalText::key("words.problem_" + (isKnown ? code : "not_text"));
}

// For an added line pinyinKnown is tested first, so it decides the key even when wubiKnown is set
// too. A status not named here is shown as invalid.
LocalText status(const MyWordLine& line) {
  if (line.status == "added") {
    return LocalText::key(line.pinyinKnown ? "words.status_added_wubi"
                          : line.wubiKnown ? "words.status_added_pinyin"
                                           : "words.status_added");
  }
  if (line.status == "existing" || line.status == "in_list" || line.status == "repeated") {
    return LocalText::key("words.status_" + line.status);
  }
  return LocalText::key("words.status_invalid", {}, {{"problem", problem(line.problem)}});
}

// Syllables "ke", guessed, with wubi "ssk" give "ke", the guessed mark, the dot, then the wubi
// text. Without syllables the guessed flag is ignored and no dot leads the row.
LocalText reading(const std::string& syllables, bool guessed, const std::string& wubi) {
  std::vector<LocalText> parts;
  if (!syllables.empty()) {
    parts.push_back(LocalText::literal(syllables));
    if (guessed) parts.push_back(LocalText::key("words.guessed"));
    parts.push_back(LocalText::literal(kDot));
  }
  parts.push_back(wubi.empty() ? LocalText::key("words.wubi_none") : code("words.wubi", wubi));
  return LocalText::joined(std::move(parts), "");
}

LocalText previewRow(const MyWordLine& line) {
  std::vector<LocalText> parts = {LocalText::literal(std::to_string(line.line) + ". " + line.text)};
  if (line.status != "invalid") {
    parts.push_back(line.language == "en" ? code("words.typed_as", line.code)
                                          : reading(line.syllables, line.guessed, line.wubi));
  }
  parts.push_back(status(line));
  return LocalText::joined(std::move(parts), kColumns);
}

LocalText wordRow(const MyWord& word) {
  LocalText second = LocalText::key("words.english");
  if (word.language != "en") {
    second = reading(word.syllables, word.guessed, word.wubi);
    if (word.syllables.empty()) {
      second = LocalText::joined({second, LocalText::key("words.pinyin_in_dictionary")}, kDot);
    }
  }
  return LocalText::joined({LocalText::literal(word.text), second}, kColumns);
}

LocalText failure(const WordListFailure& failure, const char* fallback) {
  // error() may be null, so it is tested before kind and code are read. An overflow answer gets
  // only the text that names what was tried.
  const SettingsError* error = failure.error();
  const bool isTooLong =
      error && error->kind == SettingsError::Kind::serverError && error->code == wire::Overflow;
  return isTooLong ? LocalText::key(fallback)
                   : UserFileMessages::wordListFailure(failure, fallback);
}

}  // namespace kolva::settings::MyWordsText
