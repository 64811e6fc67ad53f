#pragma once

// The candidates behind a composed sentence: its words and characters, for those who
// do not take the sentence as it is.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "engine/candidates/candidate.h"

namespace mivora {

struct LaterPagesInput {
  size_t input_length = 0;
  size_t caret = 0;
  int32_t page_size = 7;
  const std::vector<CandidateEntry>* first_page = nullptr;
  int32_t shown = 0;  // of the first page
  const std::vector<CandidateEntry>* first_page_extras = nullptr;
  // Whether the typed letters spell the entry's reading without fuzzy sounds. Optional.
  std::function<bool(const CandidateEntry&)> exact_reading;
  // A sentence without its last word. Optional.
  std::function<std::optional<CandidateEntry>(const CandidateEntry&)> sentence_prefix;
};

// So many single characters stand on the page behind a sentence, when there are any.
int later_pages_min_first_chars(int page_size);

// The next page offers first words and first characters, some of both. Other answers to
// the whole input come last.
std::vector<CandidateEntry> arrange_later_pages(std::vector<CandidateEntry> pool,
                                                const LaterPagesInput& in);

}  // namespace mivora
