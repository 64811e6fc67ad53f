#pragma once

// The candidates of the u and v modes: what their letters and signs mean, and what else
// begins with u or v.

#include <cstdint>
#include <string>
#include <vector>

#include "engine/candidates/translation.h"
#include "engine/composition/composition.h"
#include "engine/pages/typing_setup.h"
#include "engine/phrases/phrase_candidates.h"

namespace mivora {

class UvPages {
 public:
  UvPages(const TypingSetup& setup, PhraseCandidates& phrases) : setup_(setup), phrases_(phrases) {}

  TranslationResult page(const CompositionState& state, int page, int offset);
  void clear();

 private:
  const std::vector<CandidateEntry>& entries_for(const CompositionState& state);
  std::vector<CandidateEntry> make_entries(const CompositionState& state);
  std::vector<CandidateEntry> letter_words_spelled_in_full(const std::string& input,
                                                           int limit) const;

  const TypingSetup& setup_;
  PhraseCandidates& phrases_;
  std::string input_;  // what the entries were made for
  uint64_t revision_ = 0;
  std::vector<CandidateEntry> entries_;
};

}  // namespace mivora
