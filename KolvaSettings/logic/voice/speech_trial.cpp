/*
 * Times a model by starting a worker, loading the model and sending it a sound four times. The
 * first hearing only warms it up; the median of the other three is the result, and any failure
 * ends the trial without one.
 */
#include "KolvaSettings/logic/voice/speech_trial.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <span>

#include "protocols/speech_worker.h"
#include "protocols/trial_sound.h"

namespace kolva::settings {

std::optional<double> SpeechTrial::run(const std::stop_token& stop) const {
  using Clock = std::chrono::steady_clock;
  constexpr int64_t kLoadMs = 60'000;
  constexpr int64_t kRequestMs = 20'000;
  constexpr size_t kSamplesPerSecond = 16'000;

  asr::SpeechWorker program;
  if (stop.stop_requested() || program.start(worker) != 0) return {};
  // Ends a call that is under way. Declared after `program`, so it is unregistered before the
  // worker is destroyed.
  const std::stop_callback cancel(stop, [&program] { program.kill_now(); });
  const auto ask = [&program](asr::Kind kind, const std::string& payload, int64_t patienceMs) {
    asr::Result result;
    return program.call(kind, payload, patienceMs, &result) ==
               asr::SpeechWorker::Outcome::answered &&
           result.ok;
  };
  if (!ask(asr::Kind::load, asr::load_payload({0, asr::cpu_threads(), -1, {model, tokens}}),
           kLoadMs)) {
    return {};
  }

  const std::vector<float> sound = mivora::voice::trial_sound();
  const auto hear = [&](size_t samples) -> std::optional<double> {
    const std::string request = asr::transcribe_payload(0, true, std::span(sound).first(samples));
    const auto before = Clock::now();
    // Five seconds, or 80,000 samples, get 25,000 ms of patience.
    const auto seconds = static_cast<int64_t>(samples / kSamplesPerSecond);
    if (!ask(asr::Kind::transcribe, request, kRequestMs + 1000 * seconds)) return {};
    return std::chrono::duration<double, std::milli>(Clock::now() - before).count();
  };
  if (!hear(sound.size() / 5 * 3)) return {};  // the first time is slower
  std::array<double, 3> took{};
  for (size_t i = 0; i < took.size(); ++i) {
    // Of 80,000 samples this sends 67,200, then 73,600, then all.
    constexpr std::array<size_t, 3> kLeftOut = {12'800, 6'400, 0};
    const auto one = hear(sound.size() - kLeftOut[i]);
    if (!one) return {};
    took[i] = *one;
  }
  std::sort(took.begin(), took.end());
  // The middle one, so a single outlier doesn't count.
  return took[1];
}

}  // namespace kolva::settings
