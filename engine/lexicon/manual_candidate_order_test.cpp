/*
 * Checks the user's fixed candidate orders, from the text of a file up to a saved store. The first
 * three tests use only the static parser and checks, on text or orders built in memory. The last
 * two work with files in a test folder: they load first, since changes are refused before that,
 * then change an order and read files back to compare the bytes.
 */
#include "engine/lexicon/manual_candidate_order.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/test_folder.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

const std::string kHeader = "# kolva-candidate-order format=1\n";
const ManualCandidateOrderEntry kHello{"你好", "nihao", "ni:hao"};
const ManualCandidateOrderEntry kGirl{"女孩", "nvhai", "nv:hai"};

TEST(ManualCandidateOrder, ReadsAWholeFileOrNothing) {
  // Positions count from 1 without a gap for each typed code, though lines of other codes may
  // stand between: nh has 1 and 2 around the line of a. "01" reads as 1, while a sign or a
  // trailing blank fails. The same text and code may come twice only with different syllables.
  const struct {
    const char* lines;
    bool valid;
  } cases[] = {
      {"", true},
      {"nh\t你好\tnihao\tni:hao\t1\na\t啊\ta\t\t01\r\nnh\t女孩\tnvhai\t\t2\n", true},
      {"nh\t你好\tnihao\tni:hao\t2\n", false},
      {"nh\t你好\tnihao\t\t1\nnh\t女孩\tnvhai\t\t3\n", false},
      {"nh\t你好\tnihao\t\t0\n", false},
      {"nh\t你好\tnihao\t\t+1\n", false},
      {"nh\t你好\tnihao\t\t1 \n", false},
      {"nh\t你好\tnihao\t\t\n", false},
      {"nh\t你好\tnihao\t\t1\t\n", false},
      {"nh\t你好\tnihao\t1\n", false},
      {"nh\t你好\tnihao\t\t1\nnh\t你好\tnihao\t\t2\n", false},
      {"nh\t你好\tnihao\t\t1\nnh\t你好\tnihao\tni:hao\t2\n", true},
      {"NH\t你好\tnihao\t\t1\n", false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ManualCandidateOrder::validate_contents(kHeader + c.lines, UserDictKind::pinyin),
              c.valid)
        << c.lines;
  }
  EXPECT_TRUE(ManualCandidateOrder::validate_contents("", UserDictKind::pinyin));
  EXPECT_FALSE(ManualCandidateOrder::validate_contents(" " + kHeader, UserDictKind::pinyin));
  // Five letters fit the pinyin limit of 64 and exceed the wubi limit of 4.
  const std::string five = kHeader + "wqvbx\t你好\twqvb\t\t1\n";
  EXPECT_TRUE(ManualCandidateOrder::validate_contents(five, UserDictKind::pinyin));
  EXPECT_FALSE(ManualCandidateOrder::validate_contents(five, UserDictKind::wubi));
}

TEST(ManualCandidateOrder, PunctuationInAFileIsDropped) {
  ManualCandidateOrder::Orders orders;
  ASSERT_TRUE(ManualCandidateOrder::parse_contents(
      kHeader + "a\t，\tdou\t\t1\nnh\t，\tdou\t\t1\nnh\t你好\tnihao\tni:hao\t2\n",
      UserDictKind::pinyin, &orders));
  // The comma at position 1 counts for the numbering and is dropped, so the word from position 2
  // comes first. The code a had nothing else and leaves no empty list behind.
  EXPECT_EQ(orders, (ManualCandidateOrder::Orders{{"nh", {kHello}}}));
}

TEST(ManualCandidateOrder, HoldsAHundredThousandEntries) {
  ManualCandidateOrder::Orders orders;
  // 6250 codes with 16 entries each make exactly 100000, the most allowed in all, with each code
  // at its own limit too.
  for (int code = 0; code < 6250; ++code) {
    std::string letters;
    // Base 26 with the lowest digit first: 27 becomes "bba". Three letters can name 17576 codes,
    // enough to keep 6250 apart.
    for (int rest = code; letters.size() < 3; rest /= 26)
      letters += static_cast<char>('a' + rest % 26);
    for (int i = 0; i < 16; ++i) {
      orders[letters].push_back({"好", "hao", std::string(1, static_cast<char>('a' + i))});
    }
  }
  EXPECT_TRUE(ManualCandidateOrder::validate_orders(orders, UserDictKind::pinyin));
  orders["zzzz"] = {kHello};
  EXPECT_FALSE(ManualCandidateOrder::validate_orders(orders, UserDictKind::pinyin));
}

TEST(ManualCandidateOrder, TheVersionFollowsTheContents) {
  const kolva::platform::TestFolder folder;
  const std::string path = folder / "candidate_order_pinyin.tsv";
  ManualCandidateOrder order(UserDictKind::pinyin);
  EXPECT_FALSE(order.replace_and_save("nh", {kHello}));  // not loaded yet
  ASSERT_TRUE(order.load(path));
  EXPECT_EQ(order.version(), 3746613945962168697u);
  ASSERT_TRUE(order.replace_and_save("nh", {kHello}));
  EXPECT_EQ(order.version(), 8435701450578467522u);

  bool mismatch = false;
  EXPECT_FALSE(order.replace_and_save_if_version("nh", {kGirl}, 1, &mismatch));
  EXPECT_TRUE(mismatch);
  // The version is right and the code is not, so the call fails with the flag set back to false.
  EXPECT_FALSE(order.replace_and_save_if_version("n h", {kGirl}, order.version(), &mismatch));
  EXPECT_FALSE(mismatch);
  EXPECT_THAT(order.entries_for("nh"), testing::ElementsAre(kHello));
  EXPECT_TRUE(order.replace_and_save_if_version("nh", {kGirl, kHello}, order.version(), &mismatch));
  EXPECT_TRUE(order.replace_and_save("a", {{"啊", "a", ""}}));
  EXPECT_FALSE(order.replace_and_save("a", {{"，", "a", ""}}));
  EXPECT_FALSE(order.replace_and_save("a", {kHello, kHello}));
  EXPECT_TRUE(order.contains("nh", "你好", "nihao", "ni:hao"));
  EXPECT_FALSE(order.contains("nh", "你好", "nihao", ""));

  std::string text;
  ASSERT_TRUE(read_user_data_file(path, &text));
  // Codes come out sorted, a before nh, although nh was set first.
  EXPECT_EQ(text,
            kHeader + "a\t啊\ta\t\t1\nnh\t女孩\tnvhai\tnv:hai\t1\nnh\t你好\tnihao\tni:hao\t2\n");
  EXPECT_TRUE(order.replace_and_save("a", {}));
  EXPECT_TRUE(order.replace_and_save("nh", {}));
  // With both orders removed the text is that of the empty store again, and so is its hash.
  EXPECT_EQ(order.version(), 3746613945962168697u);
}

TEST(ManualCandidateOrder, OfADamagedFileTheReadableLinesCountAndACopyIsKept) {
  kolva::platform::TestFolder folder;
  const std::string path = folder / "order.tsv";
  const std::string good = "nh\t你好\tnihao\tni:hao\t1\n";
  // One path serves all four rounds: no header, an unreadable line, a byte order mark before the
  // header, and no header with a bad position.
  for (const std::string& damaged : {good, kHeader + "bad line\n" + good,
                                     "\xEF\xBB\xBF" + kHeader + good, good + "a\t啊\ta\t\t7x\n"}) {
    ManualCandidateOrder order(UserDictKind::pinyin);
    write_user_data_file_atomically(path, damaged);
    ASSERT_TRUE(order.load(path));
    EXPECT_THAT(order.entries_for("nh"), testing::ElementsAre(kHello)) << damaged;
    EXPECT_TRUE(order.replace_and_save("a", {{"啊", "a", ""}}));
  }
  std::string kept;
  EXPECT_TRUE(read_existing_user_data_file(path + ".damaged", 1000, &kept));
  // The first copy must still hold the first round's bytes, as later rounds get names of their
  // own.
  EXPECT_EQ(kept, good);
  EXPECT_TRUE(read_existing_user_data_file(path + ".damaged-4", 1000, &kept));
}

}  // namespace
}  // namespace mivora
