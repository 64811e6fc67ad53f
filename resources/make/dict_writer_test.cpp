#include "resources/make/dict_writer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace kolva::resources {
namespace {

TEST(WordTable, NamesTheLineThatIsNoWord) {
  std::vector<DictWord> words;
  std::string error;
  ASSERT_TRUE(
      read_word_table("# text, reading, weight\n\n你好\tni:hao\t90\n好\thao\t7", &words, &error));
  ASSERT_EQ(words.size(), 2u);
  EXPECT_EQ(words[0].text, "你好");
  EXPECT_EQ(words[0].code, "ni:hao");
  EXPECT_EQ(words[1].weight, 7);
  for (const char* bad : {"你好\tni:hao", "你好\tni:hao\t", "你好\t\t5", "你好\tNI\t5",
                          "\tni:hao\t5", "你好\tni:hao\t5x", "你好\tni:hao\t5000000000"}) {
    EXPECT_FALSE(read_word_table(std::string("好\thao\t7\n") + bad, &words, &error)) << bad;
    EXPECT_THAT(error, testing::StartsWith("line 2 ")) << bad;
  }
}

}  // namespace
}  // namespace kolva::resources
