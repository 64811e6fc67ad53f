#pragma once

// The user's own words, as requests and answers about them carry them.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/settings/settings_error.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

struct MyWord {
  std::string language;  // "zh" or "en"
  std::string text;
  std::string syllables;  // "ni hao"
  std::string wubi;
  bool guessed = false;  // the syllables
  bool operator==(const MyWord&) const = default;
};

// What becomes of one line that the user typed.
struct MyWordLine {
  int64_t line = 0;  // from 1
  std::string text;
  std::string language;
  std::string status;  // "added", "existing", "in_list", "repeated", "invalid"
  std::string problem;
  std::string syllables;
  std::string wubi;
  bool guessed = false;
  bool pinyinKnown = false;
  bool wubiKnown = false;
  std::string code;  // with which an English word is typed
  bool operator==(const MyWordLine&) const = default;
};

struct MyWordsPage {
  std::vector<MyWord> words;
  int64_t total = 0;  // that match, on all pages
  bool operator==(const MyWordsPage&) const = default;
};

namespace MyWordOps {
// What one request may carry. Texts are counted in UTF-8 bytes.
inline constexpr int maxLines = 100;  // of words
inline constexpr size_t maxTextBytes = 32768;
inline constexpr size_t maxWordBytes = 256;      // also of a search
inline constexpr size_t maxReadingBytes = 1024;  // a phrase of 85 characters has more than 256
inline constexpr size_t maxWubiBytes = 16;
inline constexpr int maxPage = 200;   // asked for or removed at once
inline constexpr int pageSize = 100;  // an answer with more may not fit its frame

inline constexpr int64_t errorTooManyLines = 0x2000000A;
inline constexpr int64_t errorReading = 0x2000000B;
inline constexpr int64_t errorReadingKnown = 0x2000000C;

// With every kind of line end as "\n".
std::string boxText(std::string_view text);
// Without empty lines and comments.
int wordLineCount(std::string_view text);

bool valid(const MyWord& word);
JSONValue json(const MyWord& word);
Result<MyWord> word(const JSONValue& value);
Result<MyWordLine> line(const JSONValue& value);
}  // namespace MyWordOps

}  // namespace kolva::settings
