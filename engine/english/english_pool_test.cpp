/*
 * Builds pools from a table of eight words and checks which texts come out and in what order. The
 * order follows from the frequencies in the table and the cost of each correction, so changing
 * either can change the expected lists. Settings not assigned here are the defaults of the
 * configuration.
 */
#include "engine/english/english_pool.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/english/english_learning.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using testing::ElementsAre;

class EnglishPoolTest : public testing::Test {
 protected:
  void SetUp() override {
    // The folder need only last until the rows are loaded, since the lexicon keeps them in memory.
    const kolva::platform::TestFolder folder;
    ASSERT_TRUE(kolva::platform::write_file_atomically(
        folder / "words.tsv",
        "the\tthe\t747\nthen\tthen\t600\ntea\ttea\t480\ntech\ttech\t440\nteh\tteh\t120\n"
        "hello\thello\t500\nhelp\thelp\t520\niphone\tiPhone\t450\n"));
    ASSERT_TRUE(lexicon.load(folder / "words.tsv"));
  }

  // Also stores the preferred correction in `preferred`, which therefore belongs to the latest
  // call.
  std::vector<std::string> pool(const std::string& typed, const EnglishLearning* store = nullptr) {
    EnglishPool pool = build_english_pool(lexicon, store, typed, english, 9);
    preferred = pool.preferred_correction;
    std::vector<std::string> texts;
    for (EnglishWord& word : pool.words) texts.push_back(std::move(word.text));
    return texts;
  }

  EnglishLexicon lexicon;
  EnglishLearning learning;
  Config::EnglishConfig english;
  std::string preferred;
};

TEST(MatchTypedCase, FollowsTheTypedLetters) {
  const struct {
    const char* typed;
    const char* word;
    const char* shown;
  } cases[] = {{"Hel", "hello", "Hello"}, {"HEL", "hello", "HELLO"},   {"H", "hello", "Hello"},
               {"hEL", "hello", "hello"}, {"iph", "iPhone", "iPhone"}, {"IPH", "iPhone", "IPHONE"},
               {"", "hello", "hello"}};
  for (const auto& c : cases) EXPECT_EQ(match_typed_case(c.typed, c.word), c.shown) << c.typed;
}

TEST_F(EnglishPoolTest, OffersWordsThatBeginWithTheLetters) {
  EXPECT_THAT(pool("Hel"), ElementsAre("Help", "Hello"));
  learning.record_kept("Helium", false);
  learning.record_kept("Helium", false);
  learning.record_kept("hel", false);
  learning.record_kept("hel", false);
  // "hel" is exactly what was typed and leads. With a count of 2, "Helium" has frequency 470 and
  // rank 4.7, behind "help" with 5.2 and "hello" with 5.0.
  EXPECT_THAT(pool("hel", &learning), ElementsAre("hel", "help", "hello", "Helium"));
}

TEST_F(EnglishPoolTest, ARareWordGivesWayToCorrections) {
  EXPECT_THAT(pool("teh"), ElementsAre("the", "tea"));
  english.correction = false;
  EXPECT_THAT(pool("teh"), ElementsAre("teh"));
  english.correction = true;
  EXPECT_THAT(pool("the"), ElementsAre("the", "then"));  // a real word needs none
}

TEST_F(EnglishPoolTest, ACorrectionAcceptedTwiceStays) {
  learning.record_correction("teh", "tech");
  // Accepted once, "tech" rises from 4.4 - 3 = 1.4 to 2.9 and passes "tea" with 1.8, but not "the"
  // with 7.47 - 2.25 = 5.22.
  EXPECT_THAT(pool("teh", &learning), ElementsAre("the", "tech"));
  EXPECT_EQ(preferred, "");
  english.correction_count = 1;
  EXPECT_THAT(pool("teh", &learning), ElementsAre("the"));
  learning.record_correction("teh", "tech");
  // With room for one word, rank alone would still choose "the"; the second acceptance moves
  // "tech" into its place.
  EXPECT_THAT(pool("Teh", &learning), ElementsAre("Tech"));
  EXPECT_EQ(preferred, "Tech");

  // One that the keyboard does not explain.
  learning.record_correction("xyz", "hello");
  EXPECT_THAT(pool("xyz", &learning), ElementsAre("hello"));
}

}  // namespace
}  // namespace mivora
