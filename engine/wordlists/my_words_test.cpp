/*
 * Checks how typed lines become words: which part is the word, how its pinyin is cleaned and
 * split, and which problem is named when they do not fit. It also fixes both size limits at their
 * exact edge.
 */
#include "engine/wordlists/my_words.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

TEST(MyWords, KnowsItsLists) {
  EXPECT_TRUE(is_my_word_list_id("my-zh"));
  EXPECT_TRUE(is_my_word_list_id("my-en"));
  // The comparison is exact: capitals, a trailing blank or a mere prefix do not match.
  for (const char* id : {"MY-ZH", "my-zh ", "my-", ""}) EXPECT_FALSE(is_my_word_list_id(id));
}

TEST(MyWords, ReadsAWordAndItsPinyin) {
  using Problem = MyWordProblem;
  // Where the problem is found before the pinyin is fitted, as with extra text, the expected
  // reading is empty; where the fitting itself fails, the reading stays and only the syllables are
  // empty.
  const struct {
    const char* line;
    const char* text;
    const char* reading;
    const char* syllables;
    Problem problem;
  } cases[] = {
      {"　你好　 ", "你好", "", "", Problem::none},
      {"你好 nǐ hǎo", "你好", "ni hao", "ni:hao", Problem::none},
      {"你好 ni3hao3", "你好", "nihao", "ni:hao", Problem::none},
      {"你好 'NI-hao'", "你好", "ni hao", "ni:hao", Problem::none},
      {"你好 ni hao 520", "你好", "ni hao", "ni:hao", Problem::none},
      {"绿 lǜ", "绿", "lv", "lv", Problem::none},
      {"南京 nan jing", "南京", "nan jing", "nan:jing", Problem::none},
      {"，。", "，。", "", "", Problem::none},
      {"你好 世界", "你好", "", "", Problem::extra_text},
      {"你好 ni0 hao", "你好", "", "", Problem::extra_text},
      {"卡拉OK", "卡拉OK", "", "", Problem::mixed},
      {"nǐ hǎo", "nǐ hǎo", "", "", Problem::not_text},
      {"你好 xyz", "你好", "xyz", "", Problem::not_pinyin},
      {"你好 ni", "你好", "ni", "", Problem::syllable_count},
      {"你好 nihaoma", "你好", "nihaoma", "", Problem::syllable_count},
  };
  for (const auto& c : cases) {
    std::vector<MyWordLine> lines;
    ASSERT_TRUE(parse_my_words(c.line, &lines));
    ASSERT_EQ(lines.size(), 1u) << c.line;
    EXPECT_EQ(lines[0].text, c.text) << c.line;
    EXPECT_EQ(lines[0].reading, c.reading) << c.line;
    EXPECT_EQ(lines[0].syllables, c.syllables) << c.line;
    EXPECT_EQ(lines[0].problem, c.problem) << c.line;
    // Holds even for "nǐ hǎo", whose marked vowels are not ASCII.
    EXPECT_EQ(lines[0].language, WordListLanguage::zh);
  }
}

TEST(MyWords, CountsEveryLineButTakesAHundredWords) {
  std::vector<MyWordLine> lines;
  ASSERT_TRUE(parse_my_words("\n# remark\ngood  morning\n", &lines));
  ASSERT_EQ(lines.size(), 1u);
  // The blank line and the remark give no entry but are counted, and the two blanks inside the
  // phrase shrink to one.
  EXPECT_EQ(lines[0].line, 3u);
  EXPECT_EQ(lines[0].text, "good morning");
  EXPECT_EQ(lines[0].language, WordListLanguage::en);

  std::string box;
  // Puts 100 words on 200 lines, which shows that blank lines do not use up the limit; the "a"
  // added below is word 101.
  for (int i = 0; i < 100; ++i) box += "a\n\n";
  EXPECT_TRUE(parse_my_words(box, &lines));
  EXPECT_EQ(lines.size(), 100u);
  EXPECT_FALSE(parse_my_words(box + "a", &lines));
  EXPECT_TRUE(lines.empty());
  // A single line, so only the limit of bytes is at work: 32768 still passes, one more does not.
  EXPECT_TRUE(parse_my_words(std::string(32768, 'a'), &lines));
  EXPECT_FALSE(parse_my_words(std::string(32769, 'a'), &lines));
}

}  // namespace
}  // namespace mivora
