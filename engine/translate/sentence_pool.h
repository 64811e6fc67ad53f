#pragma once

// The sentences composed for one input, the best of each text, and which of them
// are worth showing.

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/translate/composer.h"

namespace mivora {

struct ComposedResult {
  Candidate candidate;
  bool repeated = false;  // from a path of repeated initials; after all others
  uint16_t ordinal = 0;   // its segmentation
  uint16_t words = 0;
  int64_t score = 0;
  uint32_t serial = 0;  // larger was offered later
};

// Whether `a` ranks before `b`.
bool result_better(const ComposedResult& a, const ComposedResult& b);

void offer_result(std::vector<ComposedResult>* pool, ComposedResult result, size_t capacity);

// Best first, with scores that fall from one to the next. Up to `count` sentences,
// and a few more from other segmentations while the input is short.
std::vector<Candidate> select_results(std::vector<ComposedResult> pool, size_t count,
                                      const CompositionLimits& limits);

}  // namespace mivora
