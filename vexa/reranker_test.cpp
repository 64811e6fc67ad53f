/*
 * Checks Reranker on two model folders: exact probabilities with the first, and with the second
 * how context and typed slot decide between choices. The second test then hands the same model to
 * DecoderComposer and NextWords and looks for 水 in what they return. Both tests set the resource
 * directory before load_onnx_runtime and skip themselves when no library loads.
 */
#include "vexa/reranker.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "platform/directories.h"
#include "vexa/decoder_composer.h"
#include "vexa/next_words.h"
#include "vexa/onnx_runtime.h"

namespace vexa {
namespace {

TEST(Reranker, TellsHowLikelyEachChoiceIs) {
  using kolva::platform::Directory;
  kolva::platform::set_directory_override(Directory::Resource, KOLVA_TEST_DATA "/..");
  if (!load_onnx_runtime()) GTEST_SKIP() << "no library for neural models on this machine";
  const Reranker model(RerankerOptions{.model_dir = "text_stand_in"});
  // No units are given, so context and choices alone decide. The three values add up to 1.
  const std::vector<float> likely = model.score("我喝", {"水", "谁", "睡"}, {});
  ASSERT_EQ(likely.size(), 3);
  EXPECT_NEAR(likely[0], 0.9603, 1e-4);
  EXPECT_NEAR(likely[1], 0.0290, 1e-4);
  EXPECT_NEAR(likely[2], 0.0107, 1e-4);
}

TEST(Reranker, TheShippedModelReadsTheClauseBeforeTheCaret) {
  using kolva::platform::Directory;
  kolva::platform::set_directory_override(Directory::Resource, KOLVA_TEST_DATA "/..");
  if (!load_onnx_runtime()) GTEST_SKIP() << "no library for neural models on this machine";
  const std::string folder = KOLVA_TEST_DATA "/../vexa";
  const auto model = std::make_shared<Reranker>(
      RerankerOptions{.model_dir = folder, .model_file = "none", .one_graph = true});
  const std::vector<Unit> shui = {{'f', "shui", {}}};
  EXPECT_GT(model->score("我喝", {"睡", "水", "谁"}, shui)[1], 0.9);
  // The same slot and choices with another context must favour another choice. Above 0.5 means
  // more than the other two together.
  EXPECT_GT(model->score("我想", {"睡", "水", "谁"}, shui)[0], 0.5);
  EXPECT_GT(model->score("我喝", {"水果", "水"}, shui)[1], 0.9);  // 水果 is not what was typed

  const DecoderComposer composer(model, folder);
  const auto sentences = composer.compose(composer.sequence("我喝", shui, ComposeLang::Simplified),
                                          ComposeSearchOptions{8, 8, 21});
  // Stops the test here if nothing was composed, as the next line reads the first element.
  ASSERT_FALSE(sentences.empty());
  EXPECT_EQ(sentences[0].text, "水");

  const NextWords next(model, folder + "/next_rows.json");
  const std::vector<NextWord> words =
      next.predict_mixed("我喝", "zh", 7, 12, nullptr, 0, 7, 0, 0.001, 1, 4, 0.05, {});
  EXPECT_TRUE(std::any_of(words.begin(), words.end(),
                          [](const NextWord& word) { return word.text == "水"; }));
}

}  // namespace
}  // namespace vexa
