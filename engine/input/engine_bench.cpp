// Typing sentences key by key into a session over the shipped dictionary, with
// everything that a first page offers. `median_us` and `p99_us` are times of one
// letter; `letters` limits the length of the input.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <string_view>
#include <vector>

#include "engine/dict/dict.h"
#include "engine/input/engine.h"
#include "engine/input/symbol_table.h"
#include "engine/translate/everyday_sentences.h"
#include "platform/data_folders.h"

namespace mivora {
namespace {

using Clock = std::chrono::steady_clock;

std::shared_ptr<const EngineRuntimeState> shipped_state() {
  set_data_dir(KOLVA_TEST_DATA);
  auto dict = std::make_shared<Dict>(UserDictKind::pinyin);
  auto symbols = std::make_shared<SymbolTable>();
  if (!dict->open_dict(KOLVA_TEST_DATA "/pinyin.dict.bin") ||
      !symbols->load(KOLVA_TEST_DATA "/symbols.json")) {
    return nullptr;
  }
  return EngineRuntimeState::create(
      {}, dict, nullptr,
      PinyinResourceSet::create("full_pinyin", PinyinSchemeKind::full_pinyin,
                                KOLVA_TEST_DATA "/pinyin.spellings.bin",
                                PinyinSpellingRequirement::required),
      symbols, nullptr);
}

void type(benchmark::State& state) {
  const auto letters = static_cast<size_t>(state.range(0));
  Engine engine;
  if (!engine.initialize(shipped_state())) {
    state.SkipWithError("no dictionary");
    return;
  }
  engine.partial_capability = true;
  engine.set_private_input(true);  // learn nothing, so that every run is the same
  std::vector<double> times;
  for (auto _ : state) {
    for (const auto& sentence : kEverydaySentences) {
      engine.clear();
      engine.clear_query_cache();
      for (const char c : std::string_view(sentence.typed).substr(0, letters)) {
        const auto vk = static_cast<uint32_t>(c - 'a' + 'A');
        engine.process_key({vk, 0, true});
        const auto before = Clock::now();
        engine.process_key({vk, 0, false});
        times.push_back(std::chrono::duration<double, std::micro>(Clock::now() - before).count());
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
