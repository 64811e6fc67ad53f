/*
 * Runs the store against a file in a test folder and compares three things: the return values, the
 * set in memory and the bytes on disk. Most cases load a path first, because without one the store
 * has nowhere to write; the filter and listing cases work in memory alone.
 */
#include "engine/lexicon/disabled_system_lexicon.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/test_folder.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

class DisabledSystemLexiconTest : public testing::Test {
 protected:
  // Reads the file afresh, so a check sees what was written and not what the store holds. A file
  // that does not exist yet reads as empty text.
  std::string contents() {
    std::string text;
    EXPECT_TRUE(read_user_data_file(path, &text));
    return text;
  }

  kolva::platform::TestFolder folder;
  // Built from folder, which therefore has to be declared before it.
  const std::string path = folder / "disabled_pinyin.tsv";
  DisabledSystemLexicon store{UserDictKind::pinyin};
};

TEST_F(DisabledSystemLexiconTest, LoadsLenientlyAndChecksStrictly) {
  // Three lines: a usable one ending in CR LF, an empty one and a control character. Loading keeps
  // the first; the strict check fails on the third alone.
  const std::string text = "你好\r\n\n\x01\n";
  ASSERT_TRUE(write_user_data_file_atomically(path, text));
  ASSERT_TRUE(store.load(path));
  EXPECT_EQ(store.entry_count(), 1u);
  EXPECT_TRUE(store.contains("你好"));
  EXPECT_FALSE(DisabledSystemLexicon::validate_contents(text));
  EXPECT_TRUE(DisabledSystemLexicon::validate_contents("你好\r\n\n"));
}

TEST_F(DisabledSystemLexiconTest, ChangesCountOnceAndReachTheFile) {
  // Before a load there is no path: save() finds nothing it can write and succeeds, while a saving
  // change fails.
  EXPECT_TRUE(store.save());
  EXPECT_FALSE(store.disable_and_save("你好"));  // not loaded yet
  ASSERT_TRUE(store.load(path));
  EXPECT_FALSE(store.disable(""));
  EXPECT_FALSE(store.disable(std::string(256, 'a')));
  const uint64_t version = store.version();
  EXPECT_TRUE(store.disable("世界"));
  EXPECT_TRUE(store.disable("世界"));
  EXPECT_EQ(store.version(), version + 1);
  // The change to 世界 is still in memory only.
  EXPECT_EQ(contents(), "");
  EXPECT_TRUE(store.disable_and_save("一"));  // writes the earlier change too
  // Byte order puts 一 (E4 B8 80) before 世 (E4 B8 96).
  EXPECT_EQ(contents(), "一\n世界\n");
  EXPECT_TRUE(store.restore_and_save("你好"));
  EXPECT_TRUE(store.restore("一"));
  EXPECT_TRUE(store.save());
  EXPECT_EQ(contents(), "世界\n");
  EXPECT_TRUE(store.restore_and_save("世界"));
  EXPECT_EQ(contents(), "");
  EXPECT_TRUE(store.empty());
}

TEST_F(DisabledSystemLexiconTest, HidesSystemCandidatesOnly) {
  ASSERT_TRUE(store.disable("你好"));
  std::vector<Candidate> candidates(6);
  for (Candidate& candidate : candidates) candidate.text = "你好";
  candidates[1].kind = kUserWord;
  candidates[2].source = CandidateSource::symbol;
  candidates[3].source = CandidateSource::other;
  candidates[4].kind = kLearnedWord;
  candidates[5].text = "您好";
  store.filter(&candidates);
  // Entries 0 and 4, the plain and the learned one, are taken out. Entries 1 to 3 stay for their
  // kind or source and entry 5 for its text, which moves to index 3.
  ASSERT_EQ(candidates.size(), 4u);
  EXPECT_EQ(candidates[0].kind, kUserWord);
  EXPECT_EQ(candidates[3].text, "您好");
}

TEST_F(DisabledSystemLexiconTest, ListsByBytes) {
  for (const char* text : {"c", "a", "b"}) ASSERT_TRUE(store.disable(text));
  size_t total = 0;
  const auto page = store.query("", 0, 2, &total);
  EXPECT_EQ(total, 3u);
  ASSERT_EQ(page.size(), 2u);
  EXPECT_EQ(page[1].text, "b");
  EXPECT_EQ(page[1].frequency, 1);
  // An offset equal to the number of matches gives an empty page.
  EXPECT_THAT(store.query("", 3, 2, nullptr), testing::IsEmpty());
}

TEST_F(DisabledSystemLexiconTest, ARestoredFileIsUnited) {
  ASSERT_TRUE(store.load(path));
  ASSERT_TRUE(store.disable("世界"));
  UserDataMergeResult result;
  ASSERT_TRUE(store.merge_contents_and_save("世界\n\x02\n一\n", &result));
  // 世界 was already disabled but still counts as added; the control character is the one skipped.
  EXPECT_EQ(result.added, 2u);
  EXPECT_EQ(result.skipped, 1u);
  EXPECT_EQ(contents(), "一\n世界\n");
  EXPECT_EQ(store.entry_count(), 2u);
}

}  // namespace
}  // namespace mivora
