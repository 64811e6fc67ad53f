#pragma once

// Builds a sentence character by character with a model that only knows what may
// come next: a beam search over the words that fit the typed syllables.

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/candidates/query_budget.h"

namespace mivora {

class SpanScorer;

// A word that may stand at some position. The candidate must outlive the search.
struct SequentialEdge {
  uint16_t end = 0;   // behind its last syllable
  int64_t score = 0;  // thousandths of a natural logarithm
  const Candidate* candidate = nullptr;
};
using SequentialLattice = std::vector<std::vector<SequentialEdge>>;  // by start

struct SequentialPath {
  std::vector<std::pair<uint16_t, uint32_t>> words;  // start, place in the start's list
  double char_score = 0;                             // of the model, natural logarithm
  int64_t word_score = 0;
  int64_t total = 0;
};

// Best first. `blocked` (may be null) forbids words at the marked starts. The
// deadline moves by the time that the model takes.
std::vector<SequentialPath> sequential_compose(size_t positions, const SequentialLattice& lattice,
                                               const std::vector<uint8_t>* blocked,
                                               SpanScorer& scorer, size_t max_paths,
                                               QueryDeadline& deadline, bool* deadline_hit);

}  // namespace mivora
