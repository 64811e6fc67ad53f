// Turning pages on the shipped dictionaries: the first turn builds the pool for all
// later pages, the others cut it.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "engine/input/shipped_engine.h"
#include "engine/translate/everyday_sentences.h"

namespace mivora {
namespace {

void report(benchmark::State& state, const char* name, std::vector<double> times) {
  std::sort(times.begin(), times.end());
  state.counters[std::string(name) + "_us"] = times[times.size() / 2];
  state.counters[std::string(name) + "_max_us"] = times.back();
}

void turn_pages(benchmark::State& state, InputMode mode,
                const std::vector<std::string_view>& inputs) {
  Engine engine;
  if (!start_shipped_engine(engine)) {
    state.SkipWithError("no dictionary");
    return;
  }
  engine.switch_mode(mode);
  std::vector<double> first, next;
  int32_t entries = 0;
  for (auto _ : state) {
    for (const std::string_view input : inputs) {
      engine.clear();
      engine.clear_query_cache();
      for (const char c : input) press_timed(engine, static_cast<uint32_t>(c - 'a' + 'A'));
      first.push_back(press_timed(engine, kVkPageDown));
      entries = std::max(entries, static_cast<int>(engine.trace.continuation_effort));
      for (int page = 0; page < 8; ++page) next.push_back(press_timed(engine, kVkPageDown));
    }
  }
  report(state, "first", std::move(first));
  report(state, "next", std::move(next));
  state.counters["largest_pool"] = static_cast<double>(entries);
}

std::vector<std::string_view> sentences() {
  std::vector<std::string_view> typed;
  for (const EverydaySentence& sentence : kEverydaySentences) typed.emplace_back(sentence.typed);
  return typed;
}

BENCHMARK_CAPTURE(turn_pages, letter, InputMode::pinyin, {"y", "s", "z"});
BENCHMARK_CAPTURE(turn_pages, syllable, InputMode::pinyin, {"yi", "shi", "ji", "zhi"});
BENCHMARK_CAPTURE(turn_pages, word, InputMode::pinyin, {"shijian", "nihao", "zhongguo", "yiyi"});
BENCHMARK_CAPTURE(turn_pages, sentence, InputMode::pinyin, sentences());
BENCHMARK_CAPTURE(turn_pages, wubi, InputMode::wubi, {"g", "y", "wq", "tt"});

}  // namespace
}  // namespace mivora
