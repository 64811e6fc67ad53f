#pragma once

// The binary cell dictionaries that people exchange (.scel). Numbers are
// little-endian, texts UTF-16 little-endian:
//   0      4  0x1540
//   4      3  "DCS" or "ECS": where the words begin, at 0x2628 or 0x26C4
//   0x120  4  number of groups, 0x124 4 number of words; 0 sets no bound
//   0x130     title, up to 0x208 bytes, ended by a 0
//   0x1544    syllables up to the words: index, byte length, text
// Then groups: number of words, byte length of the indexes of their syllables,
// these indexes, and for each word its text and a piece of other data, both with
// their byte length before them. All these numbers have 2 bytes.

#include <string_view>

#include "engine/wordlists/word_list_source.h"

namespace mivora {

bool is_cell_dictionary(std::string_view bytes);

// A file that breaks off keeps the words before the break.
WordListReadStatus parse_cell_dictionary(std::string_view bytes, WordListSource* source);

}  // namespace mivora
