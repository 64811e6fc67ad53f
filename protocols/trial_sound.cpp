/*
 * Builds the sound sample by sample from fixed constants alone: a tone with its first overtone,
 * swelling three times a second, over faint noise.
 */
#include "protocols/trial_sound.h"

#include <cmath>
#include <cstdint>
#include <numbers>

#include "protocols/speech_frame.h"

namespace mivora::voice {

std::vector<float> trial_sound() {
  constexpr double kTurn = 2 * std::numbers::pi;
  std::vector<float> sound(size_t{5} * kSampleRate);
  uint32_t random = 12345;
  double phase = 0;
  for (size_t i = 0; i < sound.size(); ++i) {
    const double t = static_cast<double>(i) / kSampleRate;
    random = random * 1664525 + 1013904223;
    const double noise = 0.02 * ((random >> 8) * 0x1p-24 - 0.5);
    const double amplitude = 0.2 * (0.5 * std::sin(kTurn * 3 * t) + 0.5);
    // The phase is summed up, not computed from t, so the wave stays unbroken while the pitch
    // moves between 110 and 190 Hz.
    phase += kTurn * (150 + 40 * std::sin(kTurn * 0.7 * t)) / kSampleRate;
    sound[i] =
        static_cast<float>(noise + amplitude * (std::sin(phase) + 0.5 * std::sin(2 * phase)));
  }
  return sound;
}

}  // namespace mivora::voice
