#pragma once

// Composes sentences that no dictionary holds: the best sequences of words over
// the syllables of one or more segmentations of the typed input.
//
// Keeps nothing between calls. Scores inside are thousandths of a natural
// logarithm.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/candidates/aux_constraint.h"
#include "engine/candidates/candidate.h"
#include "engine/candidates/query_budget.h"
#include "engine/spelling/syllabifier.h"

namespace mivora {

class Dict;
class SpanScorer;

// One segmentation to compose. It points at the caller's data.
struct CompositionPath {
  const std::vector<uint32_t>* syllable_ids = nullptr;
  const SegmentedPath* segmented = nullptr;
  const std::string* code = nullptr;             // of its sentences; null: the typed input
  const std::vector<uint16_t>* spans = nullptr;  // typed bytes of each syllable
  bool repeated = false;                         // "nihaoxxx": one character a syllable
  uint16_t ordinal = 0;                          // which segmentation of the input
  int64_t penalty = 0;                           // taken off every sentence's score
};

struct CompositionLimits {
  uint32_t max_paths = 8;
  uint32_t max_repeat_paths = 1;
  uint32_t max_queries = 128;  // span lookups
  uint32_t max_scans = 2048;   // dictionary entries they read
  uint32_t per_span = 3;       // words kept of one span
  uint32_t weight_ratio = 10;  // a word so much rarer than the span's first is dropped; 0: never
  uint32_t max_edges = 256;
  uint32_t states_per_position = 32;
  uint32_t max_states = 1024;
  uint32_t sentence_pool = 32;  // kept for ranking
  uint32_t max_sentences = 5;   // answered

  // Which sentences join the best one: those of nearly its score, and the best of
  // other segmentations while the input is short.
  double follow_tolerance = 0.1;
  double best_tolerance = 0.45;
  uint32_t extra_segmentations = 3;
  int64_t best_margin = 11513;
  uint32_t extra_below_separators = 8;
};

struct CompositionStats {
  uint32_t paths = 0;
  uint32_t repeat_paths = 0;
  uint32_t queries = 0;
  uint32_t scans = 0;
  uint32_t edges = 0;
  uint32_t states = 0;
  uint32_t candidates = 0;
  bool truncated = false;
  bool deadline_hit = false;
};

class PinyinComposer {
 public:
  // The dictionary must outlive the composer.
  explicit PinyinComposer(const Dict& dict) : dict_(&dict) {}

  // Best first. `scorer` and `aux` may be null.
  std::vector<Candidate> compose(const std::string& input,
                                 const std::vector<CompositionPath>& paths, size_t count,
                                 QueryDeadline deadline, const CompositionLimits& limits,
                                 CompositionStats* stats, SpanScorer* scorer,
                                 const AuxConstraint* aux) const;

 private:
  const Dict* dict_;
};

std::string join_syllables(const std::vector<std::string>& syllables);  // "ni:hao"

}  // namespace mivora
