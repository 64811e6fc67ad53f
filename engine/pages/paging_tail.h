#pragma once

// The part of a pool that nobody has come near yet.

#include <cstddef>
#include <memory>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/pages/followers.h"
#include "engine/translate/word_tail.h"

namespace mivora {

class Dict;

struct PagingTail {
  std::shared_ptr<const Dict> dict;  // holds the texts of the words
  WordTail words;
  size_t next_word = 0;  // those before it are in the pool, those from it on in no order
  // Entries that stand among the words by their scores, and then those behind them.
  std::vector<CandidateEntry> others;
  size_t among = 0;
  size_t next_other = 0;
  FollowerLayout layout;
};

}  // namespace mivora
