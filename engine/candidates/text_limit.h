#pragma once

#include <cstddef>

namespace mivora {

// Bytes of a candidate's text. No longer text is stored, composed or sent to a client.
constexpr size_t kMaxCandidateText = 255;

}  // namespace mivora
