#pragma once

// The user's own two word lists: reads a box of typed lines, each a word with or
// without its pinyin.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/wordlists/word_list.h"

namespace mivora {

inline constexpr std::string_view kMyChineseWordListId = "my-zh";
inline constexpr std::string_view kMyEnglishWordListId = "my-en";
bool is_my_word_list_id(std::string_view id);

enum class MyWordStatus : int32_t {
  added = 0,
  existing = 1,
  in_list = 2,
  repeated = 3,
  invalid = 4,
};

enum class MyWordProblem : int32_t {
  none = 0,
  not_pinyin = 1,
  syllable_count = 2,
  no_reading = 3,
  extra_text = 4,
  mixed = 5,
  not_text = 6,
  too_long = 7,
};

struct MyWordLine {
  uint64_t line = 0;  // in the box, from 1
  std::string text;   // the word, or the whole line when there is none
  WordListLanguage language = WordListLanguage::zh;
  MyWordStatus status = MyWordStatus::invalid;
  MyWordProblem problem = MyWordProblem::none;
  std::string reading;    // the pinyin as typed, without tones: "ni hao"
  std::string syllables;  // "ni:hao", when the pinyin fits the word

  // Filled in by resolve_my_words.
  std::string wubi;
  bool guessed = false;       // the reading was
  bool pinyin_known = false;  // the dictionary has the word under this reading
  bool wubi_known = false;    // or under its code
  std::string code;           // English: the letters to type
};

inline constexpr size_t kMaxMyWordsBytes = 32768;
inline constexpr size_t kMaxMyWordsLines = 100;

// False, without lines, for a text over the limits. Blank lines and lines that
// begin with "#" are passed over.
bool parse_my_words(std::string_view text, std::vector<MyWordLine>* lines);

}  // namespace mivora
