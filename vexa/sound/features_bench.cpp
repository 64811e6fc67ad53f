#include <benchmark/benchmark.h>

#include "vexa/sound/features.h"
#include "vexa/sound/log_mel.h"

namespace mivora::voice {
namespace {

const std::vector<float> kMinute(size_t{60} * 16'000, 0.1f);

void Fbank(benchmark::State& state) {
  for (auto _ : state) {
    size_t frames = 0;
    benchmark::DoNotOptimize(fbank(kMinute, &frames));
  }
}
BENCHMARK(Fbank)->Unit(benchmark::kMillisecond);

void LogMelOfAMinute(benchmark::State& state) {
  // Each band hears three frequencies, as in a real model.
  std::vector<float> filters(kLogMelBins * kLogMelWeights);
  for (size_t band = 0; band < kLogMelBins; ++band) {
    for (size_t bin = band; bin < band + 3; ++bin) filters[band * kLogMelWeights + bin] = 0.3f;
  }
  for (auto _ : state) benchmark::DoNotOptimize(log_mel(kMinute, filters));
}
BENCHMARK(LogMelOfAMinute)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace mivora::voice
