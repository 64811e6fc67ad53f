#pragma once

// What most people never turn to: the tens of thousands of longer words that begin
// with a typed initial. They stay views of the dictionary, and each becomes an
// entry when somebody comes near it.

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "engine/candidates/candidate.h"

namespace mivora {

struct WordTail {
  struct Word {
    std::string_view text;  // both belong to the dictionary, which must stay open
    uint32_t entry = 0;
    int32_t score = 0;
  };
  std::vector<Word> words;  // one of each text, in no order
  std::function<CandidateEntry(const Word&)> entry_of;

  bool contains(std::string_view text) const {
    return std::any_of(words.begin(), words.end(), [=](const Word& w) { return w.text == text; });
  }
};

// The order of pools: the same every time, whatever the order of collection.
inline bool tail_order(const WordTail::Word& a, const WordTail::Word& b) {
  return a.score != b.score ? a.score > b.score : a.text < b.text;
}

}  // namespace mivora
