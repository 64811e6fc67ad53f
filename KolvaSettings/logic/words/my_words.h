#pragma once

// The user's own words, as requests and answers about them carry them.

#include <cstdint>
#include <string>
#include <string_view>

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
  std::string status;  // "added", "repeated", "in_list", "invalid"
  std::string problem;
  std::string syllables;
  std::string wubi;
  bool guessed = false;
  bool pinyinKnown = false;
  bool wubiKnown = false;
  std::string code;  // with which an English word is typed
  bool operator==(const MyWordLine&) const = default;
};

namespace MyWordOps {
inline constexpr int maxLines = 100;  // of words, in one request

inline constexpr int64_t errorTooManyLines = 0x2000000A;
inline constexpr int64_t errorReading = 0x2000000B;
inline constexpr int64_t errorReadingKnown = 0x2000000C;

// Without empty lines and comments.
int wordLineCount(std::string_view text);

JSONValue json(const MyWord& word);
Result<MyWord> word(const JSONValue& value);
}  // namespace MyWordOps

}  // namespace kolva::settings
