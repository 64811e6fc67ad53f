#pragma once

// Writes the system dictionaries and their indexes from plain lists of words: for
// the build of the resources, and for small dictionaries in tests. The same words
// give the same bytes, in whatever order they come.

#include <cstdint>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

namespace kolva::resources {

struct DictWord {
  std::string text;
  std::string code;  // a reading ("ni:hao") or a wubi code
  int32_t weight = 1;
  bool is_run = false;  // of several words: found by its syllables, or by initials if common
};

// A word table: text TAB code TAB weight, one a line. Empty lines and lines that
// begin with "#" are skipped. A bad line fails the whole table and is named in `error`.
bool read_word_table(std::string_view table, std::vector<DictWord>* words, std::string* error);

// One dictionary file, without the indexes that stand beside it.
using ReadingTextWeight = std::tuple<std::string, std::string, int32_t>;
bool write_dict_file(const std::string& path, std::vector<ReadingTextWeight> words);

// Writes STEM.dict.bin, STEM.dict.idx and STEM.topn.bin. The names are those that
// mivora::Dict::open_dict looks for.
bool write_pinyin_dict(const std::string& stem, std::vector<DictWord> words);

// Writes STEM.dict.bin and STEM.prefix.bin.
bool write_wubi_dict(const std::string& stem, std::vector<DictWord> words);

}  // namespace kolva::resources
