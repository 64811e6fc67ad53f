#pragma once

// What a page shows of the shape codes that are typed behind pinyin.

#include <cstddef>
#include <string>
#include <vector>

#include "engine/composition/composition.h"
#include "engine/pages/typing_setup.h"

namespace mivora {

bool aux_data_ready(const TypingSetup& setup);
std::string typed_aux_code(const TypingSetup& setup, const CompositionState& state);
// One hint for each entry; empty for none.
std::vector<std::string> shown_hints(const TypingSetup& setup, const CompositionState& state,
                                     const std::vector<CandidateEntry>& entries);

}  // namespace mivora
