/*
 * Checks the lexicon on small tables written to a temporary folder, then on the full word file of
 * the test data. The small tables fix exact results, while the full file is used to compare the
 * correction search with a plain walk over all entries. The last test works on the process-wide
 * lexicon and therefore has to undo its changes.
 */
#include "engine/english/english_lexicon.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tuple>

#include "platform/ascii.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

// Gives each test a fresh folder and an empty lexicon, with helpers that reduce results to what
// can be compared.
class EnglishLexiconTest : public testing::Test {
 protected:
  void load(const std::string& rows) {
    ASSERT_TRUE(kolva::platform::write_file_atomically(folder / "words.tsv", rows));
    ASSERT_TRUE(lexicon.load(folder / "words.tsv"));
  }

  static std::vector<std::string> texts(const std::vector<EnglishWord>& words) {
    std::vector<std::string> texts;
    for (const EnglishWord& word : words) texts.push_back(word.text);
    return texts;
  }

  // Asks for up to 9 words of frequency 100 or more, and keeps the cost so that tests can check it
  // beside the order.
  std::vector<std::pair<std::string, float>> corrections(const std::string& typed,
                                                         bool completions) const {
    std::vector<std::pair<std::string, float>> found;
    for (const EnglishWord& word : lexicon.corrections(typed, 9, 100, completions)) {
      found.emplace_back(word.text, word.cost);
    }
    return found;
  }

  // "-" stands for a refusal, which an empty text would not show clearly.
  std::string written(const std::string& key, bool keep_spaces = false) const {
    std::string text;
    return lexicon.sentence_word(key, &text, nullptr, keep_spaces) ? text : "-";
  }

  kolva::platform::TestFolder folder;
  EnglishLexicon lexicon;
};

TEST_F(EnglishLexiconTest, FindsTheWordThenLongerOnesByFrequency) {
  // The rows are out of order and include an upper-case key, a CR LF ending, a fourth column, a
  // line without tabs, an empty key and a number with other characters around it.
  load(
      "Then\tthen\t800\r\nthe\tthe\t90\tmore\nthe\tThe\t95\nthey\tthey\t1200\nbad line\n\tx\t9\n"
      "theory\ttheory\t50\ntea\ttea\t+300x\nthen\tthen\t700\n");
  // "The" (95) and "the" (90) are below 100 but are the typed word itself, so they stay and come
  // first. "theory" (50) is dropped, and "then" appears once although two rows have it.
  EXPECT_THAT(texts(lexicon.lookup("THE", 9, 100, true)),
              ElementsAre("The", "the", "they", "then"));
  EXPECT_THAT(texts(lexicon.lookup("the", 9, 100, false)), ElementsAre("they", "then"));
  EXPECT_THAT(texts(lexicon.lookup("the", 1, 0, true)), ElementsAre("The"));
  EXPECT_EQ(lexicon.lookup("tea", 1, 0, true)[0].frequency, 300);
  EXPECT_THAT(lexicon.lookup("", 9, 0, true), IsEmpty());
  EXPECT_TRUE(lexicon.contains("Tea"));
  EXPECT_FALSE(lexicon.contains("te"));
  EXPECT_TRUE(lexicon.has_prefix("TE"));
  EXPECT_FALSE(lexicon.has_prefix("tex"));
  EXPECT_FALSE(EnglishLexicon().has_prefix(""));
}

TEST_F(EnglishLexiconTest, PrefersWordsOfTheUsersListsInSentences) {
  load(
      "newyork\tnewyork\t900\nnewyork\tnew york\t950\ndont\tdon't\t600\napple\tapple\t400\n"
      "apple\tApple\t300\n");
  // "new york" has the higher frequency, 950 against 900, but is not listed and has a space, so it
  // is passed over.
  EXPECT_EQ(written("newyork"), "newyork");
  EXPECT_EQ(written("apple"), "apple");
  EXPECT_EQ(written("dont"), "-");

  // " " yields no key and is dropped, "unknown" is not in the lexicon and becomes a new word, and
  // "Apple" is marked as listed.
  lexicon.extend({{"New York", 500}, {" ", 1}}, {{"Apple", 350}, {"unknown", 5}});
  EXPECT_EQ(written("newyork"), "NewYork");
  EXPECT_EQ(written("newyork", true), "New York");
  // Being listed decides here: "Apple" wins with 350 against the 400 of the unlisted "apple".
  EXPECT_EQ(written("apple"), "Apple");
  EXPECT_EQ(written("unknown"), "unknown");
  int32_t weight = 0;
  EXPECT_TRUE(lexicon.sentence_word("apple", nullptr, &weight, false));
  EXPECT_EQ(weight, 350);
}

TEST(EnglishTypingCost, KnowsTheKeyboard) {
  // All costs are multiples of a quarter, which a float holds exactly, so they can be compared for
  // equality. A wrong first letter costs more: "rhe" takes 1.0 where "thr" takes 0.5.
  const std::tuple<const char*, const char*, float> cases[] = {
      {"teh", "the", 0.75F},   {"thr", "the", 0.5F},  {"thw", "the", 0.5F},
      {"rhe", "the", 1.0F},    {"tha", "the", 1.0F},  {"zorld", "world", 1.5F},
      {"helo", "hello", 0.5F}, {"thee", "the", 0.5F}, {"hello", "hello", 0.0F},
      {"hel", "hello", 1.5F},  {"xthe", "the", 1.5F}, {"he", "the", 1.5F},
  };
  for (const auto& [typed, word, cost] : cases) {
    EXPECT_EQ(english_typing_cost(typed, word, false), cost) << typed << " for " << word;
  }
  EXPECT_EQ(english_typing_cost("hel", "hello", true), 0);
}

TEST_F(EnglishLexiconTest, CorrectsSlipsOfTheFingers) {
  load(
      "the\tthe\t5000\nthen\tthen\t800\nthey\tthey\t1200\ntea\ttea\t300\ntech\ttech\t200\n"
      "dont\tdon't\t600\ntehx\tteh-x\t999\nrare\trare\t50\n");
  EXPECT_THAT(corrections("teh", false),
              ElementsAre(Pair("the", 0.75F), Pair("tea", 1.0F), Pair("tech", 1.0F)));
  // The order follows english_rank, not cost alone: "they" has 12 - 3.75 = 8.25 and "then" 8 -
  // 3.75 = 4.25, while the cheaper "tea" has 3 - 3 = 0.
  EXPECT_THAT(corrections("Teh", true),
              ElementsAre(Pair("the", 0.75F), Pair("they", 1.25F), Pair("then", 1.25F),
                          Pair("tea", 1.0F), Pair("tech", 1.0F)));
  // The typed letters are compared with the key "dont", while the result carries the text with its
  // apostrophe.
  EXPECT_THAT(corrections("dpnt", false), ElementsAre(Pair("don't", 0.5F)));
  EXPECT_THAT(corrections("dont", true), IsEmpty());
  EXPECT_THAT(corrections("rsre", false), IsEmpty());
  EXPECT_THAT(corrections("te", true), IsEmpty());
  EXPECT_THAT(corrections("te1", true), IsEmpty());
  // By frequency alone this list word would win: even at cost 1 its rank would be 90 - 3 = 87,
  // against 47.75 for "the".
  lexicon.extend({{"tfh", 9000}}, {});
  EXPECT_EQ(corrections("teh", false).front().first, "the");
}

// The search leaves out most of the lexicon; comparing every word must find the same.
TEST_F(EnglishLexiconTest, MissesNoCorrectionInTheWholeLexicon) {
  ASSERT_TRUE(lexicon.load(KOLVA_TEST_DATA "/english.words.tsv"));
  for (const std::string typed : {"wrold", "definately"}) {
    const float limit = english_correction_limit(typed.size());
    size_t close = 0;
    for (const EnglishLexicon::Entry& entry : lexicon.entries()) {
      std::string letters = kolva::platform::ascii_lower(entry.text);
      std::erase(letters, '\'');
      const float cost = english_typing_cost(typed, entry.key, false);
      // Counts words within the limit whose text, apart from apostrophes, is just the letters of
      // the key. A cost of 0 is the typed word itself and no correction.
      close += letters == entry.key && cost > 0 && cost <= limit ? 1 : 0;
    }
    // Without a close word the comparison below could pass by finding nothing on both sides.
    EXPECT_GT(close, 0u) << typed;
    std::vector<EnglishWord> words = lexicon.corrections(typed, 100000, 0, false);
    EXPECT_EQ(words.size(), close) << typed;
  }
  EXPECT_EQ(lexicon.corrections("teh", 1, 300, false).at(0).text, "the");
}

TEST(SharedEnglishLexicon, TakesTheWordsOfTheUsersListsAndLetsThemGo) {
  // Must come before the first use of the shared lexicon, which reads its folder only once.
  set_data_dir(KOLVA_TEST_DATA);
  const auto builtin = EnglishLexicon::builtin();
  ASSERT_TRUE(builtin);
  EXPECT_EQ(EnglishLexicon::shared(), builtin);
  EnglishLexicon::set_extension({{"Kolvaword", 500}}, {});
  EXPECT_TRUE(EnglishLexicon::shared()->contains("kolvaword"));
  EXPECT_FALSE(EnglishLexicon::builtin()->contains("kolvaword"));
  EnglishLexicon::set_extension({}, {});
  // Empty lists make no copy, so even the pointer is the same again.
  EXPECT_EQ(EnglishLexicon::shared(), builtin);
  set_data_dir("");
}

}  // namespace
}  // namespace mivora
