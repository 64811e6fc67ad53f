/*
 * Tests segmentation, graph building and the fuzzy checks on a small hand-made table, so that
 * expected readings can be worked out from the fixture alone. The constructor loads exact, fuzzy
 * and partial spellings into an index, from which the syllabifier reads. A helper joins the
 * syllables of each path with colons for comparison. One test loads tables of its own, in which a
 * lone letter is the only way to the end.
 */
#include "engine/spelling/syllabifier.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/candidates/query_budget.h"
#include "engine/schemes/spellings_trie.h"

namespace mivora {
namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

constexpr SyllabifierOptions kPlain{.with_details = true};
constexpr SyllabifierOptions kFuzzy{.fuzzy = true, .fuzzy_groups = 0x3FF, .with_details = true};
constexpr SyllabifierOptions kCompleting{.complete_tail = true, .with_details = true};

class SyllabifierTest : public testing::Test {
 protected:
  SyllabifierTest() {
    std::vector<SpellingRecord> records;
    for (const char* syllable : {"a", "an", "ang", "er", "hao", "hua", "na", "ni", "xi", "xia",
                                 "xian", "zhan", "zhang", "zhong", "guo"}) {
      records.push_back({syllable, syllable, 0, 0, 0});
    }
    // These two are fuzzy, in groups 1 and 0x10: "zang" for "zhang" and "xian" for "xiang".
    records.push_back({"zang", "zhang", 1, 1, -0.5f});
    records.push_back({"xian", "xiang", 1, 0x10, -0.5f});
    // Partial spellings: "zh" stands for zhang and zhong, "x" for xi, and so on. None gives "hua",
    // so only a completion can read "h" that way.
    for (const char* initial : {"zh", "x", "n", "h", "g"}) {
      for (const char* syllable : {"zhang", "zhong", "xi", "ni", "hao", "guo"}) {
        if (std::string_view(syllable).starts_with(initial)) {
          records.push_back({initial, syllable, 2, 0, -0.7f});
        }
      }
      // One-letter initials also stand for themselves; "zh" doesn't.
      if (initial[1] == 0) records.push_back({initial, initial, 2, 0, -0.7f});
    }
    EXPECT_TRUE(index_.load_from_bytes(serialize_spellings_trie(records)));
  }

  std::vector<std::string> readings(std::string_view input, const SyllabifierOptions& options) {
    std::vector<std::string> texts;
    for (const SegmentedPath& path : syllabifier_.segment(input, nullptr, options).paths) {
      std::string text;
      for (const std::string& syllable : path.syllables)
        text += (text.empty() ? "" : ":") + syllable;
      texts.push_back(text);
    }
    return texts;
  }

  // Declared before the syllabifier, which keeps a reference to it.
  SpellingsIndex index_;
  Syllabifier syllabifier_{index_};
};

TEST_F(SyllabifierTest, AnApostropheBelongsToTheSyllableBeforeIt) {
  const auto result = syllabifier_.segment("xi'an", nullptr, kPlain);
  ASSERT_THAT(result.paths, Not(IsEmpty()));
  EXPECT_THAT(result.paths[0].syllables, ElementsAre("xi", "an"));
  // The apostrophe counts for "xi", so the spans still add up to all five bytes.
  EXPECT_THAT(result.paths[0].spans, ElementsAre(3, 2));
  EXPECT_THAT(readings("xian", kPlain), testing::IsSupersetOf({"xian", "xi:an"}));
}

TEST_F(SyllabifierTest, ExactReadingsComeBeforeFuzzyAndPartialOnes) {
  const auto paths = syllabifier_.segment("xianh", nullptr, kFuzzy).paths;
  int last = 0;
  for (const SegmentedPath& path : paths) {
    // A path ranks by its weakest syllable. This needs options with details, as there would be no
    // kinds to take the maximum of otherwise.
    const int kind = *std::max_element(path.kinds.begin(), path.kinds.end());
    EXPECT_GE(kind, last);
    last = kind;
  }
  EXPECT_THAT(readings("xian", kFuzzy)[0], "xian");
  EXPECT_THAT(readings("xian", kFuzzy), Contains("xiang"));
  EXPECT_THAT(readings("xian", kPlain), Not(Contains("xiang")));
}

TEST_F(SyllabifierTest, SyllablesEndWhereTheCallerKnowsThatTheyDo) {
  const auto ending_at = [this](std::vector<size_t> ends, SyllabifierOptions options) {
    // The span points into the parameter, which lives until the readings are back.
    options.ends = ends;
    return readings("xianh", options);
  };
  EXPECT_THAT(ending_at({2, 4, 5}, kFuzzy), Each(testing::StartsWith("xi:an:")));
  EXPECT_THAT(ending_at({4, 5}, kPlain), testing::UnorderedElementsAre("xian:h", "xian:hao"));
  EXPECT_THAT(ending_at({4, 5}, kCompleting), Contains("xian:hua"));
  // From 3 only an end at 5 is allowed and no spelling covers "nh", so the readings stop at 3.
  EXPECT_THAT(ending_at({3, 5}, kPlain), ElementsAre("xia"));  // and nothing reads "nh"
}

TEST_F(SyllabifierTest, ALoneRAfterASyllableIsErhua) {
  EXPECT_THAT(readings("narhao", kPlain), Contains("na:er:hao"));
  EXPECT_THAT(readings("huar'", kPlain), Contains("hua:er"));
  // At the start no syllable comes before the key, and no spelling in the table begins with "r".
  EXPECT_THAT(readings("rhao", kPlain), IsEmpty());
  EXPECT_THAT(Syllabifier(index_, 0).segment("huar", nullptr, kPlain).paths,
              Each(testing::Field(&SegmentedPath::syllables, Not(Contains("er")))));
}

TEST_F(SyllabifierTest, TheLastKeysMayBeginASyllable) {
  const auto graph = syllabifier_.build_graph("nizha", kCompleting);
  std::vector<std::string> completions;
  for (const SyllableEdge& edge : graph.from(2)) {
    // The partial "zh" also leaves from 2 and has to be filtered out.
    if (edge.kind == kCompletion) completions.emplace_back(edge.syllable);
  }
  EXPECT_THAT(completions, testing::UnorderedElementsAre("zhan", "zhang"));
  EXPECT_THAT(readings("nizha", kCompleting), Contains("ni:zhang"));
}

TEST_F(SyllabifierTest, ReadingsThatStopBeforeALoneLetterAreOfferedToo) {
  EXPECT_THAT(readings("xianhaox", kPlain), testing::IsSupersetOf({"xian:hao:x", "xian:hao:xi"}));
  // Here nothing but the letter leads to the end.
  SpellingsIndex index;
  ASSERT_TRUE(index.load_from_bytes(
      serialize_spellings_trie({{"xi", "xi", 0, 0, 0}, {"t", "t", 2, 0, 0}})));
  const auto paths = Syllabifier(index).segment("xit", nullptr, kPlain).paths;
  ASSERT_THAT(paths, SizeIs(2));
  EXPECT_THAT(paths[0].syllables, ElementsAre("xi"));
  EXPECT_THAT(paths[1].syllables, ElementsAre("xi", "t"));

  // Also where letters lead there in hundreds of ways.
  ASSERT_TRUE(index.load_from_bytes(serialize_spellings_trie(
      {{"xi", "xi", 0, 0, 0}, {"t", "t", 2, 0, 0}, {"x", "x", 2, 0, 0}, {"i", "i", 2, 0, 0}})));
  // Nine pairs, each readable as "xi" or "x:i", give 2^9 = 512 ways to the final "t", more than
  // the 256 paths a result holds. The reading of nine "xi" must still find a place.
  EXPECT_THAT(
      Syllabifier(index).segment("xixixixixixixixixit", nullptr, kPlain).paths,
      Contains(testing::Field(&SegmentedPath::syllables, testing::AllOf(SizeIs(9), Each("xi")))));
}

TEST_F(SyllabifierTest, AReadingIsListedOnceAndTheyAreNeverTooMany) {
  // Each "xian" reads at least as xian, xi:an or xiang, so seven of them give no fewer than 3^7 =
  // 2187 readings, far above the limit.
  auto texts = readings("xianxianxianxianxianxianxian", kFuzzy);
  EXPECT_LE(texts.size(), 256u);
  std::sort(texts.begin(), texts.end());
  EXPECT_EQ(std::adjacent_find(texts.begin(), texts.end()), texts.end());
}

TEST_F(SyllabifierTest, OutOfTimeItSaysSo) {
  const QueryDeadline passed{true, QueryDeadline::Clock::now() - std::chrono::seconds(1), 64};
  const auto result = syllabifier_.segment("xian", &passed, kPlain);
  EXPECT_TRUE(result.truncated && result.timed_out);
  EXPECT_THAT(result.paths, IsEmpty());
}

TEST_F(SyllabifierTest, KnowsWhetherFuzzyRulesAreNeeded) {
  EXPECT_TRUE(syllabifier_.has_fuzzy_path("xianhao", kFuzzy));
  EXPECT_FALSE(syllabifier_.has_fuzzy_path("xianhao", kPlain));
  // Nothing reads "v", so no path covers the whole input, even though "xiang" matches its
  // beginning by a fuzzy rule.
  EXPECT_FALSE(syllabifier_.has_fuzzy_path("xianv", kFuzzy));
  EXPECT_FALSE(syllabifier_.has_fuzzy_path("", kFuzzy));

  EXPECT_TRUE(syllabifier_.matches_without_fuzzy("zhong", "zhong:guo"));
  EXPECT_TRUE(syllabifier_.matches_without_fuzzy("zhongg", "zhong:guo"));
  // The doubled colon asks for an empty syllable, which no edge offers.
  EXPECT_FALSE(syllabifier_.matches_without_fuzzy("zhongguo", "zhong::guo"));
  EXPECT_FALSE(syllabifier_.matches_without_fuzzy("zhongguo", "zhong"));
  EXPECT_FALSE(syllabifier_.matches_without_fuzzy("zang", "zhang"));
}

}  // namespace
}  // namespace mivora
