/*
 * Drives a whole Core through the folders of the test service and judges it from outside: by the
 * text it commits, the failures it reports and the files it leaves in the user folder. Most tests
 * let the fixture's start() bring the core up, open a session and type into it. Those about
 * keeping things call stop(), which does the saving, and then read the files or start again on the
 * same folder.
 */
#include "service/core.h"

#include <fstream>
#include <future>
#include <stdexcept>

#include "service/test_service.h"

namespace kvb {
namespace {

using mivora::IPCStatus;
using mivora::kClientCapabilityMask;
using mivora::ProcessResult;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class CoreTest : public ServiceTest {};

TEST_F(CoreTest, TypesAWord) {
  start();
  const uint32_t session = core_->create_session(kClientCapabilityMask);
  const auto typed = type(session, "nihao");
  EXPECT_EQ(typed.preedit_text, "ni'hao");
  EXPECT_EQ(texts(typed).front(), "你好");
  const auto committed = type(session, " ");
  EXPECT_EQ(committed.result, ProcessResult::committed);
  EXPECT_EQ(committed.commit_text, "你好");
  EXPECT_FALSE(committed.composing);
}

TEST_F(CoreTest, SaysWhatKeepsItFromStarting) {
  const auto start_fails = [&] {
    StartFailure failure;
    // Each attempt gets a fresh Core with the same params_, so the second failure cannot stem from
    // the state of the first.
    EXPECT_FALSE(Core().start(params_, &failure));
    return failure;
  };
  // A lone brace is unfinished JSON, so the user's settings cannot be parsed.
  std::ofstream(user_ / "default.json") << "{";
  StartFailure failure = start_fails();
  EXPECT_EQ(failure.code, KVBErrorCode::settings);
  EXPECT_EQ(failure.step, KVBStartStep::user_config);
  EXPECT_THAT(failure.paths,
              ElementsAre(data_ / "default.json", user_ / "default.json", data_ / "themes.json"));

  // The broken default.json still lies there, yet the next failure names the engine: the
  // dictionaries are looked for before the user's settings are read.
  std::filesystem::remove(data_ / "dictionary_manifest.json");
  failure = start_fails();
  EXPECT_EQ(failure.code, KVBErrorCode::folders);
  EXPECT_EQ(failure.step, KVBStartStep::engine);
  EXPECT_EQ(failure.message, "The dictionaries are not in the data folder.");
  EXPECT_THAT(failure.paths, ElementsAre(data_ / "pinyin.dict.bin", data_ / "default.json",
                                         data_.path(), user_.path()));
}

TEST_F(CoreTest, TypesWithoutTheFilesThatCannotBeRead) {
  const char* const files[] = {"user_pinyin.tsv", "learning_pinyin.tsv", "user_wubi.tsv",
                               "candidate_order_wubi.tsv", "disabled_wubi.tsv"};
  // A folder under the file's name can neither be read nor written as a file, whatever rights the
  // test runs with. At the end all of them must still be folders: saving may not put a file in
  // their place.
  for (const char* file : files) std::filesystem::create_directory(user_ / file);
  mivora::SessionManager& sessions = start();
  EXPECT_EQ(type(sessions.create_session(0), "nihao ").commit_text, "你好");
  EXPECT_NE(sessions.user_data().add_user_entry(mivora::UserDictKind::pinyin, "nihao", "拟好", ""),
            0u);
  core_->stop();
  for (const char* file : files) EXPECT_TRUE(std::filesystem::is_directory(user_ / file)) << file;
}

TEST_F(CoreTest, StopsInOrderEvenWhenAStepFails) {
  std::vector<std::string> steps;
  params_.runs_background_workers = true;
  params_.exit_step_hook = [&](const char* step) {
    steps.push_back(step);
    // The name is recorded before the throw, so "phrases" stays in the list, and the steps behind
    // it must follow although stop() returns false.
    if (steps.back() == "phrases") throw std::runtime_error("no");
  };
  start();
  const uint32_t session = core_->create_session(0);
  EXPECT_FALSE(core_->stop());
  // "voice" is missing because it was not started here, and the query trace because it ends
  // without telling the hook.
  EXPECT_THAT(steps, ElementsAre("control", "plugins", "translator", "continuation", "maintenance",
                                 "monitor", "phrases", "aux_codes", "english_learning",
                                 "experience_log", "candidate_preferences", "saver", "input_state",
                                 "patch_handler", "writer"));
  EXPECT_FALSE(core_->session_alive(session));
  // A stopped core hands out 0 instead of a session.
  EXPECT_EQ(core_->create_session(0), 0u);
  steps.clear();
  // The second stop finds the core idle: it returns true and runs no step, so the hook stays
  // silent.
  EXPECT_TRUE(core_->stop());
  EXPECT_TRUE(steps.empty());
}

TEST_F(CoreTest, KeepsModesAndLearnedWordsUntilTheNextStart) {
  start();
  const uint32_t session = core_->create_session(0);
  // Choosing 时 once is what has to be learned: after the restart it must be the first candidate
  // for "shi".
  EXPECT_EQ(type(session, "shi2").commit_text, "时");
  core_->sessions().toggle_chinese(session);
  core_->stop();
  EXPECT_THAT(user_file("input_state.json"), HasSubstr("\"chinese_mode\": false"));

  start();
  const uint32_t again = core_->create_session(0);
  EXPECT_FALSE(core_->sessions().get_ime_status(again).ime_status.flags & mivora::kStatusChinese);
  // The restart kept Chinese mode off, so it has to be switched on again before letters give
  // candidates.
  core_->sessions().toggle_chinese(again);
  EXPECT_EQ(texts(type(again, "shi")).front(), "时");
}

TEST_F(CoreTest, TakesModesOverFromTheSettings) {
  // The old settings carry the modes under "initial_state". They must move to input_state.json and
  // vanish from default.json, while the language beside them stays.
  std::ofstream(user_ / "default.json")
      << R"({"initial_state": {"full_shape": true}, "ui": {"language": "en-US"}})";
  start();
  core_->stop();
  EXPECT_THAT(user_file("input_state.json"), HasSubstr("\"full_shape\": true"));
  EXPECT_THAT(user_file("default.json"),
              AllOf(HasSubstr("en-US"), Not(HasSubstr("initial_state"))));
}

TEST_F(CoreTest, SavesIntoAFolderThatWasDeleted) {
  start();
  core_->sessions().toggle_shape(core_->create_session(0));
  // The mode has changed but is not saved yet; save_tick() has to make the folder anew before it
  // can write.
  std::filesystem::remove_all(user_.path());
  EXPECT_TRUE(core_->save_tick());
  EXPECT_THAT(user_file("input_state.json"), HasSubstr("\"full_shape\": true"));
  core_->stop();
  EXPECT_FALSE(core_->save_tick());
}

TEST_F(CoreTest, AppliesSettingsWhileSomebodyTypes) {
  // Built by hand, because deliver_config has to be in place before the core starts.
  core_ = std::make_unique<Core>();
  std::promise<std::string> applied;
  core_->deliver_config = [&](const std::string& json) { applied.set_value(json); };
  ASSERT_TRUE(core_->start(params_, nullptr));
  const uint32_t session = core_->create_session(mivora::kClientTracksCandidates);
  const auto before = type(session, "shi");
  // Valid JSON, but not an object, so it is refused on entry. It must not reach deliver_config
  // either: a promise takes one value, and a second set_value would throw.
  EXPECT_FALSE(core_->enqueue_patch("[1]"));
  ASSERT_TRUE(core_->enqueue_patch(R"({"engine": {"page_size": 5}})"));
  // Waits until the patch has been applied; without this the comparison below could still see the
  // old page.
  EXPECT_THAT(applied.get_future().get(), HasSubstr("\"page_size\":5"));
  const auto after = core_->sessions().focus_in(session);
  EXPECT_EQ(after.preedit_text, before.preedit_text);
  EXPECT_EQ(after.page.items.size(), 5u);
  // The letters typed so far stay, but the page now holds five candidates, so the revision has to
  // rise for a client to notice the new list.
  EXPECT_GT(after.candidate_revision, before.candidate_revision);
}

}  // namespace
}  // namespace kvb
