#include "engine/dict/extension_lexicon.h"

#include <gmock/gmock.h>

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

const std::vector<std::string> kSyllables = {"zhong", "guo", "ren",  "ha", "er",
                                             "xi",    "an",  "xian", "t",  "xu"};

constexpr int32_t kWholeWord = 60'000'000;
constexpr int32_t kDoubtful = 45'000'000;
constexpr int32_t kBeginning = 30'000'000;

int32_t band(int32_t score) { return score / 15'000'000 * 15'000'000; }

TEST(WordKeys, AreTheWaysToShortenAWord) {
  const std::tuple<const char*, const char*, std::vector<std::string>> cases[] = {
      {"中国", "zhong:guo", {"zhongguo", "zg", "zguo", "zhg", "zhongg"}},
      {"哈儿", "ha:er", {"haer", "haer", "hae", "he", "her", "har", "hr"}},
      {"T恤", "t:xu", {"txu"}},
      {"西", "xi", {"xi", "x"}},
  };
  for (const auto& [text, reading, keys] : cases) {
    std::vector<std::string> expected = keys;
    std::sort(expected.begin(), expected.end());
    expected.erase(std::unique(expected.begin(), expected.end()), expected.end());
    EXPECT_THAT(word_keys(make_spoken_word(text, reading, 1)),
                testing::UnorderedElementsAreArray(expected))
        << text;
  }
}

TEST(KeyScorer, PutsWholeWordsBeforeDoubtfulOnesBeforeBeginnings) {
  const KeyScorer scorer(kSyllables);
  const SpokenWord china = make_spoken_word("中国", "zhong:guo", 0);
  const std::pair<const char*, int32_t> cases[] = {
      {"zhongguo", kWholeWord}, {"zg", kWholeWord},    {"zhongg", kWholeWord},
      {"zhonggu", kDoubtful},   {"zhong", kBeginning}, {"zho", kBeginning},
  };
  for (const auto& [key, expected] : cases) {
    std::optional<bool> is_syllables;
    int32_t score = 0;
    ASSERT_TRUE(scorer.score(key, china, &is_syllables, &score)) << key;
    EXPECT_EQ(band(score), expected) << key;
  }
  std::optional<bool> is_syllables;
  int32_t score = 0;
  EXPECT_FALSE(scorer.score("gz", china, &is_syllables, &score));
  // Two initials cost 2 ln 2.
  ASSERT_TRUE(scorer.score("zg", china, &is_syllables, &score));
  EXPECT_EQ(score, kWholeWord + 4'306'853);

  // "xian" shortened from xi:an:... is more likely the syllables that it spells.
  is_syllables.reset();
  ASSERT_TRUE(
      scorer.score("xian", make_spoken_word("西安人", "xi:an:ren", 9), &is_syllables, &score));
  EXPECT_EQ(band(score), kBeginning);
  is_syllables.reset();
  ASSERT_TRUE(scorer.score("han", make_spoken_word("哈安", "ha:an", 9), &is_syllables, &score));
  EXPECT_EQ(band(score), kWholeWord);

  // A rare character ranks below every word.
  is_syllables.reset();
  ASSERT_TRUE(scorer.score("xi", make_spoken_word("僖", "xi", 100), &is_syllables, &score));
  EXPECT_EQ(score, 50'000);
}

TEST(ExtensionLexicon, FindsPinyinWordsByIdsReadingsAndKeys) {
  const auto lexicon = ExtensionLexicon::build_pinyin({{"中国", "zhong:guo", 5},
                                                       {"钟国", "zhong:guo", 9},
                                                       {"中国人", "zhong:guo:ren", 7},
                                                       {"外", "wai", 9},
                                                       {"", "guo", 1},
                                                       {"国", "", 1},
                                                       {"T恤", "t:xu", 200},
                                                       {"哈儿", "ha:er", 3}},
                                                      kSyllables, {"旧词"});
  const auto texts = [](const ExtensionLexicon::Words& words) {
    std::vector<std::string> all;
    for (const auto* word : words) all.push_back(word->text);
    return all;
  };
  const std::vector<uint32_t> china{0, 1};
  EXPECT_THAT(texts(lexicon->match_ids(china, false, 9)), ElementsAre("钟国", "中国", "中国人"));
  EXPECT_THAT(texts(lexicon->match_ids(china, true, 9)), ElementsAre("钟国", "中国"));
  EXPECT_THAT(texts(lexicon->match_ids(china, false, 1)), ElementsAre("钟国"));
  EXPECT_TRUE(lexicon->has_prefix(std::vector<uint32_t>{0}));
  EXPECT_FALSE(lexicon->has_prefix(std::vector<uint32_t>{1}));
  EXPECT_THAT(texts(lexicon->match_syllables("zhong:guo")), UnorderedElementsAre("中国", "钟国"));

  const auto by_key = [&](const char* key, int limit = 9, int32_t least = 0) {
    std::vector<std::string> all;
    for (const Candidate& candidate : lexicon->lookup_key(key, limit, least))
      all.push_back(candidate.text);
    return all;
  };
  EXPECT_THAT(by_key("zg"), ElementsAre("钟国", "中国", "中国人"));
  EXPECT_THAT(by_key("zg", 9, kWholeWord), ElementsAre("钟国", "中国"));
  EXPECT_THAT(by_key("zg", 0), IsEmpty());
  EXPECT_THAT(by_key("zhongg"), ElementsAre("钟国", "中国", "中国人"));
  EXPECT_THAT(by_key("zhonggu"), IsEmpty());  // long keys must be complete
  EXPECT_THAT(by_key("zhongguo"), ElementsAre("钟国", "中国"));
  EXPECT_THAT(by_key("har"), ElementsAre("哈儿"));
  EXPECT_THAT(by_key("txu"), ElementsAre("T恤"));
  EXPECT_THAT(by_key("tx"), IsEmpty());

  EXPECT_TRUE(lexicon->contains("中国", "zhong:guo"));
  EXPECT_TRUE(lexicon->contains("中国", "zhongguo"));
  EXPECT_FALSE(lexicon->contains("中国", "zhong"));
  EXPECT_FALSE(lexicon->contains("外", "wai"));
  EXPECT_TRUE(lexicon->switched_off("旧词"));
  EXPECT_THAT(lexicon->match_code_prefix("z", 9), IsEmpty());
}

TEST(ExtensionLexicon, FindsWubiWordsByTheBeginningOfTheirCode) {
  const auto lexicon = ExtensionLexicon::build_wubi(
      {{"甲", "ab", 1}, {"乙", "abcd", 9}, {"丙", "abc", 1}, {"丁", "abc", 5}, {"戊", "", 5}}, {});
  std::vector<std::string> texts;
  for (const auto* word : lexicon->match_code_prefix("ab", 3)) texts.push_back(word->text);
  EXPECT_THAT(texts, ElementsAre("甲", "丁", "丙"));
  EXPECT_TRUE(lexicon->contains("乙", "abcd"));
  EXPECT_FALSE(lexicon->contains("乙", "ab"));
  EXPECT_THAT(lexicon->lookup_key("ab", 9, 0), IsEmpty());
}

}  // namespace
}  // namespace mivora
