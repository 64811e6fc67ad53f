#pragma once

// The order of the candidates behind the first page.

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/pages/paging_admission.h"

namespace mivora {

struct PagingSource {
  std::vector<CandidateEntry> entries;
  int32_t aux_count = 0;    // so many in front fit the typed aux code
  bool first_page = false;  // what the first page had no room for
};

// Where the pool keeps its words of another length, all but the first few.
struct ExtensionRange {
  size_t begin = 0;
  size_t end = 0;
};

// Merges the sources into one pool without repeats: what fits the aux code, words for
// the whole input, words for its front, and behind them all whatever few people want.
// `flags` marks the entries that fit the aux code.
ExtensionRange order_later_pages(std::vector<PagingSource> sources, PagingAdmission& admission,
                                 bool aux_active, std::vector<CandidateEntry>& pool,
                                 std::vector<uint8_t>& flags);

}  // namespace mivora
