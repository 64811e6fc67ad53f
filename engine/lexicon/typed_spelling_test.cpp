/*
 * Checks which typed letters spell a reading and what the left-out ones cost. A shortened syllable
 * costs ln 2 and an unfinished last one ln 20, so "nha" for ni:hao pays both. Cases without a
 * match leave the other fields at zero, as the empty result has them.
 */
#include "engine/lexicon/typed_spelling.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

constexpr float kLn2 = 0.6931472f;
constexpr float kLn20 = 2.9957323f;

TEST(TypedSpelling, LettersLeftOutCost) {
  const struct {
    const char* typed;
    const char* syllables;
    bool matched;
    float score;
    int abbreviated;
    bool partial;
  } cases[] = {
      {"nihao", "ni:hao", true, 0, 0, false},
      {"nh", "ni:hao", true, -2 * kLn2, 2, false},
      {"niha", "ni:hao", true, -kLn20, 0, true},
      {"nihaoo", "ni:hao", false},
      {"n", "ni:hao", false},
      {"nha", "ni:hao", true, -kLn2 - kLn20, 1, true},
      {"zg", "zhong:guo", true, -2 * kLn2, 2, false},
      {"zhg", "zhong:guo", true, -2 * kLn2, 2, false},
      {"zhonggu", "zhong:guo", true, -kLn20, 0, true},
      {"zhog", "zhong:guo", false},
      {"huar", "hua:er", true, 0, 0, false},
      {"rhua", "er:hua", false},
      {"xian", "xi:an", true, 0, 0, false},
      {"", "ni", false},
      {"ni", "", false},
  };
  for (const auto& c : cases) {
    const TypedSpellingMatch match = match_typed_spelling(c.typed, c.syllables);
    EXPECT_EQ(match.matched, c.matched) << c.typed << " " << c.syllables;
    EXPECT_FLOAT_EQ(match.score, c.score) << c.typed;
    EXPECT_EQ(match.abbreviated, c.abbreviated) << c.typed;
    EXPECT_EQ(match.partial, c.partial) << c.typed;
  }
}

TEST(TypedSpelling, ManyWaysToSplitTakeNoTime) {
  // 48 letters over 32 syllables of two mean 16 whole and 16 shortened ones, in about 601 million
  // arrangements. The matcher keeps one way for each position, so it need not walk through them.
  std::string reading = "aa";
  for (int i = 1; i < 32; ++i) reading += ":aa";
  const TypedSpellingMatch match = match_typed_spelling(std::string(48, 'a'), reading);
  EXPECT_TRUE(match.matched);
  EXPECT_EQ(match.abbreviated, 16);
}

}  // namespace
}  // namespace mivora
