#pragma once

// What the input method says about word lists.

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "KolvaSettings/logic/settings/settings_error.h"

namespace kolva::settings {

namespace WordListOps {
inline constexpr std::array<std::string_view, 6> extensions = {"scel", "yaml", "yml",
                                                               "txt",  "csv",  "tsv"};
inline constexpr int maxListsPerLanguage = 64;
inline constexpr size_t maxIDBytes = 64;
inline constexpr std::array<std::string_view, 2> myWordsIDs = {"my-zh", "my-en"};

// Why the input method refuses a list.
inline constexpr int64_t errorFormat = 0x20000001;    // it can't read the file
inline constexpr int64_t errorNoWords = 0x20000002;   // the file holds none
inline constexpr int64_t errorNoPinyin = 0x20000003;  // the words have no readings
inline constexpr int64_t errorTooLarge = 0x20000004;
inline constexpr int64_t errorNothingNew = 0x20000005;
inline constexpr int64_t errorTooMany = 0x20000006;    // lists of one language
inline constexpr int64_t errorDuplicate = 0x20000007;  // see existingName
inline constexpr int64_t errorStorage = 0x20000008;
inline constexpr int64_t errorExtension = 0x20000009;

bool extensionSupported(std::string_view fileName);
}  // namespace WordListOps

struct WordListInfo {
  std::string id;
  std::string name;
  std::string fileName;
  std::string format;
  std::string language;
  std::string importedAt;
  bool enabled = true;
  int64_t read = 0;
  int64_t added = 0;
  int64_t existing = 0;
  int64_t invalid = 0;
  int64_t pinyin = 0;
  int64_t wubi = 0;
  int64_t guessed = 0;

  // The user's own words, which are shown as a list.
  bool isMyWords() const {
    return id == WordListOps::myWordsIDs[0] || id == WordListOps::myWordsIDs[1];
  }
  bool operator==(const WordListInfo&) const = default;
};

struct GuessedReading {
  std::string text;
  std::string pinyin;
  bool operator==(const GuessedReading&) const = default;
};

// The input method says no.
struct WordListRefusal {
  int64_t code = 0;  // see WordListOps
  std::string existingName;
  std::string language;
  std::string problem;
  bool operator==(const WordListRefusal&) const = default;
};

// A refusal, or no proper answer at all.
struct WordListFailure {
  std::variant<SettingsError, WordListRefusal> reason;

  const SettingsError* error() const { return std::get_if<SettingsError>(&reason); }
  const WordListRefusal* refusal() const { return std::get_if<WordListRefusal>(&reason); }
  bool operator==(const WordListFailure&) const = default;
};

}  // namespace kolva::settings
