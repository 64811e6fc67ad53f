// People type while the settings application changes and saves their words.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "engine/lexicon/candidate_preference.h"
#include "engine/lexicon/disabled_system_lexicon.h"
#include "engine/lexicon/manual_candidate_order.h"
#include "engine/lexicon/user_lexicon.h"
#include "platform/test_folder.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

constexpr int kTypists = 4;
constexpr int kChanges = 40;

std::string letters(int number) {
  return {static_cast<char>('a' + number / 26), static_cast<char>('a' + number % 26)};
}

size_t line_count(const std::string& path) {
  std::string text;
  EXPECT_TRUE(read_user_data_file(path, &text));
  return static_cast<size_t>(std::count(text.begin(), text.end(), '\n'));
}

TEST(UserStoresThreads, NothingIsLostWhileOthersTypeAndSave) {
  const kolva::platform::TestFolder folder;
  UserLexicon words(UserDictKind::wubi);
  CandidatePreference learned(UserDictKind::wubi);
  ManualCandidateOrder order(UserDictKind::wubi);
  DisabledSystemLexicon disabled(UserDictKind::wubi);
  ASSERT_TRUE(words.load(folder / "words"));
  ASSERT_TRUE(learned.load(folder / "learned"));
  ASSERT_TRUE(order.load(folder / "order"));
  ASSERT_TRUE(disabled.load(folder / "disabled"));

  std::atomic<bool> done{false};
  std::vector<std::thread> typists;
  for (int typist = 0; typist < kTypists; ++typist) {
    typists.emplace_back([&, typist] {
      for (int round = 0; round < kChanges || !done; ++round) {
        UserLookupStats stats;
        std::vector<Candidate> found =
            words.lookup_indexed(letters(round % kChanges), 9, {}, nullptr, &stats);
        disabled.filter(&found);
        order.entries_for("aa");
        learned.preferred_candidates("aa", CandidateSource::wubi);
        if (round >= kChanges) {
          std::this_thread::yield();
          continue;
        }
        Candidate candidate;
        candidate.text = "词" + letters(typist) + letters(round);
        candidate.code = "aa";
        candidate.source = CandidateSource::wubi;
        EXPECT_TRUE(learned.record(candidate, "aa", nullptr));
        EXPECT_TRUE(learned.record(candidate, "aa", nullptr));
      }
    });
  }
  for (int change = 0; change < kChanges; ++change) {
    const std::string code = letters(change);
    EXPECT_TRUE(words.add_entry("字" + code, code, ""));
    EXPECT_TRUE(words.save());
    EXPECT_TRUE(words.add_entry_and_save("句" + code, code, ""));
    EXPECT_TRUE(learned.save());
    EXPECT_TRUE(order.replace_and_save(code, {{"字", code, ""}}));
    EXPECT_TRUE(disabled.disable_and_save("禁" + code));
  }
  done = true;
  for (std::thread& typist : typists) typist.join();
  EXPECT_TRUE(learned.save());

  EXPECT_EQ(line_count(folder / "words"), 2u * kChanges);
  EXPECT_EQ(line_count(folder / "learned"), size_t{kTypists} * kChanges);
  EXPECT_EQ(line_count(folder / "order"), 1u + kChanges);
  EXPECT_EQ(line_count(folder / "disabled"), size_t{kChanges});
  std::string text;
  ASSERT_TRUE(read_user_data_file(folder / "words", &text));
  EXPECT_TRUE(UserLexicon::validate_contents(text, UserDictKind::wubi));
  ASSERT_TRUE(read_user_data_file(folder / "learned", &text));
  EXPECT_TRUE(CandidatePreference::validate_contents(text));
}

}  // namespace
}  // namespace mivora
