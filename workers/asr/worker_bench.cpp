#include <benchmark/benchmark.h>

#include "formats/test_voice_model.h"
#include "platform/test_folder.h"
#include "protocols/speech_worker.h"
#include "protocols/trial_sound.h"

namespace kolva::asr {
namespace {

constexpr char kWorker[] = "KolvaIME.app/Contents/Helpers/kolva-asr-worker";
constexpr int64_t kPatience = 60'000;

// A failed call marks the benchmark as failed, so that quick errors do not pass for good times.
void require(benchmark::State& state, SpeechWorker::Outcome outcome, const Result& result) {
  if (outcome != SpeechWorker::Outcome::answered || !result.ok) {
    state.SkipWithError(result.error.c_str());
  }
}

void StartAndLoad(benchmark::State& state) {
  const platform::TestFolder folder;
  const auto model = install_stand_in(folder.path(), mivora::voice::VoiceModel::SenseVoice);
  const std::string load = load_payload({0, 1, -1, {model.model_file, model.tokens}});
  for (auto _ : state) {
    SpeechWorker worker;
    worker.start(kWorker);
    Result result;
    require(state, worker.call(Kind::load, load, kPatience, &result), result);
    // Stopping the worker is kept out of the time.
    state.PauseTiming();
    worker.stop();
    state.ResumeTiming();
  }
}
// Wall time is needed, since the work happens in another process whose processor time is not
// counted here.
BENCHMARK(StartAndLoad)->Unit(benchmark::kMillisecond)->UseRealTime();

// A pass over a minute of speech, all of which the worker has heard before.
void LiveTextOfAMinute(benchmark::State& state) {
  const platform::TestFolder folder;
  const auto model = install_stand_in(folder.path(), mivora::voice::VoiceModel::Qwen3Asr);
  SpeechWorker worker;
  worker.start(kWorker);
  Result result;
  const std::vector<std::string> paths{model.model_file, model.decoder, model.tokens, model.mel,
                                       model.config};
  require(state, worker.call(Kind::load, load_payload({1, 4, -1, paths}), kPatience, &result),
          result);
  worker.call(Kind::start, start_payload(1), kPatience, &result);
  std::vector<float> minute;
  const std::vector<float> sound = mivora::voice::trial_sound();
  for (int i = 0; i < 12; ++i) minute.insert(minute.end(), sound.begin(), sound.end());
  const std::string request = samples_payload(minute);
  // One pass before the loop, so that no timed pass is the first to bring this recording.
  worker.call(Kind::partial, request, kPatience, &result);
  for (auto _ : state) {
    require(state, worker.call(Kind::partial, request, kPatience, &result), result);
  }
}
BENCHMARK(LiveTextOfAMinute)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace kolva::asr
