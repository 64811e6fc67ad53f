// What a person who looks for a setting waits for.

#include <benchmark/benchmark.h>

#include "KolvaSettings/logic/search/search_controller.h"

namespace kolva::settings {
namespace {

constexpr const char* kReadings = KOLVA_TEST_DATA "/uv_chars.tsv";
constexpr const char* kTyped[] = {"s", "sr", "srf", "srfs", "shu ru", "输入"};

// One key in the search field, with all pages. Below 8 ms.
void searchKey(benchmark::State& state) {
  PageRegistry::showAllForTest(true);
  SearchController search(kReadings);
  search.follow(UIStrings::load("zh-CN", KOLVA_TEST_DATA), KOLVA_TEST_DATA);
  search.setQuery("x");
  size_t i = 0;
  for (auto _ : state) search.setQuery(kTyped[i++ % std::size(kTyped)]);
  if (search.results().empty()) state.SkipWithError("nothing found");
}
BENCHMARK(searchKey)->Unit(benchmark::kMillisecond);

// The first key, which also reads how the titles are pronounced. Below 8 ms, too.
void firstSearchKey(benchmark::State& state) {
  PageRegistry::showAllForTest(true);
  const UIStrings shown = UIStrings::load("zh-CN", KOLVA_TEST_DATA);
  for (auto _ : state) {
    state.PauseTiming();
    SearchController search(kReadings);
    search.follow(shown, KOLVA_TEST_DATA);
    state.ResumeTiming();
    search.setQuery("s");
  }
}
BENCHMARK(firstSearchKey)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kolva::settings
