#pragma once

// What the larger speech model hears: how loud 128 bands are, every 10 ms, against the
// loudest moment of the recording. One caller at a time for a cache.

#include <cstddef>
#include <span>
#include <vector>

namespace mivora::voice {

inline constexpr size_t kLogMelBins = 128;
inline constexpr size_t kLogMelWeights = 201;  // of one band, over the frequencies

// Frames of a growing recording that stay as they are, before they are scaled.
struct MelCache {
  std::vector<float> frames;  // kLogMelBins values each
  size_t count = 0;
};

struct LogMel {
  std::vector<float> values;  // band after band, `padded` values each
  size_t valid = 0;           // frames that hold sound
  size_t padded = 0;          // a multiple of 100
  size_t settled = 0;         // frames that a longer recording will not change
  float loudest = 0;
};

// `filters` holds kLogMelBins rows of kLogMelWeights.
LogMel log_mel(std::span<const float> samples, std::span<const float> filters,
               MelCache* cache = nullptr);

}  // namespace mivora::voice
