/*
 * Checks the learning store through its public functions and through the file it leaves on disk.
 * Most tests record some commits and compare the counts that come back; others write a file by
 * hand, load it and look at what survives. Only the restart test runs the writer thread. The rest
 * call flush or the saving functions themselves, so they need not wait for the delay.
 */
#include "engine/english/english_learning.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::StartsWith;
using Words = std::vector<EnglishLearning::UserWord>;

class EnglishLearningTest : public testing::Test {
 protected:
  std::string file_text() const {
    std::string text;
    EXPECT_TRUE(kolva::platform::read_file(path, UINT64_MAX, &text));
    return text;
  }
  void write(const std::string& text) const {
    ASSERT_TRUE(kolva::platform::write_file_atomically(path, text));
  }
  // Counts the folder's entries, which shows whether a damaged copy is still there.
  size_t files() const {
    std::vector<kolva::platform::DirectoryEntry> entries;
    kolva::platform::list_directory(folder.path(), &entries);
    return entries.size();
  }

  kolva::platform::TestFolder folder;
  // Declared after the folder, because members are initialized in this order and the path is built
  // from it.
  const std::string path = folder / "learning_english.json";
  EnglishLearning learning;
};

TEST_F(EnglishLearningTest, LearnsAWordThatWasKeptTwice) {
  learning.record_kept("GitHub", false);
  EXPECT_FALSE(learning.is_user_word("github"));
  learning.record_kept("GitHub", false);
  EXPECT_EQ(learning.user_word("GITHUB"), "GitHub");
  EXPECT_TRUE(learning.is_user_word_prefix("Git"));
  // Thirty commits stop at the highest count of 20.
  for (int i = 0; i < 30; ++i) learning.record_kept("Gist", false);
  EXPECT_EQ(learning.user_words_with_prefix("gi", 9), (Words{{"Gist", 20}, {"GitHub", 2}}));
  EXPECT_THAT(learning.user_words_with_prefix("gi", 1), SizeIs(1));

  // Too short, an apostrophe, digits, a letter outside ASCII, and spaces: none of these gets a
  // key.
  for (const std::string word : {"ab", "it's", "x86", "naïve", "a b c"}) {
    learning.record_kept(word, false);
    learning.record_kept(word, false);
    EXPECT_FALSE(learning.is_user_word(word)) << word;
  }
}

TEST_F(EnglishLearningTest, KeepingTheLettersTakesBackTheirCorrection) {
  learning.record_kept("teh", false);
  // The first of these takes the single count of the kept "teh" down to 0, which erases it. "Teh"
  // and "teh" share one key.
  for (int i = 0; i < 3; ++i) learning.record_correction("Teh", "the");
  learning.record_correction("teh", "tech");
  EXPECT_EQ(learning.corrections_for("teh"), (Words{{"the", 3}, {"tech", 1}}));
  // Each correction loses one, so "tech" disappears. As a common word, "teh" itself is not
  // counted.
  learning.record_kept("teh", true);
  EXPECT_EQ(learning.corrections_for("teh"), (Words{{"the", 2}}));
  learning.record_kept("teh", false);
  EXPECT_FALSE(learning.is_user_word("teh"));  // the corrections had used up the first time
}

TEST_F(EnglishLearningTest, SurvivesARestart) {
  ASSERT_TRUE(learning.load(path));
  learning.start_writer();
  learning.record_correction("teh", "the");
  learning.record_kept("Kolva", false);
  learning.record_kept("Kolva", false);
  // Writes at once, although the delay after the first change is hardly over.
  learning.stop_writer();
  // Three commits give clock 3. The keys come in alphabetical order.
  EXPECT_THAT(file_text(),
              StartsWith("{\n \"clock\": 3,\n \"corrections\": [\n  {\n   \"count\": 1,"));

  EnglishLearning next;
  ASSERT_TRUE(next.load(path));
  EXPECT_EQ(next.corrections_for("teh"), (Words{{"the", 1}}));
  EXPECT_EQ(next.user_word("kolva"), "Kolva");
  EXPECT_EQ(next.serialize(), file_text());
}

TEST_F(EnglishLearningTest, ReadsWhatIsUsableInAFile) {
  // Only two entries are usable. The corrections are not an array, "none" has no count, "x1y"
  // contains a digit, and the count of "odd" is a string. "Many" is cut to 20, and the negative
  // "last" of "Fine" is read as 0.
  write(R"({"clock": "x", "corrections": {"typed": "teh"}, "user_words": [
    "word", {"text": "Many", "count": 50}, {"text": "none", "count": 0}, {"text": "x1y", "count": 3},
    {"text": "odd", "count": "3"}, {"text": "Fine", "count": 2, "last": -1}]})");
  ASSERT_TRUE(learning.load(path));
  EXPECT_EQ(learning.user_words_with_prefix("", 9), (Words{{"Many", 20}, {"Fine", 2}}));
}

TEST_F(EnglishLearningTest, SetsAFileAsideThatItCannotRead) {
  // The first is valid JSON but not an object, the second breaks off.
  for (const std::string damaged : {"[]", "{\"clock\": 1"}) {
    write(damaged);
    EXPECT_FALSE(learning.load(path));
    // Nothing has changed yet, so flush succeeds without touching the file.
    EXPECT_TRUE(learning.flush());
    EXPECT_EQ(file_text(), damaged);
    learning.record_correction("teh", "the");
    EXPECT_TRUE(learning.flush());
    std::string aside;
    EXPECT_TRUE(kolva::platform::read_file(path + ".damaged", UINT64_MAX, &aside));
    EXPECT_EQ(aside, damaged);
  }
  EXPECT_TRUE(learning.clear_and_save());
  EXPECT_EQ(files(), 1u);
  // The load reset the clock, one correction raised it to 1, and clearing kept it.
  EXPECT_EQ(file_text(),
            "{\n \"clock\": 1,\n \"corrections\": [],\n \"user_words\": [],\n"
            " \"version\": 1\n}");
}

TEST_F(EnglishLearningTest, AFailedWriteIsTriedAgain) {
  // A missing file loads as an empty store, even in a missing folder.
  ASSERT_TRUE(learning.load(folder / "missing/learning_english.json"));
  learning.record_correction("teh", "the");
  EXPECT_FALSE(learning.flush());
  ASSERT_TRUE(kolva::platform::create_directory(folder / "missing"));
  // The failed flush left the change marked as unwritten, so this call tries again without a new
  // commit.
  EXPECT_TRUE(learning.flush());
  EXPECT_TRUE(kolva::platform::file_exists(folder / "missing/learning_english.json"));
}

TEST_F(EnglishLearningTest, ForgetsTheLeastUsedFirst) {
  // Four letters for each number: 0 gives "waaa", 1 "waab" and 27 "wabb".
  const auto word = [](size_t i) {
    return std::string{'w', static_cast<char>('a' + i / 676), static_cast<char>('a' + i / 26 % 26),
                       static_cast<char>('a' + i % 26)};
  };
  learning.record_correction("often", "used");
  learning.record_correction("often", "used");
  // Together with "often" this makes 2001 entries, one over the limit. "often" has a count of 2
  // and stays; of those with 1, "waaa" is the oldest and goes.
  for (size_t i = 0; i < 2000; ++i) learning.record_correction(word(i), "word");
  EXPECT_THAT(learning.corrections_for("often"), SizeIs(1));
  EXPECT_THAT(learning.corrections_for(word(0)), IsEmpty());
  EXPECT_THAT(learning.corrections_for(word(1)), SizeIs(1));
}

TEST_F(EnglishLearningTest, MergesABackup) {
  ASSERT_TRUE(learning.load(path));
  learning.record_correction("teh", "the");
  const std::string backup = R"({"corrections": [{"typed": "teh", "word": "the", "count": 5}],
    "user_words": [{"text": "Kolva", "count": 2}]})";
  EXPECT_TRUE(EnglishLearning::validate_contents(backup));
  uint32_t merged = 0;
  EXPECT_TRUE(learning.merge_contents_and_save(backup, &merged));
  // One count raised from 1 to 5 and one word added. The second merge finds nothing higher or new.
  EXPECT_EQ(merged, 2u);
  EXPECT_EQ(learning.corrections_for("teh"), (Words{{"the", 5}}));
  EXPECT_THAT(file_text(), HasSubstr("Kolva"));
  EXPECT_TRUE(learning.merge_contents_and_save(backup, &merged));
  EXPECT_EQ(merged, 0u);
  EXPECT_FALSE(EnglishLearning::validate_contents("[]"));
  EXPECT_FALSE(learning.merge_contents_and_save("[]", &merged));
}

}  // namespace
}  // namespace mivora
