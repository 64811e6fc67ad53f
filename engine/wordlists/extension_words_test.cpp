/*
 * Runs three lists through collecting and deduplication together, so that repeats occur across
 * lists as well as inside one.
 */
#include "engine/wordlists/extension_words.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

TEST(ExtensionWords, TheHeaviestOfEqualWordsStays) {
  ResolvedWordList first;
  first.words = {{"行", "xing", "tf", 100}, {"你好", "ni:hao", "", 500}, {"好", "", "vb", 100}};
  ResolvedWordList second;
  second.words = {{"行", "hang", "", 100}, {"你好", "ni:hao", "", 1000}};
  ResolvedWordList english;
  english.language = WordListLanguage::en;
  english.words = {{"b", "", "", 400}, {"a", "", "", 400}};
  english.existing_words = {{"a", "", "", 300}, {"a", "", "", 350}};
  ExtensionWords words;
  for (const auto* list : {&first, &second, &english}) collect_extension_words(*list, &words);
  deduplicate_extension_words(&words);

  // Five entries went in, one without pinyin. "你好" with weights 500 and 1000 becomes one, but "行"
  // stays twice because "hang" and "xing" are different codes.
  ASSERT_EQ(words.pinyin_words.size(), 3u);
  EXPECT_EQ(words.pinyin_words[0].text, "你好");
  EXPECT_EQ(words.pinyin_words[0].weight, 1000);
  EXPECT_EQ(words.pinyin_words[1].code, "hang");
  EXPECT_EQ(words.pinyin_words[2].code, "xing");
  ASSERT_EQ(words.wubi_words.size(), 2u);
  // Words are sorted by the bytes of their text before their code, so "好" with "vb" stands before
  // "行" with "tf".
  EXPECT_EQ(words.wubi_words[0].code, "vb");
  using English = std::vector<std::pair<std::string, int32_t>>;
  EXPECT_EQ(words.english_words, (English{{"a", 400}, {"b", 400}}));
  EXPECT_EQ(words.english_existing_words, (English{{"a", 350}}));
}

}  // namespace
}  // namespace mivora
