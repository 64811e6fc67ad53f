#pragma once

// The slots of a model sentence: what the user typed for one character.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

struct Unit {
  char kind = 'f';  // 'f' a full syllable, 'p' the start of one, 'l' a Latin letter
  std::string text;
  std::vector<std::string> alternatives;  // full syllables that it may stand for instead

  bool operator==(const Unit&) const = default;
};

std::vector<std::string> split_syllables(std::string_view reading);  // at ' and :

// Cuts the typed letters into one unit a syllable; nothing when they do not spell the
// syllables. Inside, a syllable may be shortened to its first letter or zh, ch, sh;
// the last one anywhere. `erhua_letter` may stand for a final "er" (0: never); bit i of
// `erhua_bits` tells that it does so in unit i.
std::vector<Unit> slot_units(const std::vector<std::string>& syllables, const std::string& typed,
                             uint32_t* erhua_bits, char erhua_letter);

std::vector<Unit> letter_units(std::string_view text, size_t most);

}  // namespace vexa
