/*
 * Ranks a small page of words through the shared instance, with a model folder on disk. The tests
 * poll, because the model loads in the background and a ranking answers false until it is there.
 * Settings belong to the whole process, so each test turns the model off when it ends, and the
 * suite waits for loads still under way.
 */
#include "vexa/front/vexa_rerank.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>

#include "platform/directories.h"
#include "platform/test_folder.h"
#include "vexa/front/test_page.h"
#include "vexa/onnx_runtime.h"

namespace mivora {
namespace {

// Bounds each wait, so a model that never comes cannot hang a test.
constexpr auto kLimit = std::chrono::seconds(60);

bool rank(const Config& config, TranslationResult* page) {
  return VexaRerank::instance().apply(config, "我喝", "shui", *page, "shui",
                                      {.pinyin = true, .rank = true});
}

class VexaRerankThreads : public testing::Test {
 protected:
  void SetUp() override {
    using kolva::platform::Directory;
    kolva::platform::set_directory_override(Directory::Resource, KOLVA_TEST_DATA "/..");
    if (!vexa::load_onnx_runtime()) GTEST_SKIP() << "no library for neural models on this machine";
  }
  // As at the end of the program, which waits for models that still load.
  static void TearDownTestSuite() { EXPECT_TRUE(finish_model_loads_for_exit(60'000)); }
  void TearDown() override { VexaRerank::instance().configure(Config{.vexa = {.enable = false}}); }
};

TEST_F(VexaRerankThreads, PutsTheWordThatFitsFirst) {
  const Config config = model_config("text_stand_in");
  VexaRerank::instance().configure(config);
  TranslationResult page = word_page("shui", {"谁", "水", "睡"});
  const auto end = std::chrono::steady_clock::now() + kLimit;
  while (!rank(config, &page) && std::chrono::steady_clock::now() < end) std::this_thread::yield();
  EXPECT_EQ(page.entries[0].candidate.text, "水");
  EXPECT_TRUE(page.entries[0].candidate.recommended);
  EXPECT_EQ(page.entries[1].candidate.text, "谁");
}

// The folder of the model changes again and again while eight people type.
TEST_F(VexaRerankThreads, ModelsComeAndGoWhileSessionsType) {
  const kolva::platform::TestFolder copy;
  for (const char* file : {"tokenizer.json", "vexa.int8g.onnx"}) {
    std::filesystem::copy_file(std::string("text_stand_in/") + file, copy / file);
  }
  const Config configs[] = {model_config("text_stand_in"), model_config(copy.path())};
  std::atomic<bool> over = false;
  std::vector<std::thread> sessions;
  for (int i = 0; i < 8; ++i) {
    sessions.emplace_back([&, i] {
      while (!over) {
        TranslationResult page = word_page("shui", {"谁", "水", "睡"});
        const bool moved = rank(configs[i % 2], &page);
        // Both answers are right, since the model may be gone at this moment, but the order must
        // agree with the answer: a refused page keeps "谁" in front.
        EXPECT_EQ(page.entries[0].candidate.text, moved ? "水" : "谁");
        std::this_thread::yield();
      }
    });
  }
  for (int round = 0; round < 100; ++round) {
    // Of four rounds the first waits for its model, which is configs[0]; the other three are
    // replaced at once.
    VexaRerank::instance().configure(configs[round % 2]);
    const auto end = std::chrono::steady_clock::now() + kLimit;
    // Some models are used, others go while they load.
    while (round % 4 == 0 && !VexaRerank::instance().stats().loaded &&
           std::chrono::steady_clock::now() < end) {
      std::this_thread::yield();
    }
  }
  // Must come before the joins, as the sessions type until they see it.
  over = true;
  for (std::thread& session : sessions) session.join();
}

}  // namespace
}  // namespace mivora
