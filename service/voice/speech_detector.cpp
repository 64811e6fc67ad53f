/*
 * Asks a voice model about one window of sound after the other and smooths its answers. The
 * model's state, h_ and c_, goes from each window into the next, so windows must come in order,
 * and reset() must separate recordings. Two counters of windows in a row then decide whether a
 * short pause still counts as speech and whether enough was heard at a stretch.
 */
#include "service/voice/speech_detector.h"

#include <array>
#include <exception>
#include <utility>

#include "vexa/onnx_runtime.h"

namespace mivora::voice {
namespace {

constexpr size_t kStateSize = 128;
constexpr int kSpeechWindows = 8;  // 256 ms: no cough
constexpr int kTrailWindows = 10;  // 320 ms that still count behind speech

bool fail(std::string* error, std::string message) {
  if (error) *error = std::move(message);
  return false;
}

}  // namespace

bool SpeechDetector::load(const std::string& path, std::string* error) {
  constexpr size_t kInputs = 4;
  // Dropped first, so that after a failed load loaded() is false and accept() takes every window
  // for silence.
  session_.reset();
  if (!vexa::load_onnx_runtime()) return fail(error, "onnxruntime.dll not found");
  try {
    auto session = vexa::cpu_session(path, {.threads = 1});
    if (session->input_names().size() != kInputs) {
      return fail(error, "not a Silero VAD v4 model");
    }
    session_ = std::move(session);
  } catch (const std::exception& problem) {
    return fail(error, std::string("onnxruntime: ") + problem.what());
  }
  reset();
  return true;
}

void SpeechDetector::reset() {
  h_.assign(kStateSize, 0);
  c_.assign(kStateSize, 0);
  speech_run_ = 0;
  silence_run_ = kTrailWindows + 1;  // silence at the start is silence
  heard_ = false;
}

bool SpeechDetector::accept(const float* window) {
  if (!session_) return false;
  static constexpr std::array<int64_t, 1> kRate{16'000};
  // 2 x 1 x 64 values, the 128 of kStateSize.
  const vexa::Shape state{2, 1, kStateSize / 2};
  float speech = 0;
  try {
    vexa::Inputs inputs;
    inputs.add("input", std::span(window, kDetectorWindow), {1, int64_t{kDetectorWindow}});
    inputs.add("sr", kRate, {});
    inputs.add("h", h_, state);
    inputs.add("c", c_, state);
    const vexa::Outputs outputs = session_->run(inputs, {"output", "hn", "cn"});
    const std::span<const float> answer = outputs.floats(0);
    // Checked before anything is stored: a short answer leaves the state and both counters as they
    // were.
    if (answer.empty() || outputs.floats(1).size() < kStateSize ||
        outputs.floats(2).size() < kStateSize) {
      return false;
    }
    speech = answer.front();
    outputs.copy(1, kStateSize, &h_);
    outputs.copy(2, kStateSize, &c_);
  } catch (const std::exception&) {
    return false;
  }
  constexpr float kLikely = 0.5f;
  if (speech >= kLikely) {
    // One window below the limit starts the count again, but heard_ stays true until reset().
    if (++speech_run_ >= kSpeechWindows) heard_ = true;
    silence_run_ = 0;
    return true;
  }
  speech_run_ = 0;
  // The count is compared before it grows: after speech it is 0, so ten quiet windows still return
  // true and the eleventh, at 10, returns false.
  return silence_run_++ < kTrailWindows;
}

}  // namespace mivora::voice
