#pragma once

// What the speech models hear: how loud 80 bands are, every 10 ms. Sound comes as
// samples from -1 to 1, 16,000 a second. Any thread.

#include <cstddef>
#include <span>
#include <vector>

namespace mivora::voice {

inline constexpr size_t kFbankBins = 80;
inline constexpr size_t kStackedFrames = 7;
inline constexpr size_t kStackedStep = 6;
inline constexpr size_t kStackedWidth = kFbankBins * kStackedFrames;

// One row of kFbankBins a frame; a frame is 25 ms long and lies wholly in the sound.
std::vector<float> fbank(std::span<const float> samples, size_t* frames);

// Rows of seven frames, six further on each time; the ends are repeated.
std::vector<float> stack_frames(const std::vector<float>& features, size_t count, size_t* rows);

}  // namespace mivora::voice
