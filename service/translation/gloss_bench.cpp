// What the meanings beside the candidates cost a key press.

#include <benchmark/benchmark.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <string>
#include <utility>
#include <vector>

#include "formats/glossary_writer.h"
#include "platform/data_folders.h"
#include "platform/test_folder.h"
#include "protocols/test_llama_server.h"
#include "service/translation/glossary_store.h"
#include "service/translation/machine_translator.h"

namespace mivora {
namespace {

const std::string kPack = KOLVA_TEST_DATA "/glossary/zh-en.gloss";
// Several words share a reading, `shi:jian` for three of them, so a look-up needs both text and
// reading. A colon parts the syllables.
const std::pair<const char*, const char*> kPage[] = {
    {"是", "shi"},        {"事", "shi"},        {"时间", "shi:jian"},
    {"事件", "shi:jian"}, {"实践", "shi:jian"}, {"世界", "shi:jie"},
    {"使用", "shi:yong"}, {"试试", "shi:shi"},  {"诗诗诗", "shi:shi:shi"},
};

// More than the shipped packs hold.
void OpenPack(benchmark::State& state) {
  constexpr int kWords = 125'000;
  std::vector<GlossaryEntry> entries;
  for (int i = 0; i < kWords; ++i) {
    const std::string number = std::to_string(i);
    entries.push_back({"词" + number, "ci:" + number, {{GlossPos::noun, "word " + number}}});
  }
  const kolva::platform::TestFolder folder;
  // The temporary stream closes at the end of this statement, so the whole pack is on disk before
  // the timed loop opens it.
  std::ofstream(folder / "zh-en.gloss") << glossary_pack("zh", "en", 1, entries);
  for (auto unused : state) {
    Glossary glossary;
    if (!glossary.open(folder / "zh-en.gloss")) state.SkipWithError("no pack");
    benchmark::DoNotOptimize(glossary.lookup("词777", "ci:777"));
  }
}
BENCHMARK(OpenPack)->Unit(benchmark::kMicrosecond);

// Sends the page through the store of the process, whose first look-up for a language pair waits
// for the opening. Later rounds pay for the search, and for a look at the file at most once in two
// seconds.
void PageFromPack(benchmark::State& state) {
  const kolva::platform::TestFolder user;
  std::filesystem::create_directories(user / "glossary");
  std::filesystem::copy_file(kPack, user / "glossary/zh-en.gloss");
  set_user_data_dir(user.path());
  for (auto unused : state) {
    for (const auto& [text, reading] : kPage) {
      benchmark::DoNotOptimize(candidate_gloss("en", "", text, reading, false));
    }
  }
  set_user_data_dir("");
}
BENCHMARK(PageFromPack)->Unit(benchmark::kMicrosecond);

// A model whose server never answers.
struct SilentModel {
  SilentModel() {
    program.behave("deaf");
    std::filesystem::create_directories(program.folder() + "v1");
    std::filesystem::create_symlink(program.model(), program.folder() + "v1/model.gguf");
    std::ofstream(program.folder() + "translator.json")
        << R"({"dir":"v1","model":"model.gguf","prompt":"kolva-mt-1"})";
    runtime.server_program = program.program();
    runtime.translator_dir = program.folder();
  }

  mt::TestLlamaServer program;
  mt::Runtime runtime;
};

void PageWithSilentServer(benchmark::State& state) {
  const SilentModel model;
  // Declared after `model`, so it is destroyed first: its thread has ended before the members of
  // `model` go.
  MachineTranslator translator(model.runtime);
  for (auto unused : state) {
    // No answer reaches the cache, so all nine candidates are misses in each round and are asked
    // for again.
    std::vector<mt::Item> unknown;
    for (const auto& [text, reading] : kPage) {
      std::string gloss;
      if (!translator.cached("en", "今天", text, {}, "", &gloss)) {
        unknown.push_back({"en", text, "zh"});
      }
    }
    // Replaces the page that still waits, so the rounds do not pile up work behind the silent
    // server.
    translator.request(std::move(unknown), "今天", {"cpu", 60, ""}, {});
  }
}
BENCHMARK(PageWithSilentServer)->Unit(benchmark::kMicrosecond);

// In the middle of a translation, as at the end of the program.
void Unload(benchmark::State& state) {
  const SilentModel model;
  const std::string asked = model.program.folder() + "v1/model.gguf.log";
  for (auto unused : state) {
    // The log of the last round must go, or the wait below would end before this round's request
    // has reached the server.
    std::filesystem::remove(asked);
    MachineTranslator translator(model.runtime);
    translator.request({{"en", "是", "zh"}}, "", {"cpu", 60, ""}, {});
    while (!std::filesystem::exists(asked)) ::usleep(1000);
    // The clock starts once the server has the request, which leaves its start out of the measured
    // time.
    const auto begin = std::chrono::steady_clock::now();
    translator.unload();
    state.SetIterationTime(
        std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
  }
}
// A fixed count, because the reported time leaves out the start of a server that each round also
// needs.
BENCHMARK(Unload)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(10);

}  // namespace
}  // namespace mivora
