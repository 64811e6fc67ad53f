/*
 * Checks the stored form of a resolved word list: that writing and loading give the same words
 * back, and which damaged headers and lines the parser refuses, repairs or skips. Whole contents
 * are compared as text, so the tests also pin down the order of the tab-separated fields.
 */
#include "engine/wordlists/word_list.h"

#include <gtest/gtest.h>

#include "platform/test_folder.h"

namespace mivora {
namespace {

TEST(WordList, AChineseListReadsBackAsItWas) {
  ResolvedWordList list;
  // A tab or line break would split the header line, so both come back as spaces.
  list.name = "a\tb\nc";
  list.words = {{"你好", "ni:hao", "", 2000, false},
                {"世界", "shi:jie", "anlw", -5, true},
                {"好", "", "vb", 100, false}};
  list.read = 9;
  const kolva::platform::TestFolder folder;
  ASSERT_TRUE(write_word_list(folder / "a.tsv", list));
  ResolvedWordList back;
  ASSERT_TRUE(load_word_list(folder / "a.tsv", &back));
  EXPECT_EQ(word_list_contents(back),
            "# kolva-wordlist format=1\n# language=zh\n# name=a b c\n"
            "你好\tni:hao\t\t2000\t\n世界\tshi:jie\tanlw\t-5\tg\n好\t\tvb\t100\t\n");
  // The 9 set above is not stored, while the other counts are worked out anew from the three
  // words.
  EXPECT_EQ(back.read, 0u);
  EXPECT_EQ(back.added, 3u);
  EXPECT_EQ(back.pinyin, 2u);
  EXPECT_EQ(back.wubi, 2u);
  EXPECT_EQ(back.guessed, 1u);
  // A failed load must also clear what the list held before.
  EXPECT_FALSE(load_word_list(folder / "none.tsv", &back));
  EXPECT_TRUE(back.words.empty());
}

TEST(WordList, AnEnglishListKeepsKnownWordsApart) {
  const std::string text =
      "# kolva-wordlist format=1\n# language=en\n# name=\nhello\t400\n# existing=good day\t300\n";
  ResolvedWordList list;
  ASSERT_TRUE(parse_word_list_contents(text, &list));
  ASSERT_EQ(list.words.size(), 1u);
  ASSERT_EQ(list.existing_words.size(), 1u);
  EXPECT_EQ(list.existing_words[0].text, "good day");
  EXPECT_EQ(word_list_contents(list), text);
}

TEST(WordList, BadLinesAreSkippedAndABadHeaderIsRefused) {
  ResolvedWordList list;
  for (const char* text :
       {"", "# kolva-wordlist format=2\n", "\xEF\xBB\xBF# kolva-wordlist format=1\n"}) {
    EXPECT_FALSE(parse_word_list_contents(text, &list)) << text;
  }
  // Three lines survive: 一 with "12x" read as 12, 二 with weight 0 and a capital G that does not
  // mark a guess, and 三, which loses the reading "3" but keeps its wubi code. 四 has no usable
  // code, 五 has no weight field, and the last text is a punctuation mark.
  ASSERT_TRUE(parse_word_list_contents(
      "# kolva-wordlist format=1\r\n# existing=hello\t1\n"
      "一\tyi\t\t12x\n二\ter\t\tx\tG\n三\t3\tdg\t1\tg\n四\t4\t4\t1\t\n五\twu\t\n，\tdou\t\t1\t\n",
      &list));
  ASSERT_EQ(list.words.size(), 3u);
  EXPECT_EQ(list.words[0].weight, 12);
  EXPECT_EQ(list.words[1].weight, 0);
  EXPECT_FALSE(list.words[1].guessed);
  EXPECT_EQ(list.words[2].syllables, "");
  EXPECT_EQ(list.words[2].wubi, "dg");
  EXPECT_TRUE(list.existing_words.empty());
}

}  // namespace
}  // namespace mivora
