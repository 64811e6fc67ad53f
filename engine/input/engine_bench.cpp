// Typing sentences key by key into a session over the shipped dictionary, with
// everything that a first page offers. `median_us` and `p99_us` are times of one
// letter; `letters` limits the length of the input.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "engine/input/shipped_engine.h"
#include "engine/translate/everyday_sentences.h"

namespace mivora {
namespace {

void type(benchmark::State& state) {
  const auto letters = static_cast<size_t>(state.range(0));
  Engine engine;
  if (!start_shipped_engine(engine)) {
    state.SkipWithError("no dictionary");
    return;
  }
  std::vector<double> times;
  for (auto _ : state) {
    for (const auto& sentence : kEverydaySentences) {
      engine.clear();
      engine.clear_query_cache();
      for (const char c : std::string_view(sentence.typed).substr(0, letters)) {
        times.push_back(press_timed(engine, static_cast<uint32_t>(c - 'a' + 'A')));
      }
    }
  }
  std::sort(times.begin(), times.end());
  state.counters["median_us"] = times[times.size() / 2];
  state.counters["p99_us"] = times[times.size() * 99 / 100];
  state.counters["max_us"] = times.back();
}
BENCHMARK(type)->ArgName("letters")->Arg(8)->Arg(24)->Arg(64)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace mivora
