// The cards about the user's data, diagnostics and updates, with everything that can be
// going on. KOLVA_PICTURES as for the window's walk.

#include <QtWidgets/QMessageBox>
#include <QtWidgets/QPushButton>
#include <deque>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/packs/test_network.h"
#include "KolvaSettings/logic/packs/test_release.h"
#include "KolvaSettings/ui/parts/prompt.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

// Gives the same text to whatever request comes, so the first answer holds the fields for several
// kinds of request at once. A test changes `answer` to let the story go on; the next request sees
// the new text. The size, 52428800 bytes, is 50 MiB.
struct Transport : DataFolderTransport {
  std::string answer =
      R"({"succeeded":true,"path":"/home/anna/Library/Application Support/Kolva",)"
      R"("default_path":"/home/anna/Library/Application Support/Kolva","is_default":true,)"
      R"("movable":true,"ok":true,"target":"/data/words/kolva","size_bytes":52428800})";
  Task<Result<std::string>> dataFolderRequest(std::string, double, std::stop_token) override {
    co_return answer;
  }
};

// Replaces the data folder, diagnostics and updates in its own copy of the context's parts with
// ones that need no input method and no network. The other parts, such as model, router and
// backup, are shared with the context and its fake backend.
class DataCards : public WindowTest {
 protected:
  DataCards() {
    parts.dataFolder = std::make_shared<DataFolderFlow>(transport);
    parts.diagnostics = std::make_shared<DiagnosticsController>([] {
      DiagnosticsInput input;
      // A fixed time keeps the report the same from run to run.
      input.now = 1'766'000'000;
      return finished_task(input);
    });
    startUpdates();
  }
  // The context closes the update controller that it made itself; this one is known to the fixture
  // alone.
  ~DataCards() override { parts.updates->close(); }

  // Publishes version 2.1.0 on the test network for a program that says it is 2.0.0, so an update
  // is found. The network holds three files: the list, its signature and the package.
  void startUpdates() {
    const std::string base = "https://releases.example/";
    const std::string file = "Kolva-v2.1.0.deb";
    // 10 << 20 is 10,485,760 bytes of the letter p.
    const std::string package(10 << 20, 'p');
    JSONValue::Object release = TestRelease::entry(file, package);
    release["version"] = "2.1.0";
    release["published"] = "2026-12-23";
    release["url"] = base + "linux-v2.1.0/" + file;
    release["notes"] = JSONValue::Object{
        {"zh-CN", "候选更快，翻译更准。\n\n修正了移动数据时的问题。"},
        {"en-US", "Candidates come faster, translations are better.\n\nMoving data is mended."}};
    // Serialized once, because the signature belongs to exactly these bytes. Changes to the
    // release have to come before this line.
    const std::string list = JSONValue(release).serialized();
    network->files[base + "linux/latest-linux.json"].bytes = list;
    network->files[base + "linux/latest-linux.json.sig"].bytes = signer.sign(list);
    network->files[base + "linux-v2.1.0/" + file].bytes = package;
    UpdateController::Parts updates;
    // Trusts the key of this fixture's signer, the same one that signed the list above.
    updates.feed = UpdateFeed{
        PackDownloader(*PackTrust::releases(base, signer.publicKey()), "2.0.0", network), "Kolva"};
    updates.folders = UpdateFolders{folder / "update-state.json", folder / "updates"};
    updates.currentVersion = "2.0.0";
    parts.updates = std::make_shared<UpdateController>(std::move(updates));
  }

  // Without a parent the page is a window of its own, and the caller must delete it; the tests
  // hold it in a unique_ptr. The short wait lets Qt lay it out and paint it before a picture is
  // taken.
  Page* show(Page* page) {
    page->setParent(nullptr);
    page->resize(680, 720);
    page->show();
    QTest::qWait(20);
    return page;
  }
  // Waits up to 30 seconds for a visible message box under the widget. It looks at the last one,
  // since boxes already answered may still be among the children. Null, after a recorded failure,
  // when none appears.
  static QMessageBox* question(QWidget* over) {
    const auto find = [over] {
      const auto boxes = over->findChildren<QMessageBox*>();
      return boxes.isEmpty() || !boxes.last()->isVisible() ? nullptr : boxes.last();
    };
    EXPECT_TRUE(QTest::qWaitFor([&] { return find() != nullptr; }, 30000));
    return find();
  }

  // A copy, so that new controllers can be put in without touching the context. It and the members
  // below are ready before the constructor's body uses them.
  PageParts parts = context.parts();
  std::shared_ptr<Transport> transport = std::make_shared<Transport>();
  std::shared_ptr<TestNetwork> network = std::make_shared<TestNetwork>();
  const TestSigner signer;
  platform::TestFolder folder;
};

TEST_F(DataCards, AMoveIsConfirmedAndShown) {
  auto* made = new Page(parts.say("nav.general"));
  addDataFolderCard(parts, *made);
  addBackupCard(parts, *made);
  const std::unique_ptr<Page> page(show(made));
  ASSERT_TRUE(QTest::qWaitFor([&] { return parts.dataFolder->canChange(); }, 30000));
  QTest::qWait(20);
  picture(page.get(), "data");
  // Found once and used to the end of the test: the first button is on before the move and off
  // during it.
  const auto buttons = page->findChildren<QPushButton*>();
  EXPECT_TRUE(QTest::qWaitFor([&] { return buttons.at(0)->isEnabled(); }, 30000));
  EXPECT_FALSE(buttons.at(1)->isEnabled());

  parts.dataFolder->choose("/data/words");
  auto* box = question(page.get());
  ASSERT_NE(box, nullptr);
  picture(box, "data-question");
  // Set before the click, because the click sets off the requests that read it. 20971520 of
  // 52428800 bytes is a move at 40 percent.
  transport->answer =
      R"({"succeeded":true,"accepted":true,"move_id":7,"last_move":{"id":7,"state":"copying",)"
      R"("total_bytes":52428800,"copied_bytes":20971520}})";
  QTest::mouseClick(question(page.get())->buttons().at(0), Qt::LeftButton);
  ASSERT_TRUE(QTest::qWaitFor(
      [&] { return parts.dataFolder->progress().key == "general.data_progress"; }, 30000));
  QTest::qWait(20);
  EXPECT_TRUE(QTest::qWaitFor([&] { return !buttons.at(0)->isEnabled(); }, 30000));
  picture(page.get(), "data-moving");
  // The flow learns of the end from its next request, not from this assignment, hence the wait.
  transport->answer = R"({"succeeded":true,"last_move":{"id":7,"state":"done"}})";
  ASSERT_TRUE(QTest::qWaitFor([&] { return !parts.dataFolder->isMoving(); }, 30000));
}

TEST_F(DataCards, ABackupGoesThroughItsQuestions) {
  const std::unique_ptr<Page> page(show(makeDictionaryPage(parts)));
  const std::string file = folder / "a.kolva-backup";
  parts.backup->exportTo(file);
  ASSERT_NE(question(page.get()), nullptr);
  QTest::mouseClick(question(page.get())->buttons().last(), Qt::LeftButton);
  // The export is over when the controller has no prompt left; only then does the import begin.
  ASSERT_TRUE(QTest::qWaitFor([&] { return !parts.backup->prompt(); }, 30000));
  parts.backup->beginImport(file);
  // Waits for the controller to reach the expected question, then a little longer so that the box
  // on the screen is the new one and not the one just answered. A failed ASSERT leaves this
  // function, but not the test around it.
  const auto press = [&](BackupController::Prompt::Kind kind, int button) {
    ASSERT_TRUE(QTest::qWaitFor(
        [&] { return parts.backup->prompt() && parts.backup->prompt()->kind == kind; }, 30000));
    QTest::qWait(50);
    QTest::mouseClick(question(page.get())->buttons().at(button), Qt::LeftButton);
  };
  press(BackupController::Prompt::Kind::confirmImport, 0);
  press(BackupController::Prompt::Kind::backupFirst, 1);
  ASSERT_TRUE(QTest::qWaitFor(
      [&] {
        return parts.backup->prompt() &&
               parts.backup->prompt()->kind == BackupController::Prompt::Kind::imported;
      },
      30000));
}

TEST_F(DataCards, WhatWasLearnedIsForgottenAfterAYes) {
  const std::unique_ptr<Page> page(show(makeDictionaryPage(parts)));
  picture(page.get(), "dictionary");
  auto* clear = page->findChild<Row*>("clear-learning")->findChild<QPushButton*>();
  // Button 1 comes first and must do nothing: the check at the start of the second round would see
  // an action. Button 0 then says yes, and the action is awaited after the loop.
  for (const int button : {1, 0}) {
    QTest::mouseClick(clear, Qt::LeftButton);
    EXPECT_TRUE(context.fake()->performedActions.empty());
    QTest::mouseClick(question(page->window())->buttons().at(button), Qt::LeftButton);
    QTest::qWait(20);
  }
  ASSERT_TRUE(QTest::qWaitFor([&] { return !context.fake()->performedActions.empty(); }, 30000));
}

TEST_F(DataCards, DiagnosticsAreListedBeforeTheyAreSaved) {
  const std::unique_ptr<Page> page(show(makeAboutPage(parts)));
  const auto task = parts.diagnostics->prepare();
  ASSERT_TRUE(QTest::qWaitFor([&] { return task.finished(); }, 30000));
  QTest::qWait(20);
  picture(page.get(), "diagnostics");
  EXPECT_EQ(parts.diagnostics->state(), DiagnosticsController::State::ready);
}

TEST_F(DataCards, ANewVersionIsOfferedAndDownloaded) {
  typingMilliseconds = 600'000;
  askAboutUpdates(parts, &window);
  parts.updates->open(parts.model, *parts.router);
  auto* box = question(&window);
  ASSERT_NE(box, nullptr);
  // Somebody is typing.
  QTest::keyClick(box->buttons().at(0), Qt::Key_Space);
  QTest::qWait(20);
  // The space key would normally press the button. Here the question must still stand and no
  // download may have begun.
  EXPECT_TRUE(parts.updates->prompt());
  EXPECT_EQ(parts.updates->activity(), UpdateController::Activity::idle);
  picture(question(&window), "update-question");

  const std::unique_ptr<Page> page(show(makeUpdatePage(parts)));
  picture(page.get(), "update-found");
  // Declared before the function that captures them by reference. The test waits for the updates
  // to be idle again before it ends, so no request uses them afterwards.
  std::mutex mutex;
  std::condition_variable_any never;
  std::stop_source seen;
  network->asked = [&](const PackRequest&) {
    std::unique_lock lock(mutex);
    // The predicate is false throughout, so only the stop request ends the wait. This holds the
    // download in its first request for as long as the picture needs.
    never.wait(lock, seen.get_token(), [] { return false; });
  };
  QTest::mouseClick(question(&window)->buttons().at(0), Qt::LeftButton);
  ASSERT_TRUE(QTest::qWaitFor(
      [&] { return parts.updates->activity() == UpdateController::Activity::downloading; }, 30000));
  QTest::qWait(20);
  picture(page.get(), "update-downloading");
  // Saying yes has also taken the window to the update page.
  EXPECT_EQ(context.parts().router->selection(), SettingsPage::update);
  // Lets the held request go on, and later requests pass without waiting.
  seen.request_stop();
  ASSERT_TRUE(QTest::qWaitFor(
      [&] { return parts.updates->activity() == UpdateController::Activity::idle; }, 30000));
  // startUpdates sets no openInstaller, so the finished download cannot be opened and the status
  // says so.
  EXPECT_EQ(parts.updates->status()->textKey(), "update.launch_failed");
}

}  // namespace
}  // namespace kolva::settings
