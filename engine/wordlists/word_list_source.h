#pragma once

// Reads a file of words that the user imports: a cell dictionary (.scel), a Rime
// table, or plain text with Chinese words and their pinyin or with English words.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/wordlists/word_list.h"

namespace mivora {

struct WordListWord {
  std::string text;
  std::string syllables;  // "ni:hao"; empty when the file gives no reading
  std::string wubi;       // 1 to 4 letters, or empty
  double weight = -1.0;   // negative: the file gives none
};

enum class WordListFormat : int32_t {
  none = 0,
  scel = 1,
  rime = 2,
  pinyin_text = 3,
  english_text = 4,
};

struct WordListSource {
  WordListFormat format = WordListFormat::none;
  WordListLanguage language = WordListLanguage::zh;
  std::string name;
  std::vector<WordListWord> words;  // in file order, repeats included
  uint64_t invalid = 0;             // lines or entries that could not be used
};

enum class WordListReadStatus : int32_t {
  ok = 0,
  unreadable = 1,
  too_large = 2,
  bad_format = 3,
  no_words = 4,
  no_readings = 5,
  bad_extension = 6,
};

inline constexpr uint64_t kMaxWordListFileBytes = 64 * 1024 * 1024;

// The name that the index of lists and the import preview show: "scel", "rime",
// "pinyin_text", "english_text" or "".
std::string_view word_list_format_name(WordListFormat format);

bool word_list_extension_supported(std::string_view file_name);
WordListReadStatus read_word_list(const std::wstring& path, WordListSource* source);
WordListReadStatus parse_word_list(std::string_view bytes, std::string_view file_name,
                                   WordListSource* source);

}  // namespace mivora
