/*
 * Checks the two feature extractors against values that can be worked out by hand, using pure
 * tones, silence and numbered frames. It also compares a log-mel result grown through a cache with
 * one computed afresh.
 */
#include "vexa/sound/features.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "vexa/sound/log_mel.h"

namespace mivora::voice {
namespace {

std::vector<float> tone(double hertz, size_t count) {
  std::vector<float> samples(count);
  for (size_t i = 0; i < count; ++i) {
    samples[i] = static_cast<float>(
        0.5 * std::sin(2 * std::numbers::pi * hertz * static_cast<double>(i) / 16000));
  }
  return samples;
}

TEST(Fbank, HearsATone) {
  size_t frames = 0;
  const std::vector<float> features = fbank(tone(1000, 16000), &frames);
  // (16000 - 400) / 160 is 97 whole steps, plus the first frame.
  ASSERT_EQ(frames, 98u);
  const auto loudest = std::max_element(features.begin(), features.begin() + kFbankBins);
  EXPECT_EQ(loudest - features.begin(), 27);
  EXPECT_NEAR(*loudest, 27.061, 0.001);
}

TEST(Fbank, CutsTheSoundIntoWholeFrames) {
  // Lengths on both sides of the points where the first and second frame fit. Starting frames at
  // 99 shows that it is also written when the result is 0.
  const std::pair<size_t, size_t> cases[] = {{0, 0}, {399, 0}, {400, 1}, {559, 1}, {560, 2}};
  for (const auto& [samples, expected] : cases) {
    size_t frames = 99;
    const std::vector<float> features = fbank(std::vector<float>(samples), &frames);
    EXPECT_EQ(frames, expected) << samples;
    for (const float value : features) EXPECT_FLOAT_EQ(value, -15.942385f);
  }
}

TEST(StackFrames, RepeatsTheEnds) {
  std::vector<float> features;
  // Each frame is filled with its own number, so one value out of every 80 tells which frame was
  // copied.
  for (int frame = 0; frame < 7; ++frame) features.insert(features.end(), kFbankBins, frame);
  size_t rows = 0;
  const auto stacked = [&](size_t count) {
    std::vector<int> frames;
    const std::vector<float> out = stack_frames(features, count, &rows);
    for (size_t i = 0; i < out.size(); i += kFbankBins) frames.push_back(static_cast<int>(out[i]));
    return frames;
  };
  EXPECT_EQ(stacked(7), (std::vector<int>{0, 0, 0, 0, 1, 2, 3, 3, 4, 5, 6, 6, 6, 6}));
  EXPECT_EQ(rows, 2u);
  EXPECT_EQ(stacked(1), std::vector<int>(7, 0));
  EXPECT_TRUE(stacked(0).empty());
}

// Filters in which one band hears a single column. Columns lie 16000 / 400 = 40 Hz apart, so
// column 25 is 1,000 Hz.
std::vector<float> one_weight(size_t band, size_t column) {
  std::vector<float> filters(kLogMelBins * kLogMelWeights);
  filters[band * kLogMelWeights + column] = 1;
  return filters;
}

TEST(LogMel, HearsATone) {
  const LogMel mel = log_mel(tone(1000, 8000), one_weight(0, 25));
  EXPECT_EQ(mel.valid, 50u);
  EXPECT_EQ(mel.padded, 100u);
  // Amplitude 0.5 under a window that sums to 200 gives a magnitude of 50 and a power of 2,500;
  // its log10 is 3.398, and (3.398 + 4) / 4 is 1.8495.
  EXPECT_NEAR(mel.values[10], 1.8495, 0.0001);
}

TEST(LogMel, KnowsWhichFramesAreSettled) {
  // Under 8,000 samples nothing is settled. Frame 49 needs more than 49 * 160 + 200 = 8,040
  // samples.
  const std::pair<size_t, size_t> cases[] = {{1000, 0}, {8000, 49}, {8040, 49}, {8041, 50}};
  for (const auto& [samples, settled] : cases) {
    const LogMel mel = log_mel(std::vector<float>(samples), one_weight(0, 0));
    EXPECT_EQ(mel.settled, settled) << samples;
    EXPECT_FLOAT_EQ(mel.loudest, -10);
    // Silence meets the floor of 1e-10, whose log10 is -10, and (-10 + 4) / 4 is -1.5.
    EXPECT_FLOAT_EQ(mel.values[0], -1.5);
  }
}

// Also over the length from which the end is mirrored.
TEST(LogMel, GivesTheSameForAGrowingRecording) {
  const std::vector<float> filters = one_weight(3, 25);
  const std::vector<float> sound = tone(1000, 490'000);
  MelCache cache;
  // The steps cross the shortest length and the start of mirroring, where a frame cached too early
  // would differ from a fresh one.
  for (const size_t length : {5'000u, 20'000u, 479'999u, 480'000u, 490'000u}) {
    const std::span<const float> heard(sound.data(), length);
    const LogMel whole = log_mel(heard, filters);
    const LogMel grown = log_mel(heard, filters, &cache);
    EXPECT_EQ(grown.values, whole.values) << length;
    EXPECT_EQ(cache.count, whole.settled);
  }
}

}  // namespace
}  // namespace mivora::voice
