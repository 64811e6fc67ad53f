#pragma once

// Bounds and results of looking up the words of one stretch of a syllable
// sequence (Dict::lookup_exact_span).

#include <cstdint>

#include "engine/candidates/candidate.h"

namespace mivora {

// `per_span` holds for one stretch, the others for the whole query.
struct SpanLookupLimits {
  uint32_t max_queries = 0;
  uint32_t max_scans = 0;  // words examined
  uint32_t max_results = 0;
  uint32_t per_span = 0;
};

// Adds up over all lookups of one query.
struct SpanLookupStats {
  uint32_t queries = 0;
  uint32_t scans = 0;
  uint32_t results = 0;
  bool truncated = false;
  bool deadline_hit = false;
};

struct SpanCandidate {
  uint16_t end = 0;  // where the stretch ends, exclusive
  Candidate candidate;
};

}  // namespace mivora
