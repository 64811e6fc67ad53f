#pragma once

#include <cstdint>
#include <string>

namespace mivora {

// One word list in the index of all lists.
struct WordListInfo {
  std::string id;           // 1 to 48 letters, digits and "-"; also names the file
  std::string name;         // empty for the user's own lists
  std::string file_name;    // of the imported file
  std::string format;       // "scel", "rime", "pinyin_text", "english_text", "manual" or ""
  std::string language;     // "zh" or "en"
  std::string imported_at;  // local time, "2025-01-01 12:00"
  bool enabled = true;
  uint64_t read = 0;  // words, as counted in ResolvedWordList
  uint64_t added = 0;
  uint64_t existing = 0;
  uint64_t invalid = 0;
  uint64_t pinyin = 0;
  uint64_t wubi = 0;
  uint64_t guessed = 0;
  std::string source_hash;  // `file_checksum` of the imported file
};

}  // namespace mivora
