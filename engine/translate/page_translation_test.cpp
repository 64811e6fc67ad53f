#include "engine/translate/test_translator.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::pair<std::string, int32_t>> scores(const TranslationResult& result) {
  std::vector<std::pair<std::string, int32_t>> all;
  for (const CandidateEntry& entry : result.entries) {
    all.emplace_back(entry.candidate.text, entry.candidate.score);
  }
  return all;
}

using Scored = std::pair<std::string, int32_t>;
using PageTranslation = TranslatorTest;

TEST_F(PageTranslation, RanksWordsOfTheTypedSyllablesBeforeLongerOnes) {
  open({{"ni:hao", "你好", 1000}, {"ni:hao", "拟好", 10}, {"ni:hao:ma", "你好吗", 900'000}});
  const TranslationResult found = translate("nihao");
  EXPECT_THAT(scores(found), ElementsAre(Scored("你好", 68'454'377), Scored("拟好", 66'198'948),
                                         Scored("你好吗", 41'855'076)));
  EXPECT_EQ(found.extent.known_count, 3);
  EXPECT_EQ(found.extent.state, ExtentState::exhausted);
  EXPECT_TRUE(found.extent_complete);
  EXPECT_EQ(found.status, TranslationStatus::complete);
  EXPECT_EQ(found.highlight, 0);
}

TEST_F(PageTranslation, TellsThatTimeRanOut) {
  open({{"ni:hao", "你好", 1000}});
  budget_.deadline = QueryDeadline::after(std::chrono::seconds(-1));
  const TranslationResult found = translate("nihao");
  EXPECT_THAT(found.entries, IsEmpty());
  EXPECT_EQ(found.extent.known_count, 0);
  EXPECT_EQ(found.extent.state, ExtentState::indeterminate);
  EXPECT_FALSE(found.extent_complete);
  EXPECT_EQ(found.status, TranslationStatus::nothing);
}

TEST_F(PageTranslation, ComposesWhatNoWordAnswers) {
  open({{"wo", "我", 10'000'000}, {"ai:ni", "爱你", 1'000'000}});
  const TranslationResult found = translate("woaini");
  ASSERT_FALSE(found.entries.empty());
  const Candidate& sentence = found.entries[0].candidate;
  EXPECT_EQ(sentence.text, "我爱你");
  EXPECT_EQ(sentence.kind, kSentence);
  EXPECT_EQ(sentence.score, 49'309'219);
  EXPECT_EQ(sentence.syllables, "wo:ai:ni");
}

TEST_F(PageTranslation, AnApostrophePartsSyllables) {
  open({{"xi", "西", 10'000'000}, {"an", "安", 10'000'000}, {"xian", "先", 1'000'000}});
  EXPECT_THAT(scores(translate("xian")), ElementsAre(Scored("先", 71'907'756)));
  EXPECT_THAT(scores(translate("xi'an")), ElementsAre(Scored("西安", 49'355'279)));
}

TEST_F(PageTranslation, GathersAPoolForLaterPages) {
  open(
      {{"ni:hao", "你好", 500}, {"ni:hao", "拟好", 400}, {"ni:hao", "泥号", 300}, {"ni", "你", 9}});
  TranslationRequest query = request("nihao");
  query.partial = true;
  query.pool_whole_cap = 2;
  const TranslationResult cut = translator_.translate(query);
  EXPECT_THAT(texts(cut.entries), ElementsAre("你好", "拟好", "你"));
  EXPECT_EQ(cut.extent.known_count, 4);
  EXPECT_EQ(cut.extent.state, ExtentState::has_more);

  query.pool_whole_cap = 4;
  const TranslationResult all = translator_.translate(query);
  EXPECT_THAT(texts(all.entries), ElementsAre("你好", "拟好", "泥号", "你"));
  EXPECT_EQ(all.extent.known_count, 4);
  EXPECT_EQ(all.extent.state, ExtentState::exhausted);
  EXPECT_EQ(all.entries[3].text_action()->consumed, 2u);
}

TEST_F(PageTranslation, RemembersAPageUntilTheUserAddsAWord) {
  open({{"ni:hao", "你好", 1000}});
  EXPECT_THAT(texts(translate("nihao").entries), ElementsAre("你好"));
  EXPECT_FALSE(trace_.cache);
  EXPECT_THAT(texts(translate("nihao").entries), ElementsAre("你好"));
  EXPECT_TRUE(trace_.cache);
  trace_ = {};
  ASSERT_TRUE(dict_.add_user_entry("泥号", "nihao", "ni:hao"));
  EXPECT_THAT(texts(translate("nihao").entries), ElementsAre("泥号", "你好"));
  EXPECT_FALSE(trace_.cache);
}

}  // namespace
}  // namespace mivora
