#pragma once

// Words for the front of a longer input: choosing one leaves the rest to convert.

#include <vector>

#include "engine/candidates/translation.h"
#include "engine/spelling/syllabifier.h"

namespace mivora {

class Dict;

namespace pinyin_internal {

// Adds them behind the page's entries. `segmented` are the readings of the input.
// `status` becomes worse when time ran out.
void append_pinyin_partial_candidates(const Dict& dict, const SegmentResult& segmented,
                                      const TranslationRequest& request, bool shuangpin,
                                      bool learning, std::vector<CandidateEntry>* entries,
                                      TranslationStatus* status);

}  // namespace pinyin_internal
}  // namespace mivora
