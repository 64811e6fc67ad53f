#include "bridge/kvb_service.h"

#include <fstream>

#include "bridge/test_bridge.h"

namespace kvb {
namespace {

using kolva::platform::main_queue;
using std::chrono_literals::operator""s;

class KVBServiceTest : public BridgeTest {};

TEST_F(KVBServiceTest, TypesAWord) {
  start();
  const auto session = this->session();
  ASSERT_TRUE(session);
  const KVBKeyResult typed = type(*session, "nihao");
  EXPECT_EQ(typed.displayPreedit.text, u"ni'hao");
  EXPECT_EQ(typed.logicalPreedit.text, u"nihao");
  EXPECT_EQ(typed.logicalPreedit.cursor, 5u);
  ASSERT_FALSE(typed.page.items.empty());
  EXPECT_EQ(typed.page.items[0].text, "你好");
  const KVBKeyResult committed = session->processKeyCode(' ', 0, false, true, 9, true);
  EXPECT_EQ(committed.commitText, "你好");
  EXPECT_TRUE(committed.eaten);
  EXPECT_FALSE(committed.composing);
}

TEST_F(KVBServiceTest, TurnsPagesAndRefusesAnOldChoice) {
  std::ofstream(user_ / "default.json") << R"({"engine": {"page_size": 5}})";
  start();
  const auto session = this->session();
  KVBKeyResult result = type(*session, "shi");
  const uint64_t old = result.candidateRevision;
  const auto shown = [&] { return std::pair(result.page.pageCurrent, result.page.pageTotal); };
  EXPECT_EQ(shown(), std::pair(1u, 3u));
  for (const uint32_t page : {2u, 3u, 3u}) {
    result = session->processKeyCode(mivora::kVkPageDown, 0, false, true, 5, true);
    EXPECT_EQ(shown(), std::pair(page, 3u));
  }
  const KVBKeyResult refused = session->selectCandidateAtIndex(0, old);
  EXPECT_EQ(refused.status, KVBStatusStaleCandidates);
  EXPECT_EQ(refused.commitText, "");
  const KVBKeyResult chosen = session->selectCandidateAtIndex(0, result.candidateRevision);
  EXPECT_EQ(chosen.status, KVBStatusOK);
  EXPECT_EQ(chosen.commitText, result.page.items[0].text);
}

TEST_F(KVBServiceTest, OneRunsInAProcess) {
  start();
  const auto other = std::make_shared<KVBService>();
  KVBError error;
  EXPECT_FALSE(other->startWithConfiguration(configuration_, &error));
  EXPECT_EQ(error.code, KVBErrorCode::already_started);
  EXPECT_EQ(error.message, "Another service is running in this process.");
  EXPECT_FALSE(service_->startWithConfiguration(configuration_, &error));
  EXPECT_EQ(error.message, "The service is already running.");
  service_->stop();

  // A failed start lets the next one try.
  KVBServiceConfiguration empty = configuration_;
  empty.dataDirectory = user_.path();
  EXPECT_FALSE(other->startWithConfiguration(empty, &error));
  EXPECT_EQ(error.code, KVBErrorCode::folders);
  EXPECT_EQ(error.step, KVBStartStep::engine);
  EXPECT_EQ(error.paths.size(), 4u);
  EXPECT_TRUE(other->startWithConfiguration(configuration_, &error)) << error.message;
}

TEST_F(KVBServiceTest, SessionsEndWithTheService) {
  EXPECT_FALSE(session());
  start();
  const auto session = this->session();
  int told = 0;
  session->setCandidatesDidChange([&] { ++told; });
  service_->coreForTesting()->deliver_candidates(session->sessionID());
  main_queue().run_until([&] { return told > 0; }, 5s);
  EXPECT_EQ(told, 1);

  service_->stop();
  EXPECT_FALSE(this->session());
  EXPECT_TRUE(session->isEnded());
  const KVBKeyResult refused = session->processKeyCode('N', 0, false, false, 0, false);
  EXPECT_EQ(refused.status, KVBStatusInvalidSession);
  EXPECT_FALSE(refused.eaten);
  EXPECT_EQ(session->toggleChinese().status, KVBStatusInvalidSession);
  EXPECT_FALSE(session->setPrivateInput(true));
  EXPECT_NE(service_->runtimeConfigJSON(), "");
  EXPECT_FALSE(service_->autoPairWanted());
}

TEST_F(KVBServiceTest, ModesAreSharedAndKept) {
  start();
  const auto first = session();
  const auto second = session();
  EXPECT_FALSE(first->setChineseMode(false).imeStatus.chineseMode);
  EXPECT_FALSE(second->status().imeStatus.chineseMode);
  service_->stop();
  start();
  EXPECT_FALSE(session()->status().imeStatus.chineseMode);
}

TEST_F(KVBServiceTest, SwitchesModesAndNamesThem) {
  std::ofstream(user_ / "default.json") << R"({"ui": {"language": "en-US"}})";
  start();
  const auto session = this->session();
  EXPECT_FALSE(session->toggleChinese().imeStatus.chineseMode);
  EXPECT_TRUE(session->toggleChinese().imeStatus.chineseMode);
  EXPECT_TRUE(session->toggleFullShape().imeStatus.fullShape);
  EXPECT_FALSE(session->togglePunctuation().imeStatus.chinesePunct);
  EXPECT_FALSE(session->setEnglishWords(false).imeStatus.englishWords);
  EXPECT_EQ(session->switchInputMode(1).imeStatus.inputMode, 1);
  EXPECT_EQ(session->switchInputMode(7).imeStatus.inputMode, 0);
  EXPECT_EQ(session->setPinyinStyle(2).imeStatus.pinyinStyle, 2);
  const KVBImeStatus status = session->syncCapsLock(true).imeStatus;
  EXPECT_EQ(service_->summaryForStatus(status),
            "Caps Lock · Shuangpin (Xiaohe) · Full width · English punctuation");
  EXPECT_EQ(service_->menuItemsForStatus(status, false).size(), 11u);
}

TEST_F(KVBServiceTest, ChoosesFromTheGrid) {
  std::ofstream(user_ / "default.json") << R"({"style": {"layout": "horizontal"}})";
  start();
  const auto session = this->session();
  type(*session, "shi");
  const KVBKeyResult opened = session->expandedPanelAction(1, true, 5, true);
  ASSERT_TRUE(opened.expandedPanel && opened.expandedPanel->open);
  const KVBExpandedPanel& panel = *opened.expandedPanel;
  ASSERT_FALSE(panel.cells.empty());
  const auto last = static_cast<int32_t>(panel.cells.size()) - 1;
  const KVBKeyResult chosen =
      session->selectGlobalCandidateAtIndex(panel.firstIndex + last, opened.candidateRevision);
  EXPECT_EQ(chosen.commitText, panel.cells[last].candidate.text);
  EXPECT_FALSE(chosen.composing);
}

TEST_F(KVBServiceTest, CapsLockGoesToNobodyElse) {
  start();
  const auto session = this->session();
  const KVBKeyResult released =
      session->processKeyCode(mivora::kVkCapsLock, 0, true, false, 0, false);
  EXPECT_TRUE(released.eaten);
  EXPECT_TRUE(released.keyUpHandled);
  EXPECT_TRUE(session->processKeyCode(mivora::kVkCapsLock, 0, false, false, 0, false).eaten);
}

TEST_F(KVBServiceTest, TellsOfNewSettingsAndDropsWhatAnOldCoreSays) {
  std::vector<std::string> told;
  service_->setConfigDidChange([&](const std::string& json) { told.push_back(json); });
  start();
  EXPECT_FALSE(service_->enqueueConfigPatch("[]"));
  ASSERT_TRUE(service_->enqueueConfigPatch(R"({"punctuation": {"auto_pair": true}})"));
  main_queue().run_until([&] { return !told.empty(); }, 5s);
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told[0], service_->runtimeConfigJSON());
  EXPECT_TRUE(service_->autoPairWanted());

  const auto old = service_->coreForTesting();
  old->deliver_config("late");
  service_->stop();
  start();
  main_queue().drain();
  EXPECT_EQ(told.size(), 1u);
}

TEST_F(KVBServiceTest, AsksTheUserAboutAPlugin) {
  start();
  std::vector<bool> answers;
  const auto ask = [&] {
    const auto answer = [&](bool yes) { answers.push_back(yes); };
    EXPECT_TRUE(service_->coreForTesting()->ask_plugin({.title = "May it run?"}, answer));
    main_queue().drain();
  };
  ask();
  service_->setPluginQuestionHandler([](const KVBPluginQuestion& question, const auto& answer) {
    answer(question.title == "May it run?");
  });
  ask();
  EXPECT_THAT(answers, testing::ElementsAre(false, true));
}

}  // namespace
}  // namespace kvb
