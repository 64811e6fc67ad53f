// Turning pages on the shipped dictionaries: the first turn builds the pool for all
// later pages, the others cut it.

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
  auto pinyin = std::make_shared<Dict>(UserDictKind::pinyin);
  auto wubi = std::make_shared<Dict>(UserDictKind::wubi);
  auto symbols = std::make_shared<SymbolTable>();
  if (!pinyin->open_dict(KOLVA_TEST_DATA "/pinyin.dict.bin") ||
      !wubi->open_wubi_dict(KOLVA_TEST_DATA "/wubi86.dict.bin",
                            KOLVA_TEST_DATA "/wubi86.prefix.bin") ||
      !symbols->load(KOLVA_TEST_DATA "/symbols.json")) {
    return nullptr;
  }
  return EngineRuntimeState::create(
      {}, pinyin, wubi,
      PinyinResourceSet::create("full_pinyin", PinyinSchemeKind::full_pinyin,
                                KOLVA_TEST_DATA "/pinyin.spellings.bin",
                                PinyinSpellingRequirement::required),
      symbols, nullptr);
}

void report(benchmark::State& state, const char* name, std::vector<double> times) {
  std::sort(times.begin(), times.end());
  state.counters[std::string(name) + "_us"] = times[times.size() / 2];
  state.counters[std::string(name) + "_max_us"] = times.back();
}

void turn_pages(benchmark::State& state, InputMode mode,
                const std::vector<std::string_view>& inputs) {
  Engine engine;
  if (!engine.initialize(shipped_state())) {
    state.SkipWithError("no dictionary");
    return;
  }
  engine.switch_mode(mode);
  engine.partial_capability = true;
  engine.set_private_input(true);  // learn nothing, so that every run is the same
  const auto press = [&](uint32_t vk) {
    engine.process_key({vk, 0, true});
    const auto before = Clock::now();
    engine.process_key({vk, 0, false});
    return std::chrono::duration<double, std::micro>(Clock::now() - before).count();
  };
  std::vector<double> first, next;
  size_t entries = 0;
  for (auto _ : state) {
    for (const std::string_view input : inputs) {
      engine.clear();
      engine.clear_query_cache();
      for (const char c : input) press(static_cast<uint32_t>(c - 'a' + 'A'));
      first.push_back(press(kVkPageDown));
      for (int page = 0; page < 8; ++page) next.push_back(press(kVkPageDown));
      entries = std::max(entries, engine.context().paging.pool.size());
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
