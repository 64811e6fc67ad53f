/*
 * Checks how a dictionary finds words by syllable ids: whole words first, then words that merely
 * begin with the query, within limits on results, scans and time. Each test writes its words into
 * a dictionary file, opens it and has the open dictionary turn syllables into ids. The trace and
 * the span statistics then show why a lookup ended, which the result alone would not.
 */
#include <gmock/gmock.h>

#include "engine/dict/dict.h"
#include "platform/query_trace.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using Words = std::vector<std::tuple<std::string, std::string, int32_t>>;

std::vector<std::string> texts(const std::vector<Candidate>& candidates) {
  std::vector<std::string> all;
  for (const Candidate& candidate : candidates) all.push_back(candidate.text);
  return all;
}

class SyllableLookup : public testing::Test {
 protected:
  // Returns nothing because ASSERT_TRUE may stand only in a function that returns void.
  void open(const Words& words) {
    ASSERT_TRUE(kolva::resources::write_dict_file(folder_ / "x.dict.bin", words));
    ASSERT_TRUE(dict_.open_dict(folder_ / "x.dict.bin"));
  }
  // Call after open: the ids come from dict_, and a syllable that it does not have turns into
  // kUnknownSyllable.
  std::vector<uint32_t> ids(const std::vector<std::string>& syllables) const {
    std::vector<uint32_t> all;
    for (const std::string& syllable : syllables) all.push_back(dict_.syllable_to_id(syllable));
    return all;
  }

  // Declared before dict_ and so destroyed after it: the folder outlives the dictionary that reads
  // from it.
  kolva::platform::TestFolder folder_;
  Dict dict_{UserDictKind::pinyin};
  QueryTrace trace_;
  QueryBudget budget_;
};

TEST_F(SyllableLookup, PutsWholeWordsBeforeLongerOnes) {
  open({{"ni:hao", "你好", 5},
        {"ni:hao", "拟好", 7},
        {"ni:hao:a", "你好啊", 900'000},
        {"ni:hao:m", "你好M", 800'000},
        {"ni", "你", 9}});
  // A whole word scores 100'000'000 plus its weight, so 拟好 with 7 gets 100'000'007 and stands
  // before 你好啊, which has only its bare 900'000. The entry for ni alone is no match, since it does
  // not cover both syllables.
  const auto found = dict_.lookup_by_ids(ids({"ni", "hao"}), 10, &trace_, &budget_);
  EXPECT_THAT(texts(found), ElementsAre("拟好", "你好", "你好啊"));
  EXPECT_EQ(found[0].score, 100'000'007);
  EXPECT_EQ(found[2].score, 900'000);
  EXPECT_EQ(found[0].code, "nihao");
  EXPECT_EQ(found[0].syllables, "ni:hao");
  EXPECT_EQ(trace_.exact_scan, 2u);
  // Both longer words were examined, though only 你好啊 is in the result.
  EXPECT_EQ(trace_.prefix_scan, 2u);
  // The last argument leaves out the longer words.
  EXPECT_THAT(texts(dict_.lookup_by_ids(ids({"ni", "hao"}), 10, nullptr, nullptr, true)),
              ElementsAre("拟好", "你好"));

  EXPECT_TRUE(dict_.has_prefix(ids({"ni"})));
  EXPECT_FALSE(dict_.has_prefix(ids({"ni", "hao", "ni"})));
  EXPECT_FALSE(dict_.has_prefix(ids({"wo"})));
  EXPECT_EQ(dict_.syllable_to_id("wo"), Dict::kUnknownSyllable);
}

TEST_F(SyllableLookup, KeepsTheBestOfManyWithinItsBudget) {
  Words words;
  // Weights run from 0 to 299, so the best 200 are those from 299 down to 100.
  for (int i = 0; i < 300; ++i) words.push_back({"yi", "字" + std::to_string(i), i});
  open(words);
  const auto best = dict_.lookup_by_ids(ids({"yi"}), 200, &trace_);
  ASSERT_EQ(best.size(), 200u);
  EXPECT_EQ(best.front().weight, 299);
  EXPECT_EQ(best.back().weight, 100);
  EXPECT_TRUE(trace_.topk_trunc && trace_.truncated);
  EXPECT_FALSE(trace_.scan_trunc);

  // What the first phase may not examine is left to the second, without its bonus.
  budget_.exact_scan_limit = 2;
  // Two scans reach 299 and 298, although the words were written in rising order: those of one
  // reading lie by falling weight. The third result, 297, comes from the second phase with its
  // bare weight.
  const auto scanned = dict_.lookup_by_ids(ids({"yi"}), 3, &trace_, &budget_);
  EXPECT_TRUE(trace_.scan_trunc);
  EXPECT_EQ(scanned[1].score, 100'000'298);
  EXPECT_EQ(scanned[2].score, 297);

  // A fresh trace, so that the flags and counts below belong to this lookup alone.
  trace_ = {};
  budget_.deadline = QueryDeadline::after(std::chrono::seconds(-1));
  EXPECT_THAT(dict_.lookup_by_ids(ids({"yi"}), 3, &trace_, &budget_), IsEmpty());
  EXPECT_TRUE(trace_.deadline && trace_.truncated);
  EXPECT_EQ(trace_.exact_scan, 0u);
  EXPECT_THAT(dict_.lookup_by_syllables({"yi"}, 3, budget_), IsEmpty());
}

TEST_F(SyllableLookup, FindsWordListsAndTheUsersWordsButNothingHidden) {
  open({{"ni:hao", "你好", 5}, {"ni:hao", "拟好", 7}});
  dict_.set_extension({{"妮好", "ni:hao", 6}, {"你好", "ni:hao", 9}, {"逆号", "ni:hao:wo", 6}}, {});
  ASSERT_TRUE(dict_.disable_system_entry("拟好"));
  // 你好 stands in the dictionary with 5 and in the word list with 9, but comes once, here behind 妮好
  // with 6. 逆号 stays out; its reading ends in wo, which no dictionary entry here has.
  EXPECT_THAT(texts(dict_.lookup_by_ids(ids({"ni", "hao"}), 10)), ElementsAre("妮好", "你好"));

  ASSERT_TRUE(dict_.add_user_entry("泥嚎", "nihao", "ni:hao"));
  EXPECT_THAT(texts(dict_.lookup_by_syllables({"ni", "hao"}, 10)),
              ElementsAre("泥嚎", "你好", "妮好"));
  // The user's word was added without a weight and still takes the only place.
  EXPECT_THAT(texts(dict_.lookup_by_syllables({"ni", "hao"}, 1)), ElementsAre("泥嚎"));
}

class SpanLookup : public SyllableLookup {
 protected:
  bool look_up(size_t begin, size_t end) {
    // The span runs from begin up to but not including end, counted in the three syllables a, b,
    // c.
    return dict_.lookup_exact_span(ids({"a", "b", "c"}), begin, end, limits_, deadline_, &out_,
                                   &stats_);
  }

  // The last number is the one that leaves two of the four words for a in the first test; 100 is
  // out of reach there.
  SpanLookupLimits limits_{100, 100, 100, 2};
  QueryDeadline deadline_;
  SpanLookupStats stats_;
  std::vector<Candidate> out_;
};

TEST_F(SpanLookup, StopsWhenNothingBetterCanFollow) {
  open({{"a", "九", 9},
        {"a", "七", 7},
        {"a", "柒", 7},
        {"a", "三", 3},
        {"a:b:c", "长", 1},
        {"c", "尾", 1}});
  // 柒 weighs as much as 七 but is not examined: two words are enough, and an equal one is no
  // better.
  EXPECT_TRUE(look_up(0, 1));
  EXPECT_THAT(texts(out_), ElementsAre("九", "七"));
  EXPECT_EQ(stats_.scans, 2u);

  EXPECT_TRUE(look_up(0, 2));  // only the beginning of a word
  EXPECT_THAT(out_, IsEmpty());
  // No word begins with b; it occurs only inside a:b:c. The query is counted all the same.
  EXPECT_FALSE(look_up(1, 2));
  EXPECT_EQ(stats_.queries, 3u);
  // An empty span, and below it one that ends past the third syllable, are refused without being
  // counted as queries.
  EXPECT_FALSE(look_up(1, 1));
  EXPECT_FALSE(look_up(2, 4));
  EXPECT_EQ(stats_.queries, 3u);

  std::vector<SpanCandidate> spans;
  dict_.lookup_exact_spans(ids({"a", "b", "c"}), 0, limits_, deadline_, &spans, &stats_);
  // Two words end after a, none after b and one after c, which makes three.
  ASSERT_EQ(spans.size(), 3u);
  EXPECT_EQ(spans[2].end, 3);
  EXPECT_EQ(spans[2].candidate.text, "长");
}

TEST_F(SpanLookup, EndsAtTheLimitsOfTheQuery) {
  open({{"a", "九", 9}, {"a", "七", 7}, {"a", "三", 3}});
  dict_.set_extension({{"九", "a", 12}}, {});
  limits_.per_span = 9;
  limits_.max_results = 2;
  EXPECT_TRUE(look_up(0, 1));
  EXPECT_THAT(texts(out_), ElementsAre("九", "七"));
  // 九 has 9 in the dictionary and 12 in the word list; it comes once, with the higher weight.
  EXPECT_EQ(out_[0].score, 12);
  EXPECT_TRUE(stats_.truncated);
  // The two results allowed are used up: stats_ carries its counts from call to call, so each part
  // below starts with a new one.
  EXPECT_FALSE(look_up(0, 1));

  stats_ = {};
  // The second number bounds the scans: two of the three words are examined, and the result counts
  // as truncated although time was left.
  limits_ = {9, 2, 9, 9};
  EXPECT_TRUE(look_up(0, 1));
  EXPECT_EQ(stats_.scans, 2u);
  EXPECT_TRUE(stats_.truncated && !stats_.deadline_hit);

  stats_ = {};
  deadline_ = QueryDeadline::after(std::chrono::seconds(-1));
  EXPECT_FALSE(look_up(0, 1));
  EXPECT_TRUE(stats_.truncated && stats_.deadline_hit);
}

}  // namespace
}  // namespace mivora
