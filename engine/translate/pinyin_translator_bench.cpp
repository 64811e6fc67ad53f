// Typing sentences letter by letter on the shipped dictionary, with nothing
// remembered at the first letter. `median_us` and `p99_us` are times of one letter.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <vector>

#include "engine/dict/dict.h"
#include "engine/translate/everyday_sentences.h"
#include "engine/translate/pinyin_translator.h"
#include "platform/query_trace.h"

namespace mivora {
namespace {

using Clock = std::chrono::steady_clock;

// Sentence after sentence until the input has `letters`.
std::vector<std::string> inputs_of(size_t letters) {
  std::vector<std::string> inputs;
  constexpr size_t kCount = std::size(kEverydaySentences);
  for (size_t first = 0; first < kCount; ++first) {
    std::string input;
    for (size_t i = first; input.size() < letters; ++i)
      input += kEverydaySentences[i % kCount].typed;
    inputs.push_back(input.substr(0, letters));
  }
  return inputs;
}

void type(benchmark::State& state) {
  const auto letters = static_cast<size_t>(state.range(0));
  const bool fuzzy = state.range(1) != 0;
  Dict dict(UserDictKind::pinyin);
  const auto pinyin = PinyinResourceSet::create("full_pinyin", PinyinSchemeKind::full_pinyin,
                                                KOLVA_TEST_DATA "/pinyin.spellings.bin",
                                                PinyinSpellingRequirement::required);
  if (!dict.open_dict(KOLVA_TEST_DATA "/pinyin.dict.bin") || !pinyin) {
    state.SkipWithError("no dictionary");
    return;
  }
  PinyinTranslator translator;
  translator.set_dict(&dict);
  translator.bind_pinyin(pinyin, {fuzzy, fuzzy ? kAllFuzzyGroups : uint16_t{0}});
  const std::vector<std::string> inputs = inputs_of(letters);

  QueryScratch scratch;
  std::vector<double> times;
  size_t cut_short = 0;
  for (auto _ : state) {
    for (const std::string& input : inputs) {
      translator.clear_query_cache();
      for (size_t length = 1; length <= letters; ++length) {
        QueryTrace trace;
        QueryBudget budget;
        budget.deadline = QueryDeadline::after(std::chrono::milliseconds(500));
        TranslationRequest request;
        request.input = input.substr(0, length);
        request.page_size = 5;
        request.partial = state.range(2) != 0;
        request.trace = &trace;
        request.budget = &budget;
        request.scratch = &scratch;
        const auto before = Clock::now();
        benchmark::DoNotOptimize(translator.translate(request));
        times.push_back(std::chrono::duration<double, std::micro>(Clock::now() - before).count());
        cut_short += trace.deadline ? 1 : 0;
      }
    }
  }
  std::sort(times.begin(), times.end());
  state.counters["median_us"] = times[times.size() / 2];
  state.counters["p99_us"] = times[times.size() * 99 / 100];
  state.counters["max_us"] = times.back();
  state.counters["deadlines"] = static_cast<double>(cut_short);
}
BENCHMARK(type)
    ->ArgNames({"letters", "fuzzy", "mixed"})
    ->ArgsProduct({{8, 24, 32, 64}, {0, 1}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1);

}  // namespace
}  // namespace mivora
