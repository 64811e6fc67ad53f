#pragma once

#include <optional>
#include <string>

#include "engine/candidates/candidate.h"
#include "engine/pages/typing_setup.h"

namespace mivora {

// A sentence without its last word, for those who want another one there.
std::optional<CandidateEntry> sentence_prefix_entry(const TypingSetup& setup,
                                                    const std::string& input,
                                                    const CandidateEntry& sentence);

}  // namespace mivora
