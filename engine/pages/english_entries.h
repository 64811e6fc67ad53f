#pragma once

#include <cstdint>
#include <string>

#include "engine/candidates/candidate.h"

namespace mivora {

// An English word for all of the typed letters.
CandidateEntry make_english_entry(const std::string& word, const std::string& typed,
                                  int32_t weight);

}  // namespace mivora
