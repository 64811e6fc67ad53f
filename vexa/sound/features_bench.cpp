#include <benchmark/benchmark.h>
#include <malloc.h>

#include <fstream>

#include "vexa/sound/features.h"
#include "vexa/sound/log_mel.h"

namespace mivora::voice {
namespace {

const std::vector<float> kMinute(size_t{60} * 16'000, 0.1f);

double megabytes(const char* field) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with(field)) return std::stod(line.substr(line.find(':') + 1)) / 1024;
  }
  return 0;
}

// What a piece of work adds to the memory of this program at its height.
template <class Work>
double megabytes_of(Work work) {
  ::malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << 5;  // forgets the height so far
  const double before = megabytes("VmRSS");
  benchmark::DoNotOptimize(work());
  return megabytes("VmHWM") - before;
}

std::vector<float> stacked_fbank() {
  size_t frames = 0;
  const std::vector<float> features = fbank(kMinute, &frames);
  size_t rows = 0;
  return stack_frames(features, frames, &rows);
}

void Fbank(benchmark::State& state) {
  state.counters["MB"] = megabytes_of(stacked_fbank);
  for (auto _ : state) benchmark::DoNotOptimize(stacked_fbank());
}
BENCHMARK(Fbank)->Unit(benchmark::kMillisecond);

void LogMelOfAMinute(benchmark::State& state) {
  // Each band hears three frequencies, as in a real model.
  std::vector<float> filters(kLogMelBins * kLogMelWeights);
  for (size_t band = 0; band < kLogMelBins; ++band) {
    for (size_t bin = band; bin < band + 3; ++bin) filters[band * kLogMelWeights + bin] = 0.3f;
  }
  const auto measure = [&] { return log_mel(kMinute, filters); };
  state.counters["MB"] = megabytes_of(measure);
  for (auto _ : state) benchmark::DoNotOptimize(measure());
}
BENCHMARK(LogMelOfAMinute)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace mivora::voice
