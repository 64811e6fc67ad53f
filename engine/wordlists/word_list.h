#pragma once

// A word list as it is stored and offered to the dictionaries, and its file.
//
// File: the line "# kolva-wordlist format=1", "# language=zh" or "en", "# name=",
// then one word a line, fields separated by TAB. Chinese: text, syllables, wubi
// code, weight and "g" for a guessed reading. English: text and weight; words that
// the English lexicon has anyway follow as "# existing=" lines.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

enum class WordListLanguage : int32_t { zh = 0, en = 1 };

struct WordListEntry {
  std::string text;
  std::string syllables;  // "ni:hao"; empty: no new reading
  std::string wubi;       // empty: no new code
  int32_t weight = 0;
  bool guessed = false;  // the reading was
};

struct ResolvedWordList {
  WordListLanguage language = WordListLanguage::zh;
  std::string name;
  std::vector<WordListEntry> words;
  std::vector<WordListEntry> existing_words;  // English: known to the lexicon already

  // Words of the source; read = added + existing + invalid. The file does not
  // carry `read`, `existing` and `invalid`.
  uint64_t read = 0;
  uint64_t added = 0;
  uint64_t existing = 0;
  uint64_t invalid = 0;
  // Stored words with a reading, with a code, with a guessed reading.
  uint64_t pinyin = 0;
  uint64_t wubi = 0;
  uint64_t guessed = 0;
};

std::string word_list_contents(const ResolvedWordList& list);
bool write_word_list(const std::string& path, const ResolvedWordList& list);

// False for a missing or wrong header; other bad lines are skipped.
bool parse_word_list_contents(std::string_view text, ResolvedWordList* list);
// The same of a file, in whatever encoding an editor has saved it.
bool load_word_list(const std::string& path, ResolvedWordList* list);

// 1 to 64 bytes of printable ASCII with a letter.
bool is_english_word_text(std::string_view text);

}  // namespace mivora
