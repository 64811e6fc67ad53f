#include "vexa/reranker.h"

#include <gtest/gtest.h>

#include "platform/directories.h"
#include "vexa/onnx_runtime.h"

namespace vexa {
namespace {

TEST(Reranker, TellsHowLikelyEachChoiceIs) {
  using kolva::platform::Directory;
  kolva::platform::set_directory_override(Directory::Resource, KOLVA_TEST_DATA "/..");
  if (!load_onnx_runtime()) GTEST_SKIP() << "no library for neural models on this machine";
  const Reranker model(RerankerOptions{.model_dir = "text_stand_in"});
  const std::vector<float> likely = model.score("我喝", {"水", "谁", "睡"}, {});
  ASSERT_EQ(likely.size(), 3);
  EXPECT_NEAR(likely[0], 0.9603, 1e-4);
  EXPECT_NEAR(likely[1], 0.0290, 1e-4);
  EXPECT_NEAR(likely[2], 0.0107, 1e-4);
}

}  // namespace
}  // namespace vexa
