// The system dictionaries as they are shipped: opening them with every file
// checked, and looking words up.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <string>

#include "engine/dict/dict.h"
#include "engine/dict/dictionary_manifest.h"

namespace mivora {
namespace {

// The path is put together when the program starts, from a macro that has to be a string literal,
// since it is joined to "/" by the compiler.
const std::string kData = KOLVA_TEST_DATA "/";

void open_pinyin(Dict* dict) {
  // Aborts, so that no timing below can come from a dictionary that did not open.
  if (!dict->open_dict(kData + "pinyin.dict.bin")) std::abort();
}

void OpenVerified(benchmark::State& state) {
  // Nothing is kept between rounds: the manifest is parsed, the files are hashed, and both
  // dictionaries are built and destroyed inside the timed loop.
  for (auto _ : state) {
    DictionaryManifest manifest;
    std::string error;
    if (!load_dictionary_manifest(kData + "dictionary_manifest.json", &manifest, &error) ||
        !validate_dictionary_manifest_files(
            manifest,
            {"pinyin_dict", "pinyin_idx", "pinyin_topn", "wubi_dict", "wubi_prefix_index"},
            &error)) {
      // SkipWithError only marks the run as failed; the loop has to be left by hand, hence the
      // return.
      state.SkipWithError(error.c_str());
      return;
    }
    Dict pinyin(UserDictKind::pinyin);
    open_pinyin(&pinyin);
    Dict wubi(UserDictKind::wubi);
    if (!wubi.open_wubi_dict(kData + "wubi86.dict.bin", kData + "wubi86.prefix.bin")) std::abort();
  }
}
BENCHMARK(OpenVerified)->Unit(benchmark::kMillisecond);

void LookUpPath(benchmark::State& state, const std::vector<std::string>& syllables) {
  Dict dict(UserDictKind::pinyin);
  open_pinyin(&dict);
  std::vector<uint32_t> ids;
  // The ids are found before the loop, so that only the lookup itself is timed.
  for (const std::string& syllable : syllables) ids.push_back(dict.syllable_to_id(syllable));
  const QueryBudget budget;
  // DoNotOptimize keeps the compiler from dropping a lookup whose result is not used.
  for (auto _ : state) benchmark::DoNotOptimize(dict.lookup_by_ids(ids, 64, nullptr, &budget));
}
BENCHMARK_CAPTURE(LookUpPath, six, {"zhong", "hua", "ren", "min", "gong", "he"});
BENCHMARK_CAPTURE(LookUpPath, one, {"shi"});

void LookUpShortCode(benchmark::State& state) {
  Dict dict(UserDictKind::pinyin);
  open_pinyin(&dict);
  for (auto _ : state) benchmark::DoNotOptimize(dict.short_codes().lookup("zg", 10));
}
BENCHMARK(LookUpShortCode);

}  // namespace
}  // namespace mivora
