/*
 * Turns sound into the logarithm of its energy in 80 mel bands, and joins neighbouring frames into
 * wider rows. fbank cuts the samples into overlapping frames, prepares each one, measures its
 * spectrum and weighs that with tables built once and shared by later calls. stack_frames takes
 * those rows, with the frame count from fbank, and puts seven of them into each of its own.
 */
#include "vexa/sound/features.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "vexa/sound/spectrum.h"

namespace mivora::voice {
namespace {

constexpr size_t kFrame = 400;
constexpr size_t kStep = 160;
constexpr size_t kTransform = 512;
constexpr double kSampleRate = 16'000;

struct MelBin {
  size_t first = 0;
  std::vector<double> weights;
};
struct Tables {
  std::array<double, kFrame> window;
  std::array<MelBin, kFbankBins> bins;
};

double mel(double frequency) { return 1127 * std::log1p(frequency / 700); }

const Tables& tables() {
  static const Tables& made = *[] {
    auto* t = new Tables;
    for (size_t i = 0; i < kFrame; ++i) {
      t->window[i] =
          0.54 - 0.46 * std::cos(2 * std::numbers::pi * static_cast<double>(i) / (kFrame - 1));
    }
    // The bands are triangles evenly spaced in mel, each starting at the centre of the one before.
    // The step is about 34.67 mel, so band 27 has its centre near 1002.5 mel, close to 1,000 Hz.
    const double lowest = mel(20);
    const double step = (mel(8000) - lowest) / (kFbankBins + 1);
    for (size_t m = 0; m < kFbankBins; ++m) {
      const double left = lowest + static_cast<double>(m) * step;
      const double centre = left + step;
      const double right = centre + step;
      MelBin& bin = t->bins[m];
      for (size_t k = 0; k < kTransform / 2; ++k) {
        const double at = mel(static_cast<double>(k) * kSampleRate / kTransform);
        if (at <= left || at >= right) continue;
        // Frequencies rise with k, so the weights of a band form one unbroken run and its first
        // index is enough to place them.
        if (bin.weights.empty()) bin.first = k;
        bin.weights.push_back(at <= centre ? (at - left) / step : (right - at) / step);
      }
    }
    return t;
  }();
  return made;
}

}  // namespace

std::vector<float> fbank(std::span<const float> samples, size_t* frames) {
  constexpr double kSixteenBits = 32768;
  constexpr double kEmphasis = 0.97;
  constexpr double kFloor = 0x1p-23;
  const Tables& t = tables();
  *frames = samples.size() < kFrame ? 0 : (samples.size() - kFrame) / kStep + 1;
  std::vector<float> out(*frames * kFbankBins);

  detail::Spectrum spectrum(kTransform);
  // The loops below write the first 400 places; the other 112 are the zeros that fill the frame up
  // to the transform's length.
  std::array<double, kTransform> frame{};
  std::array<double, kTransform / 2 + 1> power;
  for (size_t i = 0; i < *frames; ++i) {
    double mean = 0;
    for (size_t n = 0; n < kFrame; ++n) {
      frame[n] = static_cast<double>(samples[i * kStep + n]) * kSixteenBits;
      mean += frame[n];
    }
    mean /= kFrame;
    for (size_t n = 0; n < kFrame; ++n) frame[n] -= mean;
    // Runs backwards so that frame[n - 1] still has its old value. The first sample has no
    // predecessor and uses itself, after the loop, because frame[1] needs it unchanged.
    for (size_t n = kFrame - 1; n > 0; --n) frame[n] -= kEmphasis * frame[n - 1];
    frame[0] -= kEmphasis * frame[0];
    for (size_t n = 0; n < kFrame; ++n) frame[n] *= t.window[n];
    spectrum.measure(frame, power);
    for (size_t m = 0; m < kFbankBins; ++m) {
      const MelBin& bin = t.bins[m];
      double energy = 0;
      for (size_t k = 0; k < bin.weights.size(); ++k)
        energy += bin.weights[k] * power[bin.first + k];
      // The floor keeps silence from giving minus infinity: ln(2^-23) is about -15.942.
      out[i * kFbankBins + m] = static_cast<float>(std::log(std::max(energy, kFloor)));
    }
  }
  return out;
}

std::vector<float> stack_frames(const std::vector<float>& features, size_t count, size_t* rows) {
  *rows = (count + kStackedStep - 1) / kStackedStep;
  std::vector<float> out;
  out.reserve(*rows * kStackedWidth);
  for (size_t row = 0; row < *rows; ++row) {
    for (size_t part = 0; part < kStackedFrames; ++part) {
      constexpr size_t kBefore = kStackedFrames / 2;
      const size_t ahead = row * kStackedStep + part;
      // Row r is centred on frame 6r, and frames outside the sound become the first or last one.
      // With 7 frames, row 1 takes 3, 4, 5, 6, 6, 6, 6. A count of 0 makes no rows, so count - 1
      // is not reached.
      const size_t frame = std::min(ahead < kBefore ? 0 : ahead - kBefore, count - 1);
      const auto from = features.begin() + static_cast<std::ptrdiff_t>(frame * kFbankBins);
      out.insert(out.end(), from, from + kFbankBins);
    }
  }
  return out;
}

}  // namespace mivora::voice
