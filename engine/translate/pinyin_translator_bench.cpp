// Typing sentences key by key on the shipped dictionary, with nothing remembered at
// the first key. `median_us` and `p99_us` are times of one key.

#include <benchmark/benchmark.h>
#include <time.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <string>
#include <vector>

#include "engine/dict/dict.h"
#include "engine/translate/everyday_sentences.h"
#include "engine/translate/pinyin_translator.h"
#include "platform/query_trace.h"

namespace mivora {
namespace {

// Of this thread's own work, whatever else the machine does.
double cpu_microseconds() {
  // Seconds and nanoseconds join into one number: 2 s and 500,000 ns give 2,000,500. Callers
  // subtract two readings taken on the same thread.
  timespec now{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) * 1e6 + static_cast<double>(now.tv_nsec) / 1e3;
}

std::shared_ptr<const PinyinResourceSet> spellings(const char* id, PinyinSchemeKind kind,
                                                   const char* path) {
  return PinyinResourceSet::create(id, kind, path, PinyinSpellingRequirement::required);
}

// The keys of each syllable in a shuangpin layout.
std::map<std::string, std::string> keys_of(const PinyinResourceSet& layout) {
  std::map<std::string, std::string> keys;
  // Tries the 676 pairs from "aa" to "zz", so a syllable that needs any other key gets no entry.
  for (char first = 'a'; first <= 'z'; ++first) {
    for (char second = 'a'; second <= 'z'; ++second) {
      const std::string pair{first, second};
      layout.index().visit_prefixes(pair, false, 0, [&](const SpellingsIndex::View& match) {
        // Matches that do not cover both keys are passed over. `emplace` keeps the pair that came
        // first, so a syllable with two spellings gets the alphabetically earlier one.
        if (match.end == 2) keys.emplace(match.syllable, pair);
      });
    }
  }
  return keys;
}

// Sentence after sentence until the input has so many keys.
std::vector<std::string> inputs_of(size_t size, const PinyinResourceSet* layout) {
  std::vector<std::string> sentences;
  std::map<std::string, std::string> keys;
  if (layout != nullptr) keys = keys_of(*layout);
  for (const EverydaySentence& sentence : kEverydaySentences) {
    std::string& typed = sentences.emplace_back();
    if (layout == nullptr) typed = sentence.typed;
    for (const std::string& syllable : PinyinSegmentor().segment_best(sentence.typed)) {
      // A syllable without a pair in the layout adds an empty string here, so it contributes no
      // keys.
      if (layout != nullptr) typed += keys[syllable];
    }
  }
  std::vector<std::string> inputs;
  for (size_t first = 0; first < sentences.size(); ++first) {
    std::string input;
    // Each sentence starts one input, and the index wraps round behind the last one. With 3
    // sentences, the input that starts at index 2 goes on with 0 and 1. The loop ends only if some
    // sentence has keys.
    for (size_t i = first; input.size() < size; ++i) input += sentences[i % sentences.size()];
    inputs.push_back(input.substr(0, size));
  }
  return inputs;
}

// Both layouts are loaded in either mode: the full pinyin set also serves as the bridge for
// shuangpin input.
void type_keys(benchmark::State& state, bool shuangpin) {
  const auto size = static_cast<size_t>(state.range(0));
  const bool fuzzy = state.range(1) != 0;
  const PinyinQueryPolicy policy{fuzzy, fuzzy ? kAllFuzzyGroups : uint16_t{0}};
  Dict dict(UserDictKind::pinyin);
  const auto pinyin = spellings("full_pinyin", PinyinSchemeKind::full_pinyin,
                                KOLVA_TEST_DATA "/pinyin.spellings.bin");
  const auto xiaohe = spellings("xiaohe", PinyinSchemeKind::shuangpin,
                                KOLVA_TEST_DATA "/pinyin.xiaohe-shuangpin.spellings.bin");
  if (!dict.open_dict(KOLVA_TEST_DATA "/pinyin.dict.bin") || !pinyin || !xiaohe) {
    state.SkipWithError("no dictionary");
    return;
  }
  PinyinTranslator translator;
  translator.set_dict(&dict);
  translator.bind_pinyin(shuangpin ? xiaohe : pinyin, policy);
  translator.set_shuangpin_bridge(pinyin, policy);

  QueryScratch scratch;
  std::vector<double> times;
  size_t cut_short = 0;
  for (auto _ : state) {
    for (const std::string& input : inputs_of(size, shuangpin ? xiaohe.get() : nullptr)) {
      // Once per input, not per key: later keys may profit from what earlier keys of the same
      // input left behind, as in real typing.
      translator.clear_query_cache();
      for (size_t length = 1; length <= size; ++length) {
        QueryTrace trace;
        QueryBudget budget;
        // The deadline runs from here, so every key gets a fresh 500 ms. Trace and budget are new
        // for each key too, while the scratch lists live on.
        budget.deadline = QueryDeadline::after(std::chrono::milliseconds(500));
        TranslationRequest request;
        request.input = input.substr(0, length);
        request.page_size = 5;
        request.partial = state.range(2) != 0;
        request.trace = &trace;
        request.budget = &budget;
        request.scratch = &scratch;
        // The clock is read right around the call, so building the request stays out of the
        // counters. The benchmark's own time includes it.
        const double before = cpu_microseconds();
        benchmark::DoNotOptimize(translator.translate(request));
        times.push_back(cpu_microseconds() - before);
        cut_short += trace.deadline ? 1 : 0;
      }
    }
  }
  std::sort(times.begin(), times.end());
  // The division rounds down, so both indexes stay inside a list that is not empty. Of 200 times,
  // the median is at index 100 and p99 at index 198, the second slowest.
  state.counters["median_us"] = times[times.size() / 2];
  state.counters["p99_us"] = times[times.size() * 99 / 100];
  state.counters["max_us"] = times.back();
  state.counters["deadlines"] = static_cast<double>(cut_short);
}

void type_pinyin(benchmark::State& state) { type_keys(state, false); }
// The three arguments reach `type_keys` as ranges 0, 1 and 2, and their product gives 4 * 2 * 2 =
// 16 runs. One iteration suffices for the counters, since it already types an input from every
// sentence.
BENCHMARK(type_pinyin)
    ->ArgNames({"letters", "fuzzy", "mixed"})
    ->ArgsProduct({{8, 24, 32, 64}, {0, 1}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1);

void type_shuangpin(benchmark::State& state) { type_keys(state, true); }
// Six runs, with `partial` on in all of them.
BENCHMARK(type_shuangpin)
    ->ArgNames({"keys", "fuzzy", "mixed"})
    ->ArgsProduct({{8, 16, 32}, {0, 1}, {1}})
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1);

}  // namespace
}  // namespace mivora
