/*
 * Tries both searches on a vocabulary small enough to work out by hand. The decoder finds all five
 * tokens equally likely, so each token, the end included, adds ln(1/5) = -1.6094 to a score.
 */
#include "vexa/beam_search.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vexa {
namespace {

// 你, 好, 号, 你好 and the end, all equally likely; slots {你} and {好 号}.
class BeamSearch : public testing::Test {
 protected:
  const ComposeTokens tokens_{{{0}, {1}, {2}, {0, 1}, {}}, {"你", "好", "号", "你好", ""}, 4};
  const SlotMasks masks_{{1, 0, 0}, {0, 1, 1}};
  const ComposeSearchOptions options_{.beam_width = 8, .max_sentences = 8, .max_steps = 4};
  const DecodeStep equal_ = [](const ComposeStep& asked, std::vector<float>* logits) {
    logits->assign(5 * asked.last_tokens.size(), 0);
    return true;
  };
};

TEST_F(BeamSearch, AddsUpAllWaysToSpellASentence) {
  const std::vector<ScoredSentence> found = constrained_beam(tokens_, masks_, equal_, options_);
  ASSERT_EQ(found.size(), 2);
  EXPECT_EQ(found[0].text, "你好");
  // 你好 as one token and the end make 1/25; 你, 好 and the end make 1/125. ln(1/25 + 1/125) =
  // -3.0366.
  EXPECT_NEAR(found[0].score, -3.0366, 1e-4);
  EXPECT_EQ(found[1].text, "你号");
  // Only one spelling, with three tokens: 3 × -1.6094.
  EXPECT_NEAR(found[1].score, -4.8283, 1e-4);
}

TEST_F(BeamSearch, ScoresGivenSentencesAlike) {
  const std::vector<double> scores =
      forced_beam(tokens_, masks_, {{0, 1}, {0, 2}, {0}, {1, 1}}, equal_, options_);
  EXPECT_NEAR(scores[0], -3.0366, 1e-4);
  EXPECT_NEAR(scores[1], -4.8283, 1e-4);
  // Too short for two slots; the next has 好 where only 你 is allowed.
  EXPECT_TRUE(std::isnan(scores[2]));
  EXPECT_TRUE(std::isnan(scores[3]));
}

TEST_F(BeamSearch, HasNothingWhenTheDecoderFails) {
  const DecodeStep short_answer = [](const ComposeStep&, std::vector<float>* logits) {
    // Three logits where one row needs five.
    logits->assign(3, 0);
    return true;
  };
  EXPECT_TRUE(constrained_beam(tokens_, masks_, short_answer, options_).empty());
  EXPECT_TRUE(std::isnan(forced_beam(tokens_, masks_, {{0, 1}}, short_answer, options_)[0]));
}

}  // namespace
}  // namespace vexa
