#pragma once

// Readings: syllables joined by ":", such as "ni:hao".

#include <algorithm>
#include <string>
#include <string_view>

#include "engine/spelling/syllabifier.h"

namespace mivora {

// Empty pieces are passed over.
template <typename Visit>
void for_each_syllable(std::string_view reading, Visit&& visit) {
  while (!reading.empty()) {
    const size_t end = std::min(reading.find(':'), reading.size());
    if (end != 0) visit(reading.substr(0, end));
    reading.remove_prefix(std::min(end + 1, reading.size()));
  }
}

inline std::string letters_of(std::string_view reading) {
  std::string letters(reading);
  std::erase(letters, ':');
  return letters;
}

// Whether a syllable is a mere letter: the T of T恤 (t:xu), or a shortened syllable.
inline bool has_letter_unit(std::string_view reading) {
  bool found = false;
  for_each_syllable(reading, [&found](std::string_view s) { found = found || is_letter_unit(s); });
  return found;
}

}  // namespace mivora
