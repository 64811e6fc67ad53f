/*
 * Checks the merge rules on texts in memory, without stores or files. Each case states the exact
 * merged text along with the counts of added and skipped lines, so a changed rule shows up in one
 * of the three. The last case covers a current text that is refused.
 */
#include "engine/lexicon/lexicon_merge.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

// Written out in full, so a change to the format line makes the order cases fail.
const std::string kHeader = "# kolva-candidate-order format=1\n";

UserDataMergeResult merge(LexiconResource resource, const std::string& current,
                          const std::string& restored, UserDictKind kind = UserDictKind::pinyin) {
  UserDataMergeResult result;
  EXPECT_TRUE(merge_lexicon_resource_contents(resource, kind, current, restored, &result));
  return result;
}

void expect(const UserDataMergeResult& result, const std::string& contents, uint64_t added,
            uint64_t skipped) {
  EXPECT_EQ(result.contents, contents);
  EXPECT_EQ(result.added, added);
  EXPECT_EQ(result.skipped, skipped);
}

// Both 你好 lines are accepted in turn, which gives 2 added, and the later one with 7 remains. The
// two lines for 坏 and the punctuation line are the 3 skipped. 世界 comes first because the replaced
// word gives up its place.
TEST(LexiconMerge, RestoredWordsWinAndMoveToTheEnd) {
  expect(merge(LexiconResource::user_lexicon, "你好\tnihao\t1\n世界\tshijie\t1\n",
               "你好\tnihao\t5\n坏\thuai\t0\n坏\thuaix\t1\n，\tdou\t1\n你好\tnihao\t7\n"),
         "世界\tshijie\t1\n你好\tnihao\t7\n", 2, 3);
}

TEST(LexiconMerge, EmptyLinesWithSeveralCarriageReturnsAreEmpty) {
  for (const LexiconResource resource :
       {LexiconResource::user_lexicon, LexiconResource::candidate_preference}) {
    // Such lines are neither added nor skipped.
    expect(merge(resource, "", "\r\r\n\r\n"), "", 0, 0);
  }
}

TEST(LexiconMerge, LearnedChoicesKeepTheLargerCountAndTheLaterClock) {
  // 你好 keeps count 5 from the current text and takes clock 300 and the remaining fields from the
  // restored one. The output is sorted by code: a, b, nihao.
  expect(
      merge(LexiconResource::candidate_preference,
            "你好\tnihao\tnihao\t5\t100\tni:hao\t2.0000\t0\n世界\tb\tb\t1\t1\t\n",
            "你好\tnihao\tnihao\t2\t300\tni:hao\t1.5000\t7\n一\ta\ta\t1\t1\t\n，\ta\ta\t1\t1\t\n"),
      "一\ta\ta\t1\t1\t\n世界\tb\tb\t1\t1\t\n你好\tnihao\tnihao\t5\t300\tni:hao\t1.5000\t7\n", 2,
      1);
}

TEST(LexiconMerge, ARestoredOrderReplacesTheOneOfItsCode) {
  const std::string current =
      kHeader + "a\t啊\ta\t\t1\nnh\t你好\tnihao\t\t1\nnh\t女孩\tnvhai\t\t2\n";
  // For nh, positions 5 and 9 become 1 and 2, and both current entries go. Skipped are the
  // repeated 内涵, position 17, the punctuation text and the line with four fields. Code a is not in
  // the restored text and stays.
  expect(merge(LexiconResource::manual_candidate_order, current,
               kHeader + "nh\t年后\tnianhou\t\t5\nnh\t内涵\tneihan\t\t9\nnh\t内涵\tneihan\t\t10\n"
                         "nh\t你好\tnihao\t\t17\nb\t，\tb\t\t1\nb\t不\tb\t1\n"),
         kHeader + "a\t啊\ta\t\t1\nnh\t年后\tnianhou\t\t1\nnh\t内涵\tneihan\t\t2\n", 2, 4);
  // Without a header both lines are skipped and the current orders remain.
  expect(merge(LexiconResource::manual_candidate_order, current, "nh\t年后\tnianhou\t\t1\nx\n"),
         current, 0, 2);
}

TEST(LexiconMerge, TooManyOrdersOfOneCodeAreSkipped) {
  std::string restored = kHeader;
  for (int i = 0; i < 17; ++i) {
    // Codes run from a to q, so no entry is a duplicate and the 17th fails on the limit alone. The
    // repeated position 1 does no harm, because positions are counted anew.
    restored += std::string("a\t啊\t") + static_cast<char>('a' + i) + "\t\t1\n";
  }
  const UserDataMergeResult result =
      merge(LexiconResource::manual_candidate_order, "", restored, UserDictKind::wubi);
  EXPECT_EQ(result.added, 16u);
  EXPECT_EQ(result.skipped, 1u);
}

TEST(LexiconMerge, ABadCurrentTextIsRefused) {
  for (const auto resource :
       {LexiconResource::user_lexicon, LexiconResource::candidate_preference,
        LexiconResource::disabled_system_lexicon, LexiconResource::manual_candidate_order}) {
    UserDataMergeResult result;
    // A marker value: finding 9 afterwards shows that the refused merge left the result alone.
    result.added = 9;
    EXPECT_FALSE(
        merge_lexicon_resource_contents(resource, UserDictKind::pinyin, "\x01\n", "", &result));
    EXPECT_EQ(result.added, 9u);
  }
}

}  // namespace
}  // namespace mivora
