/*
 * Writes small dictionaries into a test folder and checks them in two ways: byte for byte against
 * a second writing, or by opening them with mivora::Dict and asking for words. The table reader is
 * tested by itself on text held in memory.
 */
#include "resources/make/dict_writer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "engine/dict/dict.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::resources {
namespace {

TEST(WordTable, NamesTheLineThatIsNoWord) {
  std::vector<DictWord> words;
  std::string error;
  // The last line has no line break after it and must still be read.
  ASSERT_TRUE(
      read_word_table("# text, reading, weight\n\n你好\tni:hao\t90\n好\thao\t7", &words, &error));
  ASSERT_EQ(words.size(), 2u);
  EXPECT_EQ(words[0].text, "你好");
  EXPECT_EQ(words[0].code, "ni:hao");
  EXPECT_EQ(words[1].weight, 7);
  // In order: no weight, an empty weight, an empty code, a code in capitals, no word, a letter
  // after the number, and a weight above 2,147,483,647, the most an int32_t holds.
  for (const char* bad : {"你好\tni:hao", "你好\tni:hao\t", "你好\t\t5", "你好\tNI\t5",
                          "\tni:hao\t5", "你好\tni:hao\t5x", "你好\tni:hao\t5000000000"}) {
    // A good line goes first, so that the number in the message has to be counted.
    EXPECT_FALSE(read_word_table(std::string("好\thao\t7\n") + bad, &words, &error)) << bad;
    EXPECT_THAT(error, testing::StartsWith("line 2 ")) << bad;
  }
}

TEST(DictWriter, GivesTheSameBytesForTheSameWords) {
  // 你好 and 拟好 share reading and weight, so only their text can tell them apart. 你好 also comes
  // twice, with 90 and with 10, and the outcome may not hang on which is met first.
  std::vector<DictWord> words = {{"你好", "ni:hao", 90}, {"拟好", "ni:hao", 90},
                                 {"你", "ni", 200},      {"你好", "ni:hao", 10},
                                 {"内河", "nei:he", 90}, {"T恤", "t:xu", 5}};
  const platform::TestFolder folder;
  ASSERT_TRUE(write_pinyin_dict(folder / "a", words));
  std::reverse(words.begin(), words.end());
  ASSERT_TRUE(write_pinyin_dict(folder / "b", words));
  for (const char* ending : {".dict.bin", ".dict.idx", ".topn.bin"}) {
    std::string a;
    std::string b;
    ASSERT_TRUE(platform::read_file(folder / "a" + ending, 1 << 20, &a));
    ASSERT_TRUE(platform::read_file(folder / "b" + ending, 1 << 20, &b));
    EXPECT_EQ(a, b) << ending;
  }
}

TEST(DictWriter, StoresBeginningsWithinLongerWords) {
  const platform::TestFolder folder;
  ASSERT_TRUE(write_pinyin_dict(folder / "a", {{"你", "ni", 200}, {"你好", "ni:hao", 90}}));
  mivora::Dict dict(mivora::UserDictKind::pinyin);
  ASSERT_TRUE(dict.open_dict(folder / "a.dict.bin"));
  // Both "ni" and "你" begin the longer word's strings, so the pool holds just 6 + 6 = 12 bytes of
  // UTF-8.
  EXPECT_EQ(dict.candidate_store().pool_size, std::string("ni:hao你好").size());
  EXPECT_EQ(dict.reverse_lookup("你"), "ni");
  EXPECT_EQ(dict.reverse_lookup("你好"), "ni:hao");
}

TEST(DictWriter, FindsACommonRunByItsInitialsBehindWords) {
  const platform::TestFolder folder;
  ASSERT_TRUE(write_pinyin_dict(folder / "a", {{"全部", "quan:bu", 9000},
                                               {"去吧", "qu:ba", 10'000, true},
                                               {"请把", "qing:ba", 900, true}}));
  mivora::Dict dict(mivora::UserDictKind::pinyin);
  ASSERT_TRUE(dict.open_dict(folder / "a.dict.bin"));
  std::vector<std::string> found;
  for (const auto& word : dict.short_codes().lookup("qb", 9)) found.push_back(word.text);
  // All three have the initials q and b. The run comes second although its 10,000 beats 9000, and
  // the run of 900 is left out although nine places were asked for.
  EXPECT_THAT(found, testing::ElementsAre("全部", "去吧"));
}

}  // namespace
}  // namespace kolva::resources
