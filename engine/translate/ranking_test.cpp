/*
 * Pins the tiers, score bands and spelling prices to exact numbers, so a changed constant or a
 * reordered test shows up here. The first three tests run through tables of cases; the last
 * follows a mask from a path to the candidates it filters. No dictionary is needed, since paths
 * and candidates are built by hand.
 */
#include "engine/translate/ranking.h"

#include <gmock/gmock.h>

#include <limits>

namespace mivora::pinyin_internal {
namespace {

TEST(Ranking, ClassifiesPathsByTheirKinds) {
  // The kinds are 0 exact, 1 fuzzy, 2 partial and 3 completion. The pair {2, 3} checks that a
  // completion wins over an initial.
  const std::pair<std::vector<uint8_t>, PathMatchTier> cases[] = {
      {{0, 1, 0}, PathMatchTier::Fuzzy}, {{2, 2}, PathMatchTier::Partial},
      {{0, 2}, PathMatchTier::Mixed},    {{2, 3}, PathMatchTier::Completion},
      {{0, 0}, PathMatchTier::Exact},    {{}, PathMatchTier::Exact},
  };
  for (const auto& [kinds, tier] : cases) {
    SegmentedPath path;
    path.kinds = kinds;
    EXPECT_EQ(classify_path(path), tier);
  }
}

TEST(Ranking, ScoresWordsInBands) {
  struct Case {
    const char* text;
    const char* syllables;
    int32_t weight;
    PathMatchTier tier;
    bool initial;
    float path_score;
    int32_t score;  // -1: refused
  };
  constexpr auto kExact = PathMatchTier::Exact;
  // The path has two syllables in every case, so "ni:hao:ma" falls into the band for other
  // lengths. Weights 100 and 101 stand on either side of the rare limit, and path scores of -100
  // and 100 reach both ends of the clamp.
  for (const Case& c : std::initializer_list<Case>{
           {"泥号", "ni:hao", 0, kExact, false, 0, 65'000'000},
           {"好", "ni:hao", 0, kExact, false, 0, 50'000},  // a rare character
           {"你好吗", "ni:hao:ma", 100, kExact, true, 0, -1},
           {"你好吗", "ni:hao:ma", 101, kExact, true, 0, 37'312'486},
           {"你好", "ni:hao", 101, PathMatchTier::Mixed, true, 0, 52'312'486},
           {"你好", "ni:hao", 1000, kExact, false, -100, 60'000'000},
           {"你好", "ni:hao", 1000, kExact, false, 100, 74'999'999}}) {
    Candidate candidate;
    candidate.text = c.text;
    candidate.syllables = c.syllables;
    candidate.weight = c.weight;
    const bool kept =
        rank_fallback_candidate(&candidate, c.tier, 2, c.path_score, true, c.initial, false);
    // -1 can stand for a refusal because the clamp keeps real scores from being negative.
    EXPECT_EQ(kept ? candidate.score : -1, c.score) << c.text << " " << c.weight;
  }
}

TEST(Ranking, PricesShortenedSpellings) {
  constexpr int64_t kNothing = std::numeric_limits<int64_t>::lowest();
  struct Case {
    const char* typed;
    const char* reading;
    float whole;
    int64_t span;
  };
  // "nir" gets 0 twice for different reasons: the first function finds no fit, the second takes
  // the final "r" for "er" at no price. "xyz" shows how each reports a failure.
  for (const Case& c : std::initializer_list<Case>{{"nihao", "ni:hao", 0, 0},
                                                   {"nh", "ni:hao", -2 * 0.6931472f, -1386},
                                                   {"nih", "ni:hao", -0.6931472f, -693},
                                                   {"xyz", "ni:hao", 0, kNothing},
                                                   {"n", "ni", -0.6931472f, -2996},
                                                   {"zh", "zhong", -0.6931472f, -2996},
                                                   {"nir", "ni:er", 0, 0},
                                                   {"txu", "t:xu", -0.6931472f, -693}}) {
    EXPECT_FLOAT_EQ(typed_credibility(c.typed, c.reading), c.whole) << c.typed;
    EXPECT_EQ(typed_span_credibility(c.typed, c.reading), c.span) << c.typed;
  }
}

TEST(Ranking, ALoneRStandsForOneCharacterOnly) {
  SegmentedPath path;
  path.syllables = {"hua", "er"};
  path.spans = {3, 1};
  // Only the second syllable is an "er" typed with one key, so the mask is 2.
  const uint32_t mask = erhua_mask(path);
  std::vector<Candidate> words(2);
  words[0].text = "花园";
  words[1].text = "花儿";
  keep_erhua_characters(&words, mask);
  ASSERT_EQ(words.size(), 1u);
  EXPECT_EQ(words[0].text, "花儿");
}

}  // namespace
}  // namespace mivora::pinyin_internal
