/*
 * Computes a log-mel picture of a recording, scaled relative to its loudest value and padded to
 * whole blocks of frames. log_mel works out the frame counts, takes settled frames from the cache,
 * computes the others and scales them all at the end. The cache holds values from before the
 * scaling, because the loudest value can change as the recording grows. One cache therefore serves
 * one growing recording with the same filters.
 */
#include "vexa/sound/log_mel.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numbers>

#include "vexa/sound/spectrum.h"

namespace mivora::voice {
namespace {

constexpr size_t kFrame = 400;
constexpr size_t kStep = 160;
constexpr size_t kShortest = 8'000;    // half a second; less is filled with silence
constexpr size_t kLongForm = 480'000;  // from 30 s on the end is mirrored
constexpr size_t kBlock = 100;
constexpr size_t kExtraFrames = 3;

const std::array<double, kFrame>& window() {
  static const auto made = [] {
    std::array<double, kFrame> w;
    for (size_t i = 0; i < kFrame; ++i) {
      w[i] = 0.5 - 0.5 * std::cos(2 * std::numbers::pi * static_cast<double>(i) / kFrame);
    }
    return w;
  }();
  return made;
}

// The sound beyond both ends of the recording, which is `count` long with its silence.
double sample_at(std::span<const float> samples, size_t count, ptrdiff_t index) {
  // Mirrors around the first sample without repeating it: -1 reads sample 1.
  if (index < 0) index = -index;
  const auto end = static_cast<ptrdiff_t>(count);
  if (index >= end) {
    if (count < kLongForm) return 0;
    // Mirrors around the last sample in the same way: with a count of 480,000, index 480,000 reads
    // 479,998.
    index = 2 * end - 2 - index;
    if (index < 0) return 0;
  }
  const auto at = static_cast<size_t>(index);
  return at < samples.size() ? static_cast<double>(samples[at]) : 0;
}

// A band's weights are zero but for a short run.
struct Band {
  size_t first = 0;
  size_t last = 0;  // one behind
};

// Zeros inside the run stay in it. Weights that are all zero give an empty band, whose energy then
// falls to the floor.
Band band_of(std::span<const float> weights) {
  Band band{0, weights.size()};
  while (band.first < band.last && weights[band.first] == 0) ++band.first;
  while (band.last > band.first && weights[band.last - 1] == 0) --band.last;
  return band;
}

}  // namespace

LogMel log_mel(std::span<const float> samples, std::span<const float> filters, MelCache* cache) {
  LogMel out;
  const size_t count = std::max(samples.size(), kShortest);
  const size_t most = std::max(count, kLongForm) / kStep;
  out.valid = std::min((count + kStep - 1) / kStep, most);
  out.padded = (out.valid + kBlock - 1) / kBlock * kBlock;
  // For 8,000 samples valid is 50, padded 100 and computed 103. The extra frames do not reach the
  // values but do count for the loudest one.
  const size_t computed = std::min(most, out.padded + kExtraFrames);
  // Frame j is settled once there are more than 160j + 200 samples, as it then no longer touches
  // the end and more sound cannot change it. So 8,040 samples settle 49 frames and 8,041 settle
  // 50.
  out.settled = samples.size() < kShortest ? 0 : (samples.size() - kFrame / 2 - 1) / kStep + 1;

  std::vector<float> frames(computed * kLogMelBins);
  size_t known = 0;
  if (cache) {
    known = std::min({out.settled, cache->count, computed});
    std::copy_n(cache->frames.begin(), known * kLogMelBins, frames.begin());
  }

  std::array<Band, kLogMelBins> bands;
  for (size_t k = 0; k < kLogMelBins; ++k) {
    bands[k] = band_of(filters.subspan(k * kLogMelWeights, kLogMelWeights));
  }
  detail::Spectrum spectrum(kFrame);
  std::array<double, kFrame> frame;
  std::array<double, kLogMelWeights> power;
  for (size_t j = known; j < computed; ++j) {
    // Signed, because frames are centred on their step and frame 0 starts at -200.
    const ptrdiff_t start = static_cast<ptrdiff_t>(j * kStep) - static_cast<ptrdiff_t>(kFrame / 2);
    for (size_t m = 0; m < kFrame; ++m) {
      frame[m] = sample_at(samples, count, start + static_cast<ptrdiff_t>(m)) * window()[m];
    }
    spectrum.measure(frame, power);
    for (size_t k = 0; k < kLogMelBins; ++k) {
      double energy = 0;
      for (size_t bin = bands[k].first; bin < bands[k].last; ++bin) {
        energy += static_cast<double>(filters[k * kLogMelWeights + bin]) * power[bin];
      }
      frames[j * kLogMelBins + k] = static_cast<float>(std::log10(std::max(energy, 1e-10)));
    }
  }

  const size_t settled = std::min(out.settled, computed);
  // The cache grows but does not shrink, and frames that touch the end stay out of it.
  if (cache && cache->count < settled) {
    cache->frames.assign(frames.begin(),
                         frames.begin() + static_cast<ptrdiff_t>(settled * kLogMelBins));
    cache->count = settled;
  }

  out.loudest = std::numeric_limits<float>::lowest();
  for (const float value : frames) out.loudest = std::max(out.loudest, value);
  out.values.resize(out.padded * kLogMelBins);
  constexpr float kRange = 8;
  // A long recording can have fewer computed frames than padded ones: 490,000 samples give 3,062
  // and 3,100. The last 38 places of each band then keep the zero from resize.
  for (size_t j = 0; j < std::min(out.padded, computed); ++j) {
    for (size_t k = 0; k < kLogMelBins; ++k) {
      const float value = std::max(frames[j * kLogMelBins + k], out.loudest - kRange);
      // The frames lie one after another in the work buffer, while the result holds one band after
      // another, each padded values long.
      out.values[k * out.padded + j] = (value + 4) / 4;
    }
  }
  return out;
}

}  // namespace mivora::voice
