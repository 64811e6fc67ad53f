// What a person types between the Chinese words, key by key.

#include "engine/aux/aux_code_table.h"
#include "engine/input/test_engine.h"
#include "engine/phrases/custom_phrases.h"

namespace mivora {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::MatchesRegex;
using testing::Not;

class FirstPageExtras : public EngineTest {
 protected:
  void SetUp() override {
    // 我喜欢 is missing as a word of its own, so the tests with woxihuan need the engine to join 我
    // and 喜欢.
    start({{"你好", "ni:hao", 900},
           {"拟好", "ni:hao", 100},
           {"你号", "ni:hao", 90},
           {"我", "wo", 900},
           {"喜欢", "xi:huan", 800},
           {"人气", "ren:qi", 10}});
  }
  // The shared tables outlive a test; resetting them keeps one test's phrases and codes out of the
  // next.
  void TearDown() override {
    CustomPhraseTable::set_shared(nullptr);
    AuxCodeTable::set_shared(nullptr);
  }
  void apply_config() { ASSERT_TRUE(engine_.apply_runtime_state(state(), true)); }
};

TEST_F(FirstPageExtras, OffersTheUsersPhrasesAndTheDate) {
  CustomPhraseTable::set_shared(std::make_shared<CustomPhraseTable>(std::vector<CustomPhrase>{
      {"nihao", 2, "Kolva\nMain Street 1"}, {"xq", 1, "#$year_yy $ampm"}}));
  type("nihao");
  EXPECT_EQ(candidates()[0], "你好");
  EXPECT_EQ(candidates()[1], "Kolva…");
  // The phrase asked for position 2. The list shows its first line with an ellipsis, but choosing
  // it commits both lines, with the line break as carriage return and line feed.
  type("2");
  EXPECT_EQ(committed(), "Kolva\r\nMain Street 1");
  type("xq ");
  EXPECT_THAT(committed(), MatchesRegex("[0-9][0-9] [AP]M"));

  type("rq");
  EXPECT_THAT(candidates(), Contains(MatchesRegex("[0-9]+年[0-9]+月[0-9]+日")));
  press(kVkEscape);
  config_.builtin_date = false;
  // The changed setting reaches the engine only through this call.
  apply_config();
  type("rq");
  EXPECT_THAT(candidates(), Not(Contains(MatchesRegex("[0-9]+年.*"))));
}

TEST_F(FirstPageExtras, ReadsEnglishWordsInsidePinyin) {
  type("woxihuanapple");
  // Mixing is off at first, so the same letters must give no mixed reading until the setting is
  // turned on below.
  EXPECT_THAT(candidates(), Not(Contains("我喜欢 apple")));
  press(kVkEscape);
  config_.english.mixed_in_sentence = true;
  config_.english.sentence_deadline_ms = 10'000;
  apply_config();
  type("woxihuanapple");
  EXPECT_EQ(candidates()[0], "我喜欢 apple");
  type(" ");
  EXPECT_EQ(committed(), "我喜欢 apple");
}

TEST_F(FirstPageExtras, KeepsLettersThatAreNoPinyin) {
  engine_.set_partial_capability(true);
  // The first space settles 我喜欢 and leaves vvv in the composition, so nothing is committed until
  // the second one.
  type("woxihuanvvv ");
  EXPECT_EQ(committed(), "");
  type(" ");
  EXPECT_EQ(committed(), "我喜欢vvv");
}

TEST_F(FirstPageExtras, AnAuxCodeNarrowsTheCandidates) {
  AuxCodeFiles codes;
  codes.base_text = "你\tab\n好\tnz\n号\tkk\n";
  AuxCodeTable::set_shared(AuxCodeTable::parse(codes));
  config_.advanced.aux_code = true;
  apply_config();
  type("nihao");
  EXPECT_EQ(candidates()[0], "你好");
  // Only 号 has a code beginning with k, which lifts 你号 from the lowest weight of its reading to
  // the top.
  type("`k");
  EXPECT_EQ(candidates()[0], "你号");
  type(" ");
  EXPECT_EQ(committed(), "你号");
}

TEST_F(FirstPageExtras, CalculatesBehindV) {
  type("v1");
  press(187, kShiftModifier);  // +
  type("2");
  EXPECT_THAT(candidates(), ElementsAre("3", "1+2=3"));
  // In this mode letters choose, so b takes the second candidate, the whole equation, instead of
  // extending the input.
  type("b");
  EXPECT_EQ(committed(), "1+2=3");
  config_.advanced.v_mode = false;
  apply_config();
  type("v1");
  EXPECT_THAT(candidates(), Not(Contains("一")));
}

}  // namespace
}  // namespace mivora
