/*
 * Runs the service on a small generated data folder and checks what its sessions answer to keys,
 * mode switches, new settings, old candidate lists, damaged dictionaries and plugin questions, and
 * what becomes of the user's own words. A test starts the service through the fixture, feeds it
 * with `press` or `type`, and reads the outcome from the results or from `user_data()`. Which word
 * stands first follows from the weights in `make_test_data`, so a change there changes what is
 * expected here.
 */
#include "service/session_manager.h"

#include <fstream>

#include "formats/key_event.h"
#include "service/test_service.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

class SessionManagerTest : public kvb::ServiceTest {
 protected:
  static uint32_t flags(const StatusResult& result) { return result.ime_status.flags; }
};

TEST_F(SessionManagerTest, AnswersNobodyWithoutASession) {
  SessionManager& sessions = start();
  const uint32_t session = sessions.create_session(0);
  sessions.destroy_session(session);
  const ProcessKeyResult result = press(sessions, session, 'N');
  EXPECT_EQ(result.status, IPCStatus::invalid_session);
  EXPECT_EQ(result.result, ProcessResult::rejected);
  EXPECT_EQ(sessions.toggle_chinese(session).status, IPCStatus::invalid_session);
  EXPECT_FALSE(sessions.set_context(session, "", 0));
  EXPECT_EQ(SessionManager().create_session(0), 0u);  // nothing loaded
  // Ids go on counting: the destroyed one is not handed out again, and the refused calls above
  // used up none.
  EXPECT_EQ(sessions.create_session(0), session + 1);
}

TEST_F(SessionManagerTest, SharesModesBetweenSessions) {
  SessionManager& sessions = start();
  const uint32_t one = sessions.create_session(0);
  const uint32_t other = sessions.create_session(0);
  EXPECT_EQ(flags(sessions.get_ime_status(one)), kDefaultStatusFlags);

  // `press` sends the release as well, with no other key between, and that makes it a tap. The
  // other session is asked, since the modes belong to all of them.
  press(sessions, one, kVkLeftShift);  // a tap: English
  EXPECT_FALSE(flags(sessions.get_ime_status(other)) & kStatusChinese);
  press(sessions, one, 190, kControlModifier);  // marks in English mean Chinese again
  // Masking with both flags and comparing with one checks two things at once: Chinese is on, and
  // Chinese punctuation is off.
  EXPECT_EQ(flags(sessions.get_ime_status(other)) & (kStatusChinese | kStatusChinesePunct),
            kStatusChinese);
  press(sessions, one, kVkSpace, kShiftModifier);
  EXPECT_TRUE(flags(sessions.get_ime_status(other)) & kStatusFullShape);

  press(sessions, one, kVkCapsLock, kCapsLockModifier);
  EXPECT_EQ(flags(sessions.get_ime_status(other)) & (kStatusChinese | kStatusCapsLock),
            kStatusCapsLock);
  // `type` sends no modifiers, so this key itself reports that Caps Lock is off. The shared state
  // drops the flag, Chinese comes back, and the first session sees it too.
  type(other, "a");  // Caps Lock went off while nobody looked
  EXPECT_EQ(flags(sessions.get_ime_status(one)) & (kStatusChinese | kStatusCapsLock),
            kStatusChinese);
}

TEST_F(SessionManagerTest, RemembersTheInputStyleInTheSettings) {
  SessionManager& sessions = start();
  std::vector<std::string> patches;
  sessions.set_config_patch_handler([&](const std::string& patch) { patches.push_back(patch); });
  const uint32_t session = sessions.create_session(0);
  EXPECT_EQ(sessions.switch_input_mode(session, InputMode::wubi).ime_status.input_mode, 1u);
  EXPECT_EQ(type(session, "aaaa").commit_text, "工");
  sessions.set_english_style(session, false);
  sessions.set_english_style(session, false);  // no change
  // Three calls, two patches: switching to wubi writes the first, turning English words off the
  // second, and repeating that writes nothing.
  EXPECT_THAT(
      patches,
      ElementsAre(R"({"engine":{"input_mode":null,"input_style":"wubi","pinyin_initials":null}})",
                  R"({"english":{"word_mode":false}})"));

  // The echo of our own patch must not undo what the user switched since.
  const auto settings = [&](auto change) {
    // A new object for each call, with the core's settings and one change, so the core's own
    // object stays as it is.
    auto config = std::make_shared<Config>(*core_->config());
    change(*config);
    return config;
  };
  sessions.switch_input_mode(session, InputMode::pinyin);
  // The first patch above said wubi, and the user has gone back to pinyin since. Settings that
  // arrive with wubi are accepted, but the mode stays at 0, pinyin.
  EXPECT_TRUE(sessions.apply_config(settings([](Config& c) { c.input_mode = InputMode::wubi; })));
  EXPECT_EQ(sessions.get_ime_status(session).ime_status.input_mode, 0u);
  // What somebody else wrote counts.
  EXPECT_TRUE(sessions.apply_config(settings([](Config& c) { c.english.word_mode = false; })));
  // Word mode was false in the settings applied just before and is back to the core's value in
  // these. That is a change from outside, so it wins over what was switched in the session.
  EXPECT_TRUE(sessions.apply_config(settings([](Config&) {})));
  EXPECT_TRUE(flags(sessions.get_ime_status(session)) & kStatusEnglishWords);
}

TEST_F(SessionManagerTest, RefusesAChoiceFromOldCandidates) {
  SessionManager& sessions = start();
  const uint32_t session = sessions.create_session(kClientTracksCandidates);
  const uint64_t seen = type(session, "shi").candidate_revision;
  type(session, "j");
  // `seen` belongs to the list for "shi", and the "j" has replaced that list. Index 0 could now
  // mean another word, so the choice is refused, nothing is committed and the composition stays
  // open.
  const ProcessKeyResult stale = sessions.select_candidate(session, 0, seen, false);
  EXPECT_EQ(stale.status, IPCStatus::stale_candidates);
  EXPECT_TRUE(stale.commit_text.empty());
  EXPECT_TRUE(stale.composing);

  const uint64_t now = press(sessions, session, kVkBack).candidate_revision;
  // Backspace leads back to "shi" under a revision of its own. Index 1 is 时, with weight 88 right
  // behind 是 with 89.
  EXPECT_EQ(sessions.select_candidate(session, 1, now, false).commit_text, "时");
  // The commit has ended the composition, and no result here carried the revision `now + 1`. The
  // test asks only that the choice fails, not with which status.
  const ProcessKeyResult none = sessions.select_candidate(session, 0, now + 1, false);
  EXPECT_NE(none.status, IPCStatus::ok);
}

TEST_F(SessionManagerTest, KeepsTheDictionaryInUseWhenTheNewOneIsDamaged) {
  SessionManager& sessions = start();
  const uint32_t session = sessions.create_session(kClientTracksCandidates);
  EXPECT_EQ(sessions.reload_dictionaries(), IPCStatus::ok);
  // Left uncommitted on purpose: the composition has to live through the reload, and `focus_in`
  // shows it again with candidates from the new dictionary.
  type(session, "ni");
  EXPECT_EQ(sessions.reload_dictionaries(), IPCStatus::ok);
  EXPECT_EQ(texts(sessions.focus_in(session)).front(), "你");  // typed on

  // One byte too many is enough for the reload to refuse the file. The runtime is replaced only
  // after everything has loaded, so the old dictionary goes on serving.
  std::ofstream(data_ / "pinyin.dict.bin", std::ios::app) << "x";
  EXPECT_EQ(sessions.reload_dictionaries(), IPCStatus::not_initialized);
  // The "ni" from before the failed reload is still being composed, so "hao" completes "nihao" and
  // the space commits the whole word.
  EXPECT_EQ(type(session, "hao ").commit_text, "你好");
}

TEST_F(SessionManagerTest, KeepsTheUsersWords) {
  SessionManager& sessions = start();
  const uint32_t session = sessions.create_session(0);
  // These calls answer 0 for success. An entry without a word is refused with 1 and leaves nothing
  // behind, as the total of 1 further down shows.
  EXPECT_EQ(sessions.user_data().add_user_entry(UserDictKind::pinyin, "nihao", "", ""), 1u);
  EXPECT_EQ(sessions.user_data().add_user_entry(UserDictKind::pinyin, "nihao", "拟好", "ni:hao"),
            0u);
  // The reload writes the old dictionary's user entries before it reads the new one, so the word
  // just added must still be found.
  EXPECT_EQ(sessions.reload_dictionaries(), IPCStatus::ok);
  EXPECT_THAT(texts(type(session, "nihao")), testing::Contains("拟好"));

  const UserDictQueryResult all =
      sessions.user_data().query_user_entries("", UserDictKind::pinyin, 0, 10);
  EXPECT_EQ(all.match_total, 1u);
  EXPECT_FALSE(all.has_more);
  ASSERT_THAT(all.entries, SizeIs(1));
  EXPECT_EQ(all.entries[0].text, "拟好");
  EXPECT_EQ(sessions.user_data().disable_system_entry(UserDictKind::pinyin, "妮"), 0u);
  // Asked about two words, the query lists one, because 你 was never disabled.
  EXPECT_THAT(sessions.user_data()
                  .query_disabled_system_entry_status(UserDictKind::pinyin, {"你", "妮"})
                  .entries,
              SizeIs(1));
}

TEST_F(SessionManagerTest, OrdersCandidatesByHand) {
  SessionManager& sessions = start();
  const UserDictKind pinyin = UserDictKind::pinyin;
  // Twelve words are spelled "shi", so a limit of 3 leaves more to fetch.
  CandidateOrderQueryResult order = sessions.user_data().query_candidate_order(pinyin, "shi", 3);
  ASSERT_THAT(order.entries, SizeIs(3));
  EXPECT_TRUE(order.has_more);
  const CandidateOrderEntryInfo third = order.entries[2];
  const UserData::Order wanted = {{third.text, third.code, third.syllables}};

  bool conflict = false;
  // The version is right but the word does not belong to "shi", so this is a refusal without a
  // conflict. It changes nothing, and the same version still works for the next call.
  EXPECT_EQ(sessions.user_data().replace_candidate_order(pinyin, "shi", {{"没有", "x", "x"}},
                                                         order.version, &conflict),
            1u);
  EXPECT_FALSE(conflict);
  EXPECT_EQ(
      sessions.user_data().replace_candidate_order(pinyin, "shi", wanted, order.version, &conflict),
      0u);
  // The replacement above has made `order.version` old, so this call is refused as a conflict and
  // the order set by hand stays.
  EXPECT_EQ(
      sessions.user_data().replace_candidate_order(pinyin, "shi", {}, order.version, &conflict),
      1u);
  EXPECT_TRUE(conflict);

  // Asked again for the new version too: `clear_candidate_order` below needs the current one. With
  // the order cleared, weight decides and 是 is first again.
  order = sessions.user_data().query_candidate_order(pinyin, "shi", 3);
  EXPECT_EQ(order.entries.front().text, third.text);
  EXPECT_EQ(order.entries.front().reason, CandidateOrderReason::manual);
  EXPECT_EQ(sessions.user_data().clear_candidate_order(pinyin, "shi", order.version, nullptr), 0u);
  EXPECT_EQ(sessions.user_data().query_candidate_order(pinyin, "shi", 3).entries.front().text,
            "是");
}

TEST_F(SessionManagerTest, MovesTheUsersDataToAnotherMachine) {
  SessionManager& sessions = start();
  sessions.user_data().add_user_entry(UserDictKind::pinyin, "nihao", "拟好", "ni:hao");
  // The 2 picks the second candidate, 时, and the service learns that preference.
  type(sessions.create_session(0), "shi2");
  UserData::Files backup;
  // One unknown name refuses the whole snapshot, and the valid file beside it is not handed out
  // either.
  EXPECT_FALSE(
      sessions.user_data().snapshot_user_data({"user_pinyin.tsv", "passwords.txt"}, &backup));
  EXPECT_THAT(backup, IsEmpty());
  ASSERT_TRUE(sessions.user_data().snapshot_user_data(
      {"user_pinyin.tsv", "learning_pinyin.tsv", "disabled_wubi.tsv", "learning_english.json"},
      &backup));
  EXPECT_TRUE(sessions.user_data().validate_user_data(backup));
  EXPECT_FALSE(sessions.user_data().validate_user_data({{"candidate_order_pinyin.tsv", "broken"}}));
  core_->stop();

  const kolva::platform::TestFolder elsewhere;
  params_.user_dir = elsewhere.path();
  // `start` replaces the core, so `sessions` must not be used from here on. The dictionaries are
  // the same as before; only the user's folder is new.
  SessionManager& others = start();
  const uint32_t session = others.create_session(0);
  type(session, "nihao");
  uint64_t added = 0;
  uint64_t skipped = 0;
  others.user_data().merge_user_data(backup, &added, &skipped);
  // Two records come over: the word 拟好 and the preference for 时. The other two files in the backup
  // add none.
  EXPECT_EQ(added, 2u);
  EXPECT_EQ(skipped, 0u);
  // Without this the next letters would be added to the "nihao" typed before the merge.
  others.clear_composition(session);
  EXPECT_THAT(texts(type(session, "nihao")), testing::Contains("拟好"));
  others.clear_composition(session);
  // 时 weighs 88 and 是 89, so only the merged preference can put it first.
  EXPECT_EQ(texts(type(session, "shi")).front(), "时");
}

TEST_F(SessionManagerTest, LetsPluginsHearOnlyWhatTheyMay) {
  SessionManager& sessions = start();
  const uint32_t session = sessions.create_session(0);
  // The voice plugin needs two things at once: permission for the session, and a field that is
  // known and not private. The steps below take away one and then the other.
  EXPECT_TRUE(sessions.set_plugins_allowed(session, true));
  EXPECT_FALSE(sessions.voice_plugin_allowed(session));  // nobody said what field it is
  sessions.set_context(session, "", SessionManager::kNewInputBox);
  EXPECT_TRUE(sessions.voice_plugin_allowed(session));
  sessions.set_context(session, "", SessionManager::kPrivateField);
  EXPECT_FALSE(sessions.voice_plugin_allowed(session));
  sessions.set_context(session, "", SessionManager::kTextRead);
  sessions.set_plugins_allowed(session, false);
  EXPECT_FALSE(sessions.voice_plugin_allowed(session));
}

TEST_F(SessionManagerTest, SearchesWithTheEnginesCandidates) {
  SessionManager& sessions = start();
  const CandidatePage found = sessions.user_data().search_candidates("ni", InputMode::pinyin);
  ASSERT_FALSE(found.candidates.empty());
  EXPECT_EQ(found.candidates.front().text, "你");
  // The search needs no session, and an empty query finds nothing instead of everything.
  EXPECT_TRUE(sessions.user_data().search_candidates("", InputMode::pinyin).candidates.empty());
}

}  // namespace
}  // namespace mivora
