#pragma once

// Splits full-pinyin letters with nothing but the list of syllables: for codes
// and short texts. Typed input goes through the Syllabifier.

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

// All 405 syllables, sorted; ü is written v ("lv", "nve").
std::span<const std::string_view> full_pinyin_syllables();

class PinyinSegmentor {
 public:
  bool is_syllable(std::string_view text) const;

  // Every complete split, longer syllables first, at most 16. The last piece may
  // be an unfinished syllable where nothing else fits.
  std::vector<std::vector<std::string>> segment(std::string_view text) const;

  // The longest syllable each time; letters that belong to none come out singly.
  std::vector<std::string> segment_best(std::string_view text) const;
};

}  // namespace mivora
