#include "engine/lexicon/candidate_preference.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/test_folder.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

using testing::IsEmpty;

Candidate word(const std::string& text, const std::string& code, const std::string& syllables) {
  Candidate candidate;
  candidate.text = text;
  candidate.code = code;
  candidate.syllables = syllables;
  return candidate;
}

class CandidatePreferenceTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(store.load(path)); }

  void load(const std::string& text) {
    ASSERT_TRUE(write_user_data_file_atomically(path, text));
    ASSERT_TRUE(store.load(path));
  }
  std::string saved() {
    EXPECT_TRUE(store.save());
    std::string text;
    EXPECT_TRUE(read_user_data_file(path, &text));
    return text;
  }
  void commit_others(int count) {
    for (int i = 0; i < count; ++i) ASSERT_TRUE(store.record(other, "shijie", nullptr));
  }
  size_t listed(const std::string& filter) const {
    size_t total = 0;
    store.query(filter, 0, 100, &total);
    return total;
  }

  kolva::platform::TestFolder folder;
  const std::string path = folder / "learning_pinyin.tsv";
  CandidatePreference store{UserDictKind::pinyin};
  const Candidate hello = word("你好", "nihao", "ni:hao");
  const Candidate other = word("世界", "shijie", "shi:jie");
};

TEST_F(CandidatePreferenceTest, WritesWhatWasCommitted) {
  EXPECT_TRUE(store.record(hello, "nihao", nullptr));
  EXPECT_TRUE(store.record(hello, "nihao", nullptr));
  EXPECT_EQ(saved(), "你好\tnihao\tnihao\t2\t2\tni:hao\t1.9950\t0\n");
}

TEST_F(CandidatePreferenceTest, ASingleChoiceFadesAfter209OtherCommits) {
  ASSERT_TRUE(store.record(hello, "nihao", nullptr));
  commit_others(209);
  EXPECT_EQ(listed("你好"), 1u);
  EXPECT_EQ(store.preferred_candidates("nihao", CandidateSource::pinyin).size(), 1u);
  commit_others(1);
  EXPECT_EQ(listed("你好"), 0u);
  EXPECT_THAT(store.preferred_candidates("nihao", CandidateSource::pinyin), IsEmpty());
  EXPECT_THAT(saved(), testing::Not(testing::HasSubstr("你好")));
  ASSERT_TRUE(store.record(hello, "nihao", nullptr));
  EXPECT_THAT(saved(), testing::HasSubstr("你好\tnihao\tnihao\t1\t212\tni:hao\t1.0000\t0\n"));
}

TEST_F(CandidatePreferenceTest, LearnsOnlyWhatItsFileCanHold) {
  Candidate candidate = hello;
  candidate.source = CandidateSource::english;
  EXPECT_FALSE(store.record(candidate, "nihao", nullptr));
  EXPECT_FALSE(store.record(hello, "ni'hao", nullptr));
  EXPECT_FALSE(store.record(hello, std::string(65, 'a'), nullptr));
  EXPECT_FALSE(store.record(word("你\t好", "nihao", ""), "nihao", nullptr));
  EXPECT_FALSE(store.record(word("你好", "ni hao", ""), "nihao", nullptr));
  EXPECT_FALSE(store.record(word("你好", "nihao", "ni::hao"), "nihao", nullptr));
  candidate = word("你好", "nihao", "");
  candidate.kind = kSentence;
  EXPECT_FALSE(store.record(candidate, "nihao", nullptr));  // a sentence needs its reading
  EXPECT_EQ(store.version(), 1u);                           // the load

  // A restore begins with a check of the store's own text.
  UserDataMergeResult result;
  ASSERT_TRUE(store.record(hello, "nihao", nullptr));
  EXPECT_TRUE(store.merge_contents_and_save("", &result));
}

TEST_F(CandidatePreferenceTest, ReadsOlderLinesAndSkipsBadOnes) {
  const struct {
    const char* line;
    bool loads;
    bool valid;
  } cases[] = {
      {"你好\tnihao\tnihao\t3\t9\tni:hao", true, true},
      {"你好\tnihao\tnihao\t3\t9\tni:hao\t1.5\t0\ts", true, true},
      {"你好\tnihao\tnihao\tx\t9\tni:hao", true, false},
      {"你好\tnihao\tnihao\t3\t0\tni:hao", true, false},
      {"你好\tnihao\tnihao\t3\t9\t\t1.5\t0\ts", true, false},
      {"你好\tnihao\tnihao\t3\t9\tni:hao\t20000.5", false, false},
      {"你好\tnihao\tnihao\t3\t9\tni:hao\t-0.0", false, false},
      {"你好\tnihao\tnihao\t3\t9\tni:hao\tnan", false, false},
      {"你好\tnihao\tnihao\t3\t9\tni:hao\t", false, false},
      {"你好\tnihao\tnihao\t3\t9\tni:hao\t1.5\t-1", false, false},
      {"你好\tnihao\tnihao\t3\t9\tni:hao\t1.5\t0\tss", false, false},
      {"你好\tnihao\tni hao\t3\t9\tni:hao", false, false},
      {"你好\tnihao\tnihao\t3\t9\tNi", false, false},
      {"你好\tnihao\tnihao\t3\t9", false, false},
  };
  for (const auto& c : cases) {
    load(c.line);
    EXPECT_EQ(store.entry_count(), c.loads ? 1u : 0u) << c.line;
    EXPECT_EQ(CandidatePreference::validate_contents(c.line), c.valid) << c.line;
    // Whatever was loaded can be backed up and restored.
    ASSERT_TRUE(store.record(other, "shijie", nullptr));
    EXPECT_TRUE(CandidatePreference::validate_contents(saved())) << c.line;
  }
}

TEST_F(CandidatePreferenceTest, TheSameReadingTypedOtherwiseIsTheSameChoice) {
  ASSERT_TRUE(store.record(hello, "nihao", nullptr));
  CandidatePreferenceReceipt receipt;
  ASSERT_TRUE(store.record(hello, "nh", &receipt));
  EXPECT_EQ(receipt.code, "nihao");
  EXPECT_EQ(store.entry_count(), 1u);
  load(
      "你好\tnihao\tnihao\t1\t100\tni:hao\t1.0000\t0\n"
      "你好\tnh\tnihao\t2\t100\tni:hao\t2.0000\t7\n");
  EXPECT_EQ(store.entry_count(), 1u);
  ASSERT_TRUE(store.record(other, "shijie", nullptr));
  EXPECT_THAT(saved(), testing::StartsWith("你好\tnihao\tnihao\t3\t100\tni:hao\t3.0000\t7\n"));
}

TEST_F(CandidatePreferenceTest, ACommitCanBeTakenBack) {
  CandidatePreferenceReceipt first;
  CandidatePreferenceReceipt second;
  ASSERT_TRUE(store.record(hello, "nihao", &first));
  ASSERT_TRUE(store.record(hello, "nihao", &second));
  EXPECT_FALSE(store.revoke(first));  // committed again since
  EXPECT_TRUE(store.revoke(second));
  EXPECT_EQ(saved(), "你好\tnihao\tnihao\t1\t1\tni:hao\t1.0000\t0\n");
  EXPECT_TRUE(store.revoke(first));
  EXPECT_EQ(store.entry_count(), 0u);
  EXPECT_THAT(store.preferred_candidates("nh", CandidateSource::pinyin), IsEmpty());
  EXPECT_EQ(saved(), "");
  EXPECT_TRUE(store.record(hello, "nihao", nullptr));
  EXPECT_EQ(store.entry_count(), 1u);
}

TEST_F(CandidatePreferenceTest, ForgetsInMemoryAndInTheFile) {
  commit_others(1);
  ASSERT_TRUE(store.record(hello, "nihao", nullptr));
  ASSERT_TRUE(store.record(word("拟好", "nihao", "ni:hao"), "nihao", nullptr));
  EXPECT_FALSE(store.erase({{"你好", "nihaoa"}}));
  EXPECT_TRUE(store.erase({{"拟好", "nihao"}}));
  EXPECT_TRUE(store.erase_code_and_save("zaijian"));
  EXPECT_TRUE(store.dirty());
  EXPECT_TRUE(store.erase_code_and_save("nihao"));
  EXPECT_FALSE(store.dirty());
  EXPECT_EQ(saved(), "世界\tshijie\tshijie\t1\t1\tshi:jie\t1.0000\t0\n");
  EXPECT_FALSE(store.erase_and_save({{"你好", "nihao"}}));
  EXPECT_TRUE(store.clear_and_save());
  EXPECT_EQ(saved(), "");
  EXPECT_EQ(store.entry_count(), 0u);
}

TEST_F(CandidatePreferenceTest, AFrozenStoreStillSaves) {
  ASSERT_TRUE(store.record(hello, "nihao", nullptr));
  store.freeze();
  EXPECT_FALSE(store.record(other, "shijie", nullptr));
  EXPECT_FALSE(store.erase({{"你好", "nihao"}}));
  EXPECT_FALSE(store.clear());
  EXPECT_FALSE(store.clear_and_save());
  EXPECT_THAT(saved(), testing::HasSubstr("你好"));
}

TEST_F(CandidatePreferenceTest, SavesOnceTheLastChangeHasSettled) {
  ASSERT_TRUE(store.record(hello, "nihao", nullptr));
  EXPECT_TRUE(store.save_if_due(3600000));
  EXPECT_TRUE(store.dirty());
  EXPECT_TRUE(store.save_if_due(0));
  EXPECT_FALSE(store.dirty());
}

TEST_F(CandidatePreferenceTest, WhatAnEditorSavedAsUtf16IsReadAndKept) {
  ASSERT_TRUE(store.record(hello, "nihao", nullptr));
  const std::u16string text = kolva::platform::utf8_to_utf16(saved());
  std::string bytes = "\xFF\xFE";
  for (const char16_t unit : text) {
    bytes += static_cast<char>(unit & 0xFF);
    bytes += static_cast<char>(unit >> 8);
  }
  const std::string edited = folder / "edited.tsv";
  ASSERT_TRUE(write_user_data_file_atomically(edited, bytes));
  ASSERT_TRUE(store.load(edited));
  EXPECT_TRUE(store.contains("你好", "nihao"));
  std::string kept;
  EXPECT_TRUE(read_existing_user_data_file(edited + ".damaged", 10000, &kept));
  EXPECT_EQ(kept, bytes);
}

TEST_F(CandidatePreferenceTest, AFailedWriteIsNotForgotten) {
  const std::string gone = folder / "gone";
  ASSERT_TRUE(kolva::platform::create_directory(gone));
  ASSERT_TRUE(store.load(gone + "/learning.tsv"));
  ASSERT_TRUE(store.record(hello, "nihao", nullptr));
  std::filesystem::remove(gone);
  UserDataMergeResult result;
  EXPECT_FALSE(store.save());
  EXPECT_FALSE(store.erase_and_save({{"你好", "nihao"}}));
  EXPECT_FALSE(store.clear_and_save());
  EXPECT_FALSE(store.merge_contents_and_save("", &result));
  EXPECT_TRUE(store.dirty());
  EXPECT_EQ(store.entry_count(), 1u);
}

TEST_F(CandidatePreferenceTest, LearnedCandidatesRiseAboveTheDictionary) {
  load(
      "你好\tnihao\tnihao\t3\t10\tni:hao\t2.5000\t31000000\n"
      "世界\tshijie\tshijie\t1\t10\tshi:jie\t1.0000\t31000000\n"
      "我们走吧\twomenzouba\twomenzouba\t5\t10\two:men:zou:ba\t3.0000\t0\ts\n");
  const auto exact = store.preferred_candidates("nihao", CandidateSource::pinyin);
  ASSERT_EQ(exact.size(), 1u);
  EXPECT_EQ(exact[0].kind, kLearnedWord);
  EXPECT_EQ(exact[0].score, 210010000 + 2500);
  EXPECT_TRUE(exact[0].learned);
  const auto shortened = store.preferred_candidates("nh", CandidateSource::pinyin);
  ASSERT_EQ(shortened.size(), 1u);
  EXPECT_EQ(shortened[0].score, 210010000 + 2500 - 1386);

  // Chosen once: the dictionary's own score decides.
  const auto weak = store.preferred_candidates("sj", CandidateSource::pinyin);
  ASSERT_EQ(weak.size(), 1u);
  EXPECT_EQ(weak[0].score, -1);
  EXPECT_EQ(weak[0].weight, 31000000 - 693147);
  EXPECT_EQ(store.preferred_candidates("shijie", CandidateSource::wubi)[0].score, 210011000);
  EXPECT_THAT(store.preferred_candidates("sj", CandidateSource::wubi), IsEmpty());

  const auto sentence = store.preferred_candidates("womenzouba", CandidateSource::pinyin);
  ASSERT_EQ(sentence.size(), 1u);
  EXPECT_EQ(sentence[0].kind, kSentence);
  EXPECT_EQ(sentence[0].score, 210013000);
}

}  // namespace
}  // namespace mivora
