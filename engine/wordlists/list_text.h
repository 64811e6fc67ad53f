#pragma once

// The pieces from which lines of words are read: tokens, numbers, pinyin.

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

std::string_view trim_blanks(std::string_view text);  // spaces, TABs and CRs

// Runs between blanks; the ideographic space is one.
std::vector<std::string_view> tokens(std::string_view text);

bool is_ascii(std::string_view text);
bool has_ascii_letter(std::string_view text);
size_t character_count(std::string_view text);
size_t syllable_count(std::string_view syllables);  // of "ni:hao"

// At most 24 bytes and finite: "nan" is a syllable, not a number.
bool parse_number(std::string_view token, double* value);

// A full-pinyin syllable. "yo" is one here, although the segmentor lacks it.
bool is_list_syllable(std::string_view text);

// Turns "ni hao", "Ni'Hao" or, for a word of two characters, "nihao" into
// "ni:hao". Empty when the letters are no pinyin or do not split into `count`.
// Syllables that came apart already are not counted.
std::string pinyin_syllables(std::string_view letters, size_t count);

}  // namespace mivora
