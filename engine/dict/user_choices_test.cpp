/*
 * Checks how learned words, an order fixed by hand and hidden entries change a list of candidates.
 * The fixture opens a small dictionary with its user files in a test folder, and its helpers send
 * copies of the same two offered candidates through the preferences or the manual order. The last
 * two tests turn to the version number, the reverse lookup and the place of the wubi user file.
 */
#include <gmock/gmock.h>

#include "engine/dict/dict.h"
#include "platform/data_folders.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The code is the reading without colons, shijie for shi:jie. The manual order compares text, code
// and reading, so all three must fit the entries in the tests.
Candidate word(const std::string& text, const std::string& syllables, int32_t score) {
  Candidate made;
  made.text = text;
  made.syllables = syllables;
  made.code = syllables;
  std::erase(made.code, ':');
  made.score = score;
  return made;
}

std::vector<std::string> texts(const std::vector<Candidate>& candidates) {
  std::vector<std::string> all;
  for (const Candidate& candidate : candidates) all.push_back(candidate.text);
  return all;
}

class UserChoices : public testing::Test {
 protected:
  // Only the dictionary is written beforehand; loading the user's files has to succeed although
  // nothing has been put into them.
  void SetUp() override {
    ASSERT_TRUE(kolva::resources::write_dict_file(
        folder_ / "x.dict.bin",
        {{"shi:jie", "世界", 900}, {"shi:jie", "时节", 50}, {"shi", "是", 9}}));
    ASSERT_TRUE(dict_.open(folder_ / "x.dict.bin", folder_ / "user.tsv"));
    ASSERT_TRUE(dict_.load_candidate_preferences(folder_ / "learned.tsv"));
    ASSERT_TRUE(dict_.load_manual_candidate_order(folder_ / "order.tsv"));
    ASSERT_TRUE(dict_.load_disabled_system_entries(folder_ / "disabled.tsv"));
  }
  // Records the choice under the input shijie, the same that prefer asks for. No receipt is
  // wanted, as nothing is revoked.
  void learn(const std::string& text, const std::string& syllables, int times = 1) {
    while (times-- > 0) {
      dict_.record_candidate_preference(word(text, syllables, 0), "shijie", nullptr);
    }
  }
  // Takes the list by value, so each call starts again from the unchanged offered_.
  std::vector<std::string> prefer(std::vector<Candidate> candidates, bool keep_unavailable = false,
                                  int limit = 9) {
    dict_.apply_candidate_preferences("shijie", CandidateSource::pinyin, &candidates, limit,
                                      keep_unavailable);
    return texts(candidates);
  }
  std::vector<Candidate> order(std::vector<Candidate> candidates, int limit = 9) {
    dict_.apply_manual_candidate_order("shijie", CandidateSource::pinyin, &candidates, limit, "sj");
    return candidates;
  }

  kolva::platform::TestFolder folder_;
  Dict dict_{UserDictKind::pinyin};
  // The scores lie 1'000'000 apart, less than the 1'500'000 of one boost, so learning the second
  // candidate is enough to turn them round.
  const std::vector<Candidate> offered_ = {word("世界", "shi:jie", 101'000'000),
                                           word("师姐", "shi:jie", 100'000'000)};
};

TEST_F(UserChoices, LearnedCandidatesMoveUpOrJoinTheList) {
  learn("师姐", "shi:jie", 3);
  EXPECT_THAT(prefer(offered_), ElementsAre("师姐", "世界"));
  learn("时节", "shi:jie", 3);
  // 时节 was not offered but is in the dictionary, so it joins; its place is left open here.
  EXPECT_THAT(prefer(offered_), testing::UnorderedElementsAre("师姐", "世界", "时节"));
  ASSERT_TRUE(dict_.disable_system_entry("时节"));
  EXPECT_THAT(prefer(offered_), ElementsAre("师姐", "世界"));
  // The cut comes after the sort: the one place goes to the learned word, not to the one offered
  // first.
  EXPECT_THAT(prefer(offered_, false, 1), ElementsAre("师姐"));
  // With a limit of 0 nothing is applied, not even the cut.
  EXPECT_THAT(prefer(offered_, false, 0), ElementsAre("世界", "师姐"));
}

TEST_F(UserChoices, ALearnedWordThatIsGoneStaysLastOrGoes) {
  // 失界 is in no source, so it is dropped unless unavailable words are kept; then its score of 1
  // puts it last.
  learn("失界", "shi:jie", 3);
  EXPECT_THAT(prefer(offered_), ElementsAre("世界", "师姐"));
  EXPECT_THAT(prefer(offered_, true), ElementsAre("世界", "师姐", "失界"));
  dict_.set_extension({}, {"失界"});  // its word list was switched off
  EXPECT_THAT(prefer(offered_, true), ElementsAre("世界", "师姐"));
  // Back in a word list, the word is available again without keep_unavailable.
  dict_.set_extension({{"失界", "shi:jie", 7}}, {});
  EXPECT_THAT(prefer(offered_), testing::Contains("失界"));
}

TEST_F(UserChoices, TheOrderFixedByHandComesFirst) {
  ASSERT_TRUE(dict_.add_user_entry("使节", "shijie", "shi:jie"));
  // One entry for each case: a user word that was not offered, an offered candidate, a system word
  // that was not offered, and a word that does not exist.
  ASSERT_TRUE(
      dict_.replace_manual_candidate_order_and_save("shijie", {{"使节", "shijie", "shi:jie"},
                                                               {"师姐", "shijie", "shi:jie"},
                                                               {"时节", "shijie", "shi:jie"},
                                                               {"无此", "shijie", "shi:jie"}}));
  const auto ordered = order(offered_);
  EXPECT_THAT(texts(ordered), ElementsAre("使节", "师姐", "时节", "世界"));
  EXPECT_EQ(ordered[0].kind, kUserWord);
  EXPECT_TRUE(ordered[2].pinned);
  EXPECT_EQ(ordered[2].input_code, "sj");
  EXPECT_FALSE(ordered[3].pinned);
  // Pinned candidates count towards the limit, so 世界 and even the pinned 时节 fall away.
  EXPECT_THAT(texts(order(offered_, 2)), ElementsAre("使节", "师姐"));

  ASSERT_TRUE(dict_.disable_system_entry("时节"));
  // The order still names 时节, but hiding wins over pinning.
  EXPECT_THAT(texts(order(offered_)), ElementsAre("使节", "师姐", "世界"));
  EXPECT_FALSE(
      dict_.can_resolve_manual_candidate({"时节", "shijie", "shi:jie"}, CandidateSource::pinyin));
  // The user's own word can still be resolved, since hiding concerns system words.
  EXPECT_TRUE(
      dict_.can_resolve_manual_candidate({"使节", "shijie", "shi:jie"}, CandidateSource::pinyin));
}

TEST_F(UserChoices, AnyChangeOfWordsChangesTheVersion) {
  const uint64_t before = dict_.user_dict_version();
  // Even an empty call counts as a change, because the generation goes up each time.
  dict_.set_extension({}, {});
  const uint64_t after = dict_.user_dict_version();
  EXPECT_NE(before, after);
  ASSERT_TRUE(dict_.add_user_entry("使节", "shijie", "shi:jie"));
  EXPECT_NE(dict_.user_dict_version(), after);
  // A user word gives its code, a system word its reading with colons.
  EXPECT_EQ(dict_.reverse_lookup("使节"), "shijie");
  EXPECT_EQ(dict_.reverse_lookup("世界"), "shi:jie");
  EXPECT_EQ(dict_.reverse_lookup("无此"), "");
  // Three entries of the dictionary and the user word begin with shi.
  EXPECT_EQ(dict_.count("shi"), 4);
}

TEST_F(UserChoices, WubiWordsLieInTheirOwnFileOfTheDataFolder) {
  // The setting outlives this test's objects, so it is emptied again below; otherwise later tests
  // would see this folder.
  set_user_data_dir(folder_.path());
  {
    Dict wubi(UserDictKind::wubi);
    // The empty path makes the store choose its file from the kind and the data folder.
    ASSERT_TRUE(wubi.load_user_dict(""));
    ASSERT_TRUE(wubi.add_user_entry_and_save("中国", "khlg", ""));
  }
  set_user_data_dir("");
  EXPECT_TRUE(kolva::platform::file_exists(folder_ / "user_wubi.tsv"));
}

}  // namespace
}  // namespace mivora
