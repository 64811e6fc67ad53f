#pragma once

#include <vector>

namespace mivora::voice {

// Five seconds that hold a wavering tone and some noise, the same on every machine: to
// measure how fast a speech model works.
std::vector<float> trial_sound();

}  // namespace mivora::voice
