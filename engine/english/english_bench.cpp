// What English words cost at a key press, on the shipped words.

#include <benchmark/benchmark.h>

#include <string>

#include "engine/config/config.h"
#include "engine/dict/dict.h"
#include "engine/english/english_lane.h"
#include "engine/english/english_lexicon.h"
#include "engine/english/english_pool.h"
#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {
namespace {

// Loaded on the first call and then shared by the benchmarks that need a filled lexicon.
const EnglishLexicon& lexicon() {
  static const EnglishLexicon loaded = [] {
    EnglishLexicon lexicon;
    lexicon.load(KOLVA_TEST_DATA "/english.words.tsv");
    return lexicon;
  }();
  return loaded;
}

void load_words(benchmark::State& state) {
  // A fresh lexicon each time, so building and destroying it count in the measured time along with
  // loading.
  for (auto _ : state) {
    EnglishLexicon lexicon;
    benchmark::DoNotOptimize(lexicon.load(KOLVA_TEST_DATA "/english.words.tsv"));
  }
}
BENCHMARK(load_words)->Unit(benchmark::kMillisecond);

void offer_words(benchmark::State& state, const std::string& typed) {
  // Loads the words before the timed loop starts, so that the first iteration does not pay for it.
  lexicon();
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        build_english_pool(lexicon(), nullptr, typed, Config::EnglishConfig(), 32));
  }
}
BENCHMARK_CAPTURE(offer_words, one_letter, "s")->Unit(benchmark::kMicrosecond);
// The typed letters swap o and r of world, which english_typing_cost rates at 0.75, within the
// limit of 1.5 for five letters.
BENCHMARK_CAPTURE(offer_words, slip, "wrold")->Unit(benchmark::kMicrosecond);
// A swap and a missing a in international cost 0.75 + 1 = 1.75, under the limit of 2 for this
// length.
BENCHMARK_CAPTURE(offer_words, long_slip, "interantionl")->Unit(benchmark::kMicrosecond);

void read_mixed(benchmark::State& state, const std::string& typed) {
  // Dictionary and spellings are opened ahead of the loop and stay out of the timing.
  Dict dict(UserDictKind::pinyin);
  const auto pinyin = PinyinResourceSet::create("full_pinyin", PinyinSchemeKind::full_pinyin,
                                                KOLVA_TEST_DATA "/pinyin.spellings.bin",
                                                PinyinSpellingRequirement::required);
  if (!dict.open_dict(KOLVA_TEST_DATA "/pinyin.dict.bin") || !pinyin) {
    state.SkipWithError("no dictionary");
    return;
  }
  EnglishLaneOptions options;
  options.deadline_ms = 0;
  std::string best;
  for (auto _ : state) {
    const EnglishLaneResult result = run_english_lane(typed, *pinyin, dict, lexicon(), options);
    best = result.sentences.empty() ? "" : result.sentences[0].text;
  }
  // Shows the first sentence of the last iteration beside the time, so a changed result is noticed
  // too; it is empty when there was none.
  state.SetLabel(best);
}
BENCHMARK_CAPTURE(read_mixed, apple, "woxihuanapple")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(read_mixed, long, "womenmingtianqubeijingkaihuiranhoudownloadzhegefile")
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace mivora
