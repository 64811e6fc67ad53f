/*
 * Checks the order, limit and speed of the full search, the greedy split, and the edges of the
 * syllable list.
 */
#include "engine/spelling/pinyin_segmentor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

const PinyinSegmentor segmentor;

TEST(PinyinSegmentor, FindsEverySplitWithLongerSyllablesFirst) {
  EXPECT_THAT(segmentor.segment("xian"),
              ElementsAre(ElementsAre("xian"), ElementsAre("xia", "n"), ElementsAre("xi", "an"),
                          ElementsAre("xi", "a", "n")));
  EXPECT_THAT(segmentor.segment("zhongg"), ElementsAre(ElementsAre("zhong", "g")));
  EXPECT_THAT(segmentor.segment(""), IsEmpty());
  // Each of the first two "xian" can be crossed in two ways and the last ends in four, so there
  // are 2 * 2 * 4 = 16 splits, exactly the limit.
  EXPECT_THAT(segmentor.segment("xianxianxian"), SizeIs(16));
}

TEST(PinyinSegmentor, GivesUpQuicklyOnTextThatCannotBeSplit) {
  // Fifteen times "xian", each crossed whole or as "xi an", gives 32768 ways to reach a tail that
  // fits nothing. Only remembering dead positions keeps this test short.
  std::string text;
  while (text.size() < 60) text += "xian";
  EXPECT_THAT(segmentor.segment(text + "vvv"), IsEmpty());
}

TEST(PinyinSegmentor, TheBestSplitTakesTheLongestSyllables) {
  EXPECT_THAT(segmentor.segment_best("xian"), ElementsAre("xian"));
  EXPECT_THAT(segmentor.segment_best("nihaoq"), ElementsAre("ni", "hao", "q"));
  EXPECT_THAT(segmentor.segment_best("lve'rua"), ElementsAre("lve", "'", "rua"));
  EXPECT_THAT(segmentor.segment_best(""), IsEmpty());
}

TEST(PinyinSegmentor, KnowsSyllables) {
  for (const char* syllable : {"lv", "er", "zhuang"}) EXPECT_TRUE(segmentor.is_syllable(syllable));
  // In turn: a spelling the list writes as "lve", one it does not hold, a capital letter and empty
  // text.
  for (const char* other : {"lue", "dia", "Xi", ""}) EXPECT_FALSE(segmentor.is_syllable(other));
}

}  // namespace
}  // namespace mivora
