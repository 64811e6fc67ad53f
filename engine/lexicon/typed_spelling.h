#pragma once

#include <cstdint>
#include <string_view>

namespace mivora {

struct TypedSpellingMatch {
  bool matched = false;
  float score = 0;          // 0, or negative for letters left out
  int32_t abbreviated = 0;  // syllables typed shortened
  bool partial = false;     // the last syllable is unfinished
};

// Whether letters such as "nihao", "nh" or "niha" spell the reading "ni:hao".
TypedSpellingMatch match_typed_spelling(std::string_view typed, std::string_view syllables);

}  // namespace mivora
