/*
 * Times the segmentation of fixed inputs with the full pinyin spellings, with fuzzy spellings off
 * and on.
 */
#include "engine/spelling/syllabifier.h"

#include <benchmark/benchmark.h>

#include "engine/spelling/fuzzy_groups.h"
#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {
namespace {

// Everyday sentences of 24 letters; a long run of initials is the hard case.
constexpr const char* kInputs[] = {
    "womenjintianquchihuoguob", "zhegewentiyijingjiejuele", "zhongguorenminyinhangzon",
    "xianzaishijianshiduoshao", "wmjtqchgbzdnxhbxhzgrdsjs",
};

void segment(benchmark::State& state) {
  // Loaded before the timed loop, so that only segment() is measured.
  const auto set = PinyinResourceSet::create("full_pinyin", PinyinSchemeKind::full_pinyin,
                                             KOLVA_TEST_DATA "/pinyin.spellings.bin",
                                             PinyinSpellingRequirement::required);
  if (!set) return state.SkipWithError("no spellings");
  const char* input = kInputs[state.range(0)];
  const bool fuzzy = state.range(1) != 0;
  // Set by position: the last two switch on complete_tail and with_details, so reordering the
  // struct's fields would change what is timed.
  const SyllabifierOptions options{fuzzy, fuzzy ? kAllFuzzyGroups : uint16_t{0}, true, true};
  for (auto _ : state) benchmark::DoNotOptimize(set->segment(input, nullptr, options));
  state.SetLabel(input);
}
// Ten runs, five inputs by two fuzzy settings; the 4 is the last index of kInputs and has to move
// with it.
BENCHMARK(segment)
    ->ArgNames({"input", "fuzzy"})
    ->ArgsProduct({benchmark::CreateDenseRange(0, 4, 1), {0, 1}})
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace mivora
