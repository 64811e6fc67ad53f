#pragma once

// Words for the front of a longer input: choosing one leaves the rest to convert.

#include <vector>

#include "engine/candidates/translation.h"
#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {

class Dict;

namespace pinyin_internal {

// Adds them behind the page's entries. `status` becomes worse when time ran out.
// `known` are the readings of the input, or null.
void append_pinyin_partial_candidates(const Dict& dict, const PinyinResourceSet& pinyin,
                                      const PinyinQueryPolicy& policy,
                                      const TranslationRequest& request, bool shuangpin,
                                      bool learning, const std::vector<SegmentedPath>* known,
                                      std::vector<CandidateEntry>* entries,
                                      TranslationStatus* status);

}  // namespace pinyin_internal
}  // namespace mivora
