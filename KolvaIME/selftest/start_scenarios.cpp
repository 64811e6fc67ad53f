#include "KolvaIME/selftest/start_scenarios.h"

#include <algorithm>
#include <filesystem>
#include <vector>

#include "KolvaIME/adapter/key_map.h"
#include "KolvaIME/delegate/app_delegate.h"
#include "KolvaIME/engine/service_host.h"
#include "KolvaIME/menu/input_menu.h"
#include "KolvaIME/selftest/selftest.h"
#include "KolvaIME/selftest/temporary_folder.h"
#include "platform/encodings.h"
#include "platform/files.h"

namespace kolva {
namespace {

using State = ServiceHost::State;

// A host whose data folder comes and goes, with a clock that is set by hand.
struct Scenario {
  Scenario(Reporter& reporter, const ProductIdentity& identity, const std::string& completeData)
      : complete(completeData), host(identity, data, 10, [this] { return now; }) {
    if (folder.path().empty()) reporter.check(false, "a temporary folder", folder.error());
    host.onStarted = [this] { started++; };
    host.onRetryFailed = [this] { retriesFailed++; };
  }

  void bringData() {
    std::error_code ignored;
    std::filesystem::create_directory_symlink(complete, data, ignored);
  }
  void takeDataAway() { platform::remove_file(data); }

  const std::string complete;
  const TemporaryFolder folder{"kolva-start"};
  const std::string data = folder.path() + "/data";
  double now = 100;
  int started = 0;
  int retriesFailed = 0;
  ServiceHost host;
};

void typeAndEnd(const std::shared_ptr<BridgeSession>& session, Reporter& reporter) {
  if (!session) return;
  SelfTest::typeWord(*session, reporter);
  session->end();
}

}  // namespace

void SelfTest::checkStartRetry(Reporter& reporter, const ProductIdentity& identity,
                               const std::string& dataDirectory) {
  Scenario scenario(reporter, identity, dataDirectory);
  ServiceHost& host = scenario.host;
  std::vector<std::string> shown;
  AppDelegate::reportStartFailures(
      host, "title",
      [&](const std::string&, const std::string& message) { shown.push_back(message); });

  reporter.check(!host.start(), "retry: the first start fails without the data folder");
  reporter.check(
      shown.size() == 1 &&
          shown[0].find("Dict: " + scenario.data + "/pinyin.dict.bin") != std::string::npos &&
          shown[0].find("Data dir: " + scenario.data + "/") != std::string::npos,
      "retry: the box names the dictionary and the folders", shown.empty() ? "no box" : shown[0]);
  reporter.check(host.state() == State::failed && host.takeFailureNotice(),
                 "retry: failed, with a notice due");
  reporter.check(!host.makeSession() && host.startAttempts() == 1,
                 "retry: no new attempt on the next key");
  scenario.now += 9;
  reporter.check(!host.makeSession() && host.startAttempts() == 1,
                 "retry: none before the interval is over");
  scenario.now += 2;
  reporter.check(!host.makeSession() && host.startAttempts() == 2 && scenario.retriesFailed == 1,
                 "retry: one attempt after the interval, still failing, and said so");
  reporter.check(host.takeFailureNotice(), "retry: the notice is due again");
  reporter.check(shown.size() == 1, "retry: the same box does not come again");
  reporter.check(!host.makeSession() && host.startAttempts() == 2,
                 "retry: the interval starts again");

  scenario.bringData();
  scenario.now += 11;
  const auto session = host.makeSession();
  reporter.check(session && host.state() == State::running && scenario.started == 1,
                 "retry: the engine starts once the data is there");
  reporter.check(host.startAttempts() == 3 && host.lastParameters().backgroundRefresh,
                 "retry: the retry keeps the next-words workers");
  typeAndEnd(session, reporter);
  host.stop();
}

void SelfTest::checkLostEngine(Reporter& reporter, const ProductIdentity& identity,
                               const std::string& dataDirectory) {
  Scenario scenario(reporter, identity, dataDirectory);
  ServiceHost& host = scenario.host;
  scenario.bringData();
  reporter.check(host.start() && scenario.started == 1, "lost engine: the first start works");

  host.loseEngineForTesting();
  auto session = host.makeSession();
  reporter.check(session && host.state() == State::running && host.startAttempts() == 2 &&
                     scenario.started == 2,
                 "lost engine: the next session starts it again at once");
  if (session) session->end();

  scenario.takeDataAway();
  host.loseEngineForTesting();
  reporter.check(!host.makeSession() && host.state() == State::failed &&
                     host.startAttempts() == 3 && scenario.retriesFailed == 1,
                 "lost engine: a start that fails is said");
  reporter.check(host.takeFailureNotice(), "lost engine: the notice is due");
  reporter.check(!host.makeSession() && host.startAttempts() == 3, "lost engine: not on every key");

  scenario.bringData();
  scenario.now += 11;
  session = host.makeSession();
  reporter.check(session && host.state() == State::running && host.startAttempts() == 4,
                 "lost engine: tried again after the interval");
  typeAndEnd(session, reporter);
  host.stop();
}

void SelfTest::checkMenuStates(Reporter& reporter, const ProductIdentity& identity,
                               const std::string& dataDirectory) {
  ServiceHost host(identity, dataDirectory);
  reporter.check(!host.currentStatus() && host.startAttempts() == 0,
                 "menu bar: no states before the engine, and none is started for them");
  if (!host.start()) return reporter.check(false, "menu bar: the engine starts");
  const auto first = host.currentStatus();
  const auto session = host.makeSession();
  if (!first || !session) {
    reporter.check(false, "menu bar: the states can be read");
    return host.stop();
  }

  const std::string summary = host.summary(*first);
  int parts = 1;
  constexpr std::string_view separator = " · ";
  for (size_t at = 0; (at = summary.find(separator, at)) != std::string::npos; parts++) {
    at += separator.size();
  }
  reporter.check(parts == 4, "menu bar: the tooltip names all four states", summary);
  session->toggleChinese();
  const auto switched = host.currentStatus();
  reporter.check(switched && switched->chineseMode != first->chineseMode,
                 "menu bar: a switch made through another session is seen");

  const auto entries = InputMethodMenu::withSettings(
      InputMethodMenu::entries(host.menuItems(*first, false)), host.uiLanguageIsChinese());
  using enum MenuCommand;
  constexpr MenuCommand order[] = {chinese,   english,      pinyin,       wubi,
                                   shuangpin, chinesePunct, englishPunct, halfShape,
                                   fullShape, settings,     about,        exit};
  reporter.check(std::ranges::equal(entries, order, {}, &InputMethodMenuEntry::tag,
                                    [](MenuCommand c) { return static_cast<int64_t>(c); }),
                 "menu bar: the menu's items, in its order");
  reporter.check(std::ranges::count_if(entries, &InputMethodMenuEntry::checked) == 4,
                 "menu bar: one choice of each group is marked");

  session->toggleChinese();
  session->focusIn();
  for (const char letter : {'N', 'I'}) {
    session->processKey({.virtualKey = static_cast<uint32_t>(letter)});
  }
  const KeyOutput before = session->refreshCandidates();
  session->toggleChinese();
  const KeyOutput after = session->refreshCandidates();
  const std::u16string& kept = after.displayPreedit.text;
  reporter.check(
      before.composing && after.composing && before.displayPreedit.text == kept,
      "menu bar: switching the mode keeps the composition",
      platform::utf16_to_utf8(before.displayPreedit.text) + " / " + platform::utf16_to_utf8(kept));
  session->toggleChinese();
  session->clearComposition();

  if (const auto view = host.makeStatusSession()) {
    const bool isOn = view->syncCapsLock(true).imeStatus.capsLock;
    const auto status = host.currentStatus();
    reporter.check(isOn && status &&
                       host.summary(*status).starts_with(host.uiLanguageIsChinese() ? "大写锁定"
                                                                                    : "Caps Lock"),
                   "menu bar: the engine is told of the Caps Lock",
                   status ? host.summary(*status) : "");
    view->syncCapsLock(false);
    view->end();
  }
  session->end();
  reporter.check(host.currentStatus().has_value(),
                 "menu bar: the states are read again after an end");
  host.loseEngineForTesting();
  reporter.check(!host.currentStatus() && host.startAttempts() == 1,
                 "menu bar: a lost engine gives no states and is not started for them");
  host.stop();
  reporter.check(!host.currentStatus(), "menu bar: none after the engine stopped");
}

void SelfTest::checkStartFailureLanguage(Reporter& reporter, const ProductIdentity& identity,
                                         const std::string& dataDirectory) {
  const TemporaryFolder folder("kolva-start");
  const std::string file = folder.path() + "/file";
  platform::write_file_atomically(file, "");
  ServiceHost host(identity, dataDirectory);
  std::optional<StartFailure> said;
  host.onStartFailed = [&](const StartFailure& failure) { said = failure; };
  reporter.check(!host.start({.userDataDirectory = file + "/user/"}),
                 "start failure: no user folder");
  reporter.check(said && said->step == StartStep::other &&
                     said->message(true) == "无法创建用户数据文件夹。" &&
                     said->message(false) == "The user data folder cannot be created.",
                 "start failure: said in Chinese on a Chinese system",
                 said ? said->message(true) : "no failure");
  host.stop();
}

}  // namespace kolva
