// The page for models, with plugins that exist in memory. With KOLVA_PICTURES=folder it leaves
// pictures of the whole pages there, with everything installed.

#include <gmock/gmock.h>

#include <QtTest/QTest>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QMessageBox>
#include <QtWidgets/QPushButton>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/pick_list.h"

namespace kolva::settings {
namespace {

using testing::Contains;
using testing::HasSubstr;

class ModelsPageTest : public WindowTest {
 protected:
  ModelsPageTest() {
    store().plugins = {{"ab", "<b>A&B</b>", "1.0", {"rank", "next", "translate", "voice"}},
                       {"bad", "", "", {}, "", false, false, false, 0, {}, {}, "no command"}};
    EXPECT_TRUE(context.parts().router->select(SettingsPage::models));
    EXPECT_TRUE(QTest::qWaitFor([this] { return models().plugins().size() == 2; }, 30000));
    settle();
  }

  FakePluginStore& store() { return dynamic_cast<FakeBackend&>(*model().backend()).pluginStore; }
  ModelsController& models() { return *context.parts().models; }
  void settleModels() {
    EXPECT_TRUE(QTest::qWaitFor([this] { return !models().isBusy(); }, 30000));
    settle();
  }
  void press(const char* row, int button) {
    QTest::mouseClick(window.findChild<Row*>(row)->findChildren<QPushButton*>().at(button),
                      Qt::LeftButton);
    settleModels();
  }
  void takePictures() {
    const QString folder = qEnvironmentVariable("KOLVA_PICTURES");
    if (folder.isEmpty()) return;
    window.resize(860, 1900);
    for (const char* language : {"zh-CN", "en-US"}) {
      model().set("ui.language", language);
      for (const char* page : {"voice", "learning", "models"}) {
        ASSERT_TRUE(context.parts().router->select(page));
        QTest::qWait(100);
        window.grab().save(QString("%1/full-%2-%3.png").arg(folder, page, language));
      }
    }
  }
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
  ASSERT_EQ(list->count(), 3);
  EXPECT_EQ(list->item(1)->data(Qt::AccessibleTextRole).toString(), "<b>A&B</b>   1.0");
  list->setCurrentRow(1);
  settle();
  press("model-actions", 3);
  EXPECT_THAT(texts("model-details"), Contains(HasSubstr("/usr/bin/python3 -I run.py")));
  takePictures();

  QTest::mouseClick(window.findChild<Row*>("model-actions")->findChildren<QPushButton*>().at(1),
                    Qt::LeftButton);
  QMessageBox* question = nullptr;
  ASSERT_TRUE(
      QTest::qWaitFor([&] { return (question = window.findChild<QMessageBox*>()); }, 30000));
  EXPECT_THAT(question->text().toStdString(), HasSubstr("<b>A&B</b>"));
  QTest::mouseClick(question->buttons().front(), Qt::LeftButton);
  settleModels();
  EXPECT_EQ(list->count(), 2);
  EXPECT_EQ(models().selected(), ModelsController::builtinRow);
}

TEST_F(ModelsPageTest, ALengthCountsThoughTheWindowCloses) {
  auto* field = control<QLineEdit>("model-context");
  ASSERT_NE(field, nullptr);
  window.activateWindow();
  ASSERT_TRUE(QTest::qWaitForWindowActive(&window, 30000));
  field->setFocus();
  field->selectAll();
  QTest::keyClicks(field, "77");
  window.close();
  const auto saved = [this] {
    return dynamic_cast<FakeBackend&>(*model().backend())
        .config.value(ConfigKey("context.rank").path);
  };
  EXPECT_TRUE(QTest::qWaitFor([&] { return saved() && *saved() == JSONValue(77); }, 30000));
}

}  // namespace
}  // namespace kolva::settings
