/*
 * Checks the user's words against real files in a temporary folder: which lines are read, when
 * changes reach memory and disk, and how typed letters are found and scored. The fixture loads a
 * text into its lexicon, and results are compared with exact file contents or with scores worked
 * out from the bonuses. Its stats and budget last for a whole test, so counts add up over the
 * lookups until the test resets them.
 */
#include "engine/lexicon/user_lexicon.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/query_trace.h"
#include "platform/test_folder.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::string contents(const std::string& path) {
  std::string text;
  EXPECT_TRUE(read_existing_user_data_file(path, UINT64_MAX, &text));
  return text;
}

std::vector<std::string> texts(const std::vector<Candidate>& candidates) {
  std::vector<std::string> texts;
  for (const Candidate& candidate : candidates) texts.push_back(candidate.text);
  return texts;
}

class UserLexiconTest : public testing::Test {
 protected:
  // A failed ASSERT leaves only this helper; the calling test goes on with whatever was loaded
  // before.
  void load(const std::string& text) {
    ASSERT_TRUE(write_user_data_file_atomically(path, text));
    ASSERT_TRUE(lexicon.load(path));
  }
  std::vector<Candidate> prefix(const std::string& typed) {
    return lexicon.lookup_prefix(typed, 10, budget, nullptr, &stats);
  }
  std::vector<Candidate> indexed(const std::string& typed, int32_t limit = 10) {
    return lexicon.lookup_indexed(typed, limit, budget, nullptr, &stats);
  }

  kolva::platform::TestFolder folder;
  const std::string path = folder / "user_pinyin.tsv";
  UserLexicon lexicon{UserDictKind::pinyin};
  QueryBudget budget;
  UserLookupStats stats;
};

TEST_F(UserLexiconTest, ReadsWhatItCanAndKeepsTheRestOut) {
  const struct {
    const char* line;
    bool usable;
  } cases[] = {
      {"你好\tnihao\t1", true},
      {"你好\tnihao\t+3\tni:hao  \r", true},
      {"你好\tnihao\t99999999999", true},
      {"你好\tnihao", false},
      {"你好\tnihao\t1\tni:hao\t", false},
      {"你好\tnihao\t0", false},
      {"你好\tnihao\t-1", false},
      {"你好\tnihao\t1 ", false},
      {"你好\tNihao\t1", false},
      {"你好\tnihao\t1\tni:ha", false},  // the syllables spell another code
  };
  for (const auto& c : cases) {
    // The second line is good in each case, so a count of 1 shows that a bad line is skipped
    // without losing its neighbour. validate_contents gets the first line alone.
    load(std::string(c.line) + "\n世界\tshijie\t1\n");
    EXPECT_EQ(lexicon.entry_count(), c.usable ? 2u : 1u) << c.line;
    EXPECT_EQ(UserLexicon::validate_contents(c.line, UserDictKind::pinyin), c.usable) << c.line;
  }
  // Mere punctuation is no word, but no fault either.
  load("，\tdouhao\t1\n");
  EXPECT_EQ(lexicon.entry_count(), 0u);
  EXPECT_TRUE(UserLexicon::validate_contents("，\tdouhao\t1\n", UserDictKind::pinyin));
}

TEST_F(UserLexiconTest, AMissingFileIsEmptyAndAFolderFails) {
  EXPECT_TRUE(lexicon.load(folder / "none.tsv"));
  EXPECT_TRUE(lexicon.add_entry("北京", "beijing", ""));
  // The failed load must keep both the words and the path of the one before, as the save below
  // still writes none.tsv. The syllables bei:jing come from the code, as none were given.
  EXPECT_FALSE(lexicon.load(folder.path()));
  EXPECT_TRUE(lexicon.contains_text("北京"));
  EXPECT_TRUE(lexicon.save());
  EXPECT_EQ(contents(folder / "none.tsv"), "北京\tbeijing\t1\tbei:jing\n");
}

TEST_F(UserLexiconTest, RepeatedLinesAreOneWordWithTheLargerFrequency) {
  // The repeats do not make the word newer: it keeps the place of its first line. The last
  // frequency exceeds an int32_t and is held at the largest one, 2147483647.
  load("你好\tnihao\t2\n世界\tshijie\t1\n你好\tnihao\t5\n你好\tnihao\t99999999999\n");
  size_t total = 0;
  const auto rows = lexicon.query_entries("", 0, 10, &total);
  ASSERT_EQ(total, 2u);
  EXPECT_EQ(rows[0].text, "世界");  // the newer of the two
  EXPECT_EQ(rows[1].frequency, 2147483647);
}

TEST_F(UserLexiconTest, SavingChangesWriteTheFileBeforeTheyCount) {
  load("");
  EXPECT_TRUE(lexicon.add_entry_and_save("你好", "nihao", "ni:hao"));
  EXPECT_TRUE(lexicon.add_entry_and_save("世界", "shijie", "shi:jie"));
  const uint64_t version = lexicon.version();
  // The word is there already: success, but no new version. add_entry, which does not save,
  // answers false for the same word.
  EXPECT_TRUE(lexicon.add_entry_and_save("你好", "nihao", "ni:hao"));
  EXPECT_EQ(lexicon.version(), version);
  EXPECT_FALSE(lexicon.add_entry("你好", "nihao", ""));
  EXPECT_FALSE(lexicon.add_entry_and_save("你好", "nihaox", ""));
  EXPECT_FALSE(lexicon.add_entry_and_save("，。", "nihao", ""));
  EXPECT_EQ(contents(path), "你好\tnihao\t1\tni:hao\n世界\tshijie\t1\tshi:jie\n");

  EXPECT_FALSE(lexicon.replace_entry_and_save("你好", "nihao", "世界", "shijie", ""));
  EXPECT_FALSE(lexicon.replace_entry_and_save("再见", "zaijian", "再会", "zaihui", ""));
  EXPECT_TRUE(lexicon.replace_entry_and_save("你好", "nihao", "您好", "ninhao", "nin:hao"));
  // Deleting is all or nothing. "Ninhao" matches no code because of its capital letter, so 世界 must
  // stay too, and the next call can still delete it.
  EXPECT_FALSE(lexicon.delete_entries_and_save({{"世界", "shijie"}, {"您好", "Ninhao"}}));
  EXPECT_TRUE(lexicon.delete_entries_and_save({{"世界", "shijie"}}));
  EXPECT_EQ(contents(path), "您好\tninhao\t1\tnin:hao\n");
}

TEST_F(UserLexiconTest, AFailedWriteChangesNothingAndASaveIsTriedAgain) {
  const std::string gone = folder / "gone";
  ASSERT_TRUE(kolva::platform::create_directory(gone));
  ASSERT_TRUE(lexicon.load(gone + "/user.tsv"));
  ASSERT_TRUE(lexicon.add_entry("你好", "nihao", "ni:hao"));
  std::filesystem::remove(gone);
  const uint64_t version = lexicon.version();
  EXPECT_FALSE(lexicon.add_entry_and_save("世界", "shijie", "shi:jie"));
  EXPECT_FALSE(lexicon.delete_entries_and_save({{"你好", "nihao"}}));
  EXPECT_FALSE(lexicon.save());
  EXPECT_EQ(lexicon.version(), version);
  EXPECT_EQ(lexicon.entry_count(), 1u);
  ASSERT_TRUE(kolva::platform::create_directory(gone));
  // The failed save must leave the change marked as unsaved, or this one would have nothing to
  // write.
  EXPECT_TRUE(lexicon.save());
  EXPECT_EQ(contents(gone + "/user.tsv"), "你好\tnihao\t1\tni:hao\n");
}

TEST_F(UserLexiconTest, AnImportReplacesAllWordsOrNone) {
  load("你好\tnihao\t1\n");
  const std::string other = folder / "other.tsv";
  // The syllables zai:jian do not spell zaijia, and that one line makes the whole import fail,
  // though the first is good.
  write_user_data_file_atomically(other, "世界\tshijie\t4\n再见\tzaijia\t1\tzai:jian\n");
  EXPECT_FALSE(lexicon.import_file(other));
  EXPECT_FALSE(lexicon.import_file(folder / "none.tsv"));
  EXPECT_TRUE(lexicon.contains_text("你好"));
  write_user_data_file_atomically(other, "世界\tshijie\t4\n");
  EXPECT_TRUE(lexicon.import_file(other));
  EXPECT_FALSE(lexicon.contains_text("你好"));
  EXPECT_EQ(contents(path), "世界\tshijie\t4\n");
}

TEST_F(UserLexiconTest, ARestoredFileIsMergedIn) {
  load("你好\tnihao\t1\tni:hao\n世界\tshijie\t1\tshi:jie\n");
  UserDataMergeResult result;
  // A word that is there with another frequency counts as added and moves to the end, as the
  // newest. The line with the code "?" is skipped and does not fail the merge.
  ASSERT_TRUE(lexicon.merge_contents_and_save("你好\tnihao\t7\tni:hao\n坏\t?\t1\n", &result));
  EXPECT_EQ(result.added, 1u);
  EXPECT_EQ(result.skipped, 1u);
  EXPECT_EQ(contents(path), "世界\tshijie\t1\tshi:jie\n你好\tnihao\t7\tni:hao\n");
  EXPECT_EQ(lexicon.lookup_exact("nihao", 1, budget, nullptr, &stats).size(), 1u);
}

TEST_F(UserLexiconTest, ListsNewestFirstPageByPage) {
  load("你好\tnihao\t1\tni:hao\n您好\tninhao\t1\n世界\tshijie\t1\n");
  size_t total = 0;
  // The filter also matches in the middle, here of nihao and ninhao. 您好 is newer and comes first,
  // so offset 1 leaves 你好, while `total` counts both.
  const auto page = lexicon.query_entries("hao", 1, 5, &total);
  EXPECT_EQ(total, 2u);
  ASSERT_EQ(page.size(), 1u);
  EXPECT_EQ(page[0].text, "你好");
  EXPECT_THAT(lexicon.query_entries("", 0, 0, &total), IsEmpty());
  EXPECT_EQ(total, 3u);
  EXPECT_THAT(lexicon.query_entries("", 3, 1, nullptr), IsEmpty());
  EXPECT_THAT(lexicon.query_entries("好", 0, 9, nullptr, true), IsEmpty());
  EXPECT_EQ(lexicon.query_entries("你好", 0, 9, nullptr, true).size(), 1u);
  EXPECT_EQ(lexicon.reverse_lookup("您好"), "ninhao");
  EXPECT_TRUE(lexicon.contains_candidate("你好", "", "ni:hao"));
  EXPECT_FALSE(lexicon.contains_candidate_identity("你好", "nihao", ""));
}

TEST_F(UserLexiconTest, ScoresRiseWithTheLettersTyped) {
  load("你好\tnihao\t1\tni:hao\n");
  // Each score ends in 1001: frequency 1 and 1000 for the newest word. The rest is the bonus:
  // whole code, one letter missing, half typed (5 <= 2 * 3), and 4000 for fewer than three
  // letters.
  const std::pair<const char*, int32_t> scores[] = {
      {"nihao", 200001001}, {"niha", 801001}, {"nih", 161001}, {"ni", 5001}};
  for (const auto& [typed, score] : scores) {
    const auto found = prefix(typed);
    ASSERT_EQ(found.size(), 1u) << typed;
    EXPECT_EQ(found[0].score, score) << typed;
    EXPECT_EQ(found[0].kind, kUserWord);
  }
  load("中华人民\tzhonghuarenmin\t1\tzhong:hua:ren:min\n");
  const auto abbreviated = indexed("zhhrm");
  ASSERT_EQ(abbreviated.size(), 1u);
  EXPECT_EQ(abbreviated[0].score, 120001001);
  for (const char* typed : {"zhonghrm", "zhonghuarm", "zhuarm", "zhrm", "zhonghuaren"}) {
    EXPECT_EQ(indexed(typed).size(), 1u) << typed;
  }
  EXPECT_EQ(prefix("zhonghuar").size(), 1u);  // longer than the prefixes in the index
  EXPECT_EQ(lexicon.count_prefix("zhonghuar", nullptr), 1);
  // The 's' sorts after the 'r' of the stored code, so the search runs past the last word.
  EXPECT_THAT(prefix("zhonghuas"), IsEmpty());
}

TEST_F(UserLexiconTest, AWordTypedWithBareInitialsNeedsItsWholeCode) {
  load("你好\tnih\t1\tni:h\n");
  EXPECT_THAT(prefix("ni"), IsEmpty());
  EXPECT_EQ(stats.scanned, 0u);
  EXPECT_EQ(lexicon.lookup_exact("nih", 9, budget, nullptr, &stats).size(), 1u);
}

TEST_F(UserLexiconTest, ADoubledLetterIsForgiven) {
  load("你好\tnihao\t1\n");
  EXPECT_THAT(texts(indexed("nnihao")), ElementsAre("你好"));
}

TEST_F(UserLexiconTest, OneCandidateForEachText) {
  // Both hang and ha begin with the input. The exact code wins with its bonus of 200000000, and
  // hang must not add a second 行.
  load("行\txing\t1\n行\thang\t1\n行\tha\t900\n");
  const auto found = indexed("ha");
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].code, "ha");
}

TEST_F(UserLexiconTest, LookupsStopAtTheBudget) {
  load("你好\tnihao\t1\n你\tni\t1\n泥\tni\t1\n");
  QueryTrace trace;
  budget.user_scan_limit = 1;
  EXPECT_EQ(prefix("ni").size(), 1u);
  EXPECT_TRUE(stats.truncated && stats.scan_truncated);
  // The lookup above used up the limit of 1, as both share `stats`, so nothing is left although
  // two words have this code.
  EXPECT_THAT(lexicon.lookup_exact("ni", 9, budget, &trace, &stats), IsEmpty());
  EXPECT_TRUE(trace.truncated && trace.scan_trunc);
  EXPECT_EQ(trace.user_scan, 1u);

  stats = {};
  budget = {};
  budget.deadline = QueryDeadline::after(std::chrono::seconds(-1));
  EXPECT_THAT(indexed("ni"), IsEmpty());
  EXPECT_TRUE(stats.deadline_passed && stats.truncated && !stats.scan_truncated);
}

TEST(UserLexiconWubi, CodesAreNotCheckedAgainstPinyin) {
  const kolva::platform::TestFolder folder;
  UserLexicon lexicon(UserDictKind::wubi);
  ASSERT_TRUE(lexicon.load(folder / "user_wubi.tsv"));
  EXPECT_TRUE(lexicon.add_entry("你好", "wqvb", ""));
  UserLookupStats stats;
  // One letter is missing, yet a wubi word gets the distant bonus of 4000 where a pinyin word
  // would get 800000.
  const auto found = lexicon.lookup_prefix("wqv", 9, {}, nullptr, &stats);
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].score, 4000 + 1 + 1000);
}

}  // namespace
}  // namespace mivora
