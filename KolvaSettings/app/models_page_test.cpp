// The pages about models, with plugins that exist in memory. With KOLVA_PICTURES=folder it
// leaves pictures of them there, with nothing and with everything installed.

#include <gmock/gmock.h>

#include <QtGui/QCloseEvent>
#include <QtTest/QTest>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QMessageBox>
#include <QtWidgets/QPushButton>

#include "KolvaSettings/app/everything_installed.h"
#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/pick_list.h"
#include "protocols/test_llama_server.h"

namespace kolva::settings {
namespace {

using testing::Contains;
using testing::HasSubstr;

// Opens the models page with two plugins in the fake store, one usable and one that carries an
// error. The constructor returns only after the controller has listed both, so a test starts with
// a filled list.
class ModelsPageTest : public WindowTest {
 protected:
  ModelsPageTest() {
    // The name looks like markup, so a test can tell whether it is shown letter for letter.
    store().plugins = {{"ab", "<b>A&B</b>", "1.0", {"rank", "next", "translate", "voice"}},
                       {"bad", "", "", {}, "", false, false, false, 0, {}, {}, "no command"}};
    EXPECT_TRUE(context.parts().router->select(SettingsPage::models));
    EXPECT_TRUE(QTest::qWaitFor([this] { return models().plugins().size() == 2; }, 30000));
    settle();
  }

  // The cast is to a reference, so a backend that isn't the fake one throws std::bad_cast instead
  // of giving null.
  FakePluginStore& store() { return dynamic_cast<FakeBackend&>(*model().backend()).pluginStore; }
  ModelsController& models() { return *context.parts().models; }
  void settleModels() {
    EXPECT_TRUE(QTest::qWaitFor([this] { return !models().isBusy(); }, 30000));
    settle();
  }
  // `button` counts from 0 in the order of findChildren, which includes hidden buttons. A button
  // added to the row in front of others shifts the numbers the tests use.
  void press(const char* row, int button) {
    QTest::mouseClick(window.findChild<Row*>(row)->findChildren<QPushButton*>().at(button),
                      Qt::LeftButton);
    settleModels();
  }
  // Labels that are hidden are included, so a text found here needn't be on the screen.
  std::vector<std::string> texts(const char* row) {
    std::vector<std::string> texts;
    for (const QLabel* label : window.findChild<Row*>(row)->findChildren<QLabel*>()) {
      texts.push_back(label->text().toStdString());
    }
    return texts;
  }
};

TEST_F(ModelsPageTest, TellsOfAPluginAndRemovesIt) {
  model().set("ui.language", "en-US");
  auto* list = window.findChild<PickList*>();
  ASSERT_NE(list, nullptr);
  // The built-in row and the two plugins; row 1 is "ab".
  ASSERT_EQ(list->count(), 3);
  EXPECT_EQ(list->item(1)->data(Qt::AccessibleTextRole).toString(), "<b>A&B</b>   1.0");
  list->setCurrentRow(1);
  settle();
  // This button shows the details, where the command line that runs the plugin has to appear.
  press("model-actions", 3);
  EXPECT_THAT(texts("model-details"), Contains(HasSubstr("/usr/bin/python3 -I run.py")));

  // Clicked directly, because press() would first wait for the controller to become idle, and the
  // question has to be answered here.
  QTest::mouseClick(window.findChild<Row*>("model-actions")->findChildren<QPushButton*>().at(1),
                    Qt::LeftButton);
  QMessageBox* question = nullptr;
  ASSERT_TRUE(
      QTest::qWaitFor([&] { return (question = window.findChild<QMessageBox*>()); }, 30000));
  EXPECT_THAT(question->text().toStdString(), HasSubstr("<b>A&B</b>"));
  // The first button confirms: afterwards the list is one row shorter and the selection is back on
  // the built-in row.
  QTest::mouseClick(question->buttons().front(), Qt::LeftButton);
  settleModels();
  EXPECT_EQ(list->count(), 2);
  EXPECT_EQ(models().selected(), ModelsController::builtinRow);
}

TEST_F(ModelsPageTest, OnlyThePageThatIsShownAsks) {
  // Only visible boxes count, since a closed one can remain a child of the window until it is
  // deleted.
  const auto questions = [this] {
    auto all = window.findChildren<QMessageBox*>();
    all.removeIf([](const QMessageBox* box) { return !box->isVisible(); });
    return all;
  };
  const auto asked = [&](int count) {
    return QTest::qWaitFor([&] { return questions().size() == count; }, 30000);
  };
  // All three pages have been shown once, with models last. A question must then bring up one box,
  // not one for each page visited.
  for (const char* page : {"voice", "learning", "models"}) {
    context.parts().router->select(page);
    settle();
  }
  models().select("ab");
  models().askRemove();
  ASSERT_TRUE(asked(1));
  // Gives a second box the time to appear; without this the count could be taken too early and
  // still be 1.
  settle();
  ASSERT_EQ(questions().size(), 1);
  QCloseEvent close;  // of the window manager
  // Spontaneous marks an event as coming from outside the application. It goes through notify
  // because sendEvent would clear the mark.
  QSpontaneKeyEvent::setSpontaneous(&close);
  qApp->notify(questions().front(), &close);
  // Closing the box without a choice has to drop the question in the controller as well, or it
  // would stay open with nothing left to answer it.
  EXPECT_FALSE(models().question());
  EXPECT_TRUE(asked(0));

  // What a package isn't good for is said, too.
  context.parts().packs->importPackage("/nowhere.zip", PackImportPlace::learning);
  // The import is for the learning page while the models page is shown, and its failure still has
  // to appear in exactly one box.
  ASSERT_TRUE(asked(1));
  questions().front()->buttons().front()->click();
  EXPECT_TRUE(asked(0));
}

TEST_F(ModelsPageTest, ALengthCountsThoughTheWindowCloses) {
  auto* field = control<QLineEdit>("model-context");
  ASSERT_NE(field, nullptr);
  window.activateWindow();
  // A field takes part in focus changes only in an active window, so the typing has to wait for
  // that.
  ASSERT_TRUE(QTest::qWaitForWindowActive(&window, 30000));
  field->setFocus();
  field->selectAll();
  // Neither Return nor a change of focus follows, so 77 is still an unfinished edit when the
  // window closes.
  QTest::keyClicks(field, "77");
  window.close();
  const auto saved = [this] {
    // Read from the backend's configuration, not from the model: a value that was set but never
    // saved would not pass.
    return dynamic_cast<FakeBackend&>(*model().backend())
        .config.value(ConfigKey("context.rank").path);
  };
  EXPECT_TRUE(QTest::qWaitFor([&] { return saved() && *saved() == JSONValue(77); }, 30000));
}

// Nothing reaches over the edge of a page, however long the names are.
class ModelPagesTest : public WindowTest {
 protected:
  // Shows the three pages in turn at a fixed size, waits until the packs are ready and measures
  // the parts. `name` tells the rounds apart in messages and pictures.
  void show(SettingsWindow& shown, const std::string& name) {
    shown.resize(860, 2400);
    shown.show();
    for (const char* id : {"models", "voice", "learning"}) {
      ASSERT_TRUE(context.parts().router->select(id));
      EXPECT_TRUE(QTest::qWaitFor([this] { return context.parts().packs->ready(); }, 30000));
      settle();
      settle();
      QWidget* page = shown.detailPane();
      for (const QWidget* part : page->findChildren<QWidget*>()) {
        const QWidget* parent = part->parentWidget();
        // Only grandchildren of the page are measured. Their geometry is relative to the parent,
        // so right() can be held against its width: a part that fills 600 pixels ends at 599. A
        // window's geometry would be in screen coordinates.
        if (!part->isVisible() || part->isWindow() || parent->parentWidget() != page) continue;
        EXPECT_LE(part->geometry().right(), parent->width()) << id << " " << name;
      }
      picture(page, (name + "-" + id).c_str());
    }
  }
};

TEST_F(ModelPagesTest, WithNothing) { show(window, "nothing"); }

TEST_F(ModelPagesTest, WithEverything) {
  const mivora::mt::TestLlamaServer server;
  PackApplication application;
  application.translatorServer = server.program();
  application.onnxRuntime = server.model();
  application.voiceWorker = server.folder() + "/worker";
  // The worker starts and then only sleeps, so a trial of the voice model stays under way while
  // the pictures are taken. It has to be executable to be started at all.
  mivora::voice::write_test_file(*application.voiceWorker, "#!/bin/sh\nexec sleep 1000\n");
  std::filesystem::permissions(*application.voiceWorker, std::filesystem::perms::owner_all);
  const EverythingInstalled everything(context, application);
  const PageParts& parts = everything.parts();
  for (const auto& [key, value] : std::map<std::string, JSONValue>{
           {"learning.chinese_target", "en"},
           {"learning.english_target", "zh"},
           {"learning.translator", true},
           {"learning.translator_device", "cpu"},
           {"voice.enable", true},
           {"plugins.enable", true},
           {"plugins.rank", "assistant-10"},
           {"plugins.compose", "assistant-that-is-gone"},
           {"plugins.next", "assistant-12"},
       }) {
    // Written straight into the fake's configuration; the model learns of it through the reload
    // that follows.
    context.fake()->config = context.fake()->config.setting(ConfigKey(key).path, value);
  }
  // The capture starts one load, and the body only asks whether that one is finished. With
  // reload() in the body, each look would start another.
  ASSERT_TRUE(QTest::qWaitFor([load = model().reload()] { return load.finished(); }, 30000));
  SettingsWindow all(parts);
  {
    const auto reading = parts.packs->load();
    ASSERT_TRUE(QTest::qWaitFor([&] { return reading.finished(); }, 30000));
    const auto listing = parts.models->refresh();
    ASSERT_TRUE(QTest::qWaitFor([&] { return listing.finished(); }, 30000));
  }
  parts.models->select("assistant-12");
  parts.models->showDetails();
  for (const PackSubject& tried :
       {PackSubject::voice(VoiceModelKind::senseVoice), PackSubject::translator()}) {
    // Reports an installation that didn't take place here, to set off the trials that the next two
    // checks expect.
    parts.packs->events({PackEvent::Kind::installed, tried});
  }
  // Both trials must be running at this point, or the pictures would show the pages without them.
  EXPECT_TRUE(parts.voice->isTesting());
  EXPECT_TRUE(parts.learning->isTesting());
  show(all, "trials");

  parts.models->setFeature(ModelFeature::translate, false);
  // setting() returns a changed configuration, so both changes are chained and assigned together.
  // As before, the model sees them only after a reload.
  context.fake()->config =
      context.fake()
          ->config.setting(ConfigKey("plugins.translate_paused").path, "assistant-13")
          .setting(ConfigKey("plugins.voice").path, "assistant-gone-too");
  ASSERT_TRUE(QTest::qWaitFor([load = model().reload()] { return load.finished(); }, 30000));
  show(all, "plugins");
}

}  // namespace
}  // namespace kolva::settings
