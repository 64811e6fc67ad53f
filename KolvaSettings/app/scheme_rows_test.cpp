/*
 * Tests shuangpin schemes from import to removal, on a fake scheme tool that holds its packs in
 * memory. Actions on `schemes` return tasks, and the tests wait for these before they look at the
 * settings, the list or the fake. An action that needs a decision leaves a question, which the
 * test then answers.
 */
#include <QtWidgets/QPushButton>
#include <fstream>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/logic/fakes/fake_scheme_tool.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/keyboard_picture.h"
#include "KolvaSettings/ui/parts/scheme_list.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

TEST_F(WindowTest, AnImportedSchemeIsTypedWithUntilItIsRemoved) {
  const auto& schemes = context.parts().schemes;
  const auto finished = [](const Task<void>& task) {
    return QTest::qWaitFor([&] { return task.finished(); }, 30000);
  };
  const platform::TestFolder folder;
  const std::string file = folder / "my-pack.zip";
  // The fake tool is content with these two bytes; the scheme takes its name from the file,
  // "my-pack".
  std::ofstream(file) << "PK";
  ASSERT_TRUE(finished(schemes->importPack(file)));
  EXPECT_EQ(model().string("engine.shuangpin_scheme"), "custom:my-pack");
  schemes->dismissMessage();
  settle();
  EXPECT_EQ(control<ChoiceBox>("shuangpin-scheme")->currentText(), "my-pack (imported)");

  // The same file again meets a pack of that name, so the import ends with a question. The answer
  // "--rename" keeps both, the new one as "my-pack-2".
  ASSERT_TRUE(finished(schemes->importPack(file)));
  ASSERT_TRUE(schemes->question());
  ASSERT_TRUE(finished(schemes->answerExists("--rename")));
  EXPECT_EQ(model().string("engine.shuangpin_scheme"), "custom:my-pack-2");
  schemes->dismissMessage();

  schemes->askRemove();
  ASSERT_TRUE(schemes->question());
  ASSERT_TRUE(finished(schemes->answerRemove(true)));
  // Removing the scheme in use must not leave the setting pointing at nothing, so it falls back to
  // a scheme that is not imported. Of the two packs, one remains.
  EXPECT_EQ(model().string("engine.shuangpin_scheme"), "xiaohe_shuangpin");
  EXPECT_EQ(dynamic_cast<FakeSchemeTool&>(*context.parts().schemeTool).packs.size(), 1U);
}

TEST_F(WindowTest, TheKeyboardShowsTheChosenLayout) {
  auto* picture = window.findChild<KeyboardPicture*>();
  ASSERT_TRUE(picture);
  EXPECT_FALSE(picture->isVisible());
  model().set(ConfigKey("engine.input_style"), "shuangpin");
  EXPECT_TRUE(QTest::qWaitFor(
      [&] { return picture->isVisible() && picture->accessibleDescription().contains("q:  iu"); },
      30000));
}

TEST_F(WindowTest, TheManagerChecksShowsAndRemovesSchemes) {
  const auto& schemes = context.parts().schemes;
  // The name has markup, an ampersand and Chinese in it, and must come back from the list
  // unchanged.
  dynamic_cast<FakeSchemeTool&>(*context.parts().schemeTool).packs = {
      {.id = "mine", .name = "<b>我&的</b>", .state = "warnings", .warnings = 1}};
  schemes->open(SchemeKind::shuangpin);
  auto* list = window.findChild<SchemeListView*>();
  ASSERT_TRUE(list);
  // One pack and six schemes that are no packs. The pack comes last, so its row is 6.
  ASSERT_TRUE(QTest::qWaitFor([&] { return list->count() == 7; }, 30000));
  EXPECT_EQ(list->rows().back().name, "<b>我&的</b>");
  EXPECT_TRUE(list->rows()[1].isInUse);

  // Clicks a button of the manager, waits until the work is over and returns the text then shown
  // in the details. The button is sought anew for each press.
  const auto press = [&](const char* name) {
    settle();
    auto* button = list->window()->findChild<QPushButton*>(name);
    EXPECT_TRUE(button->isEnabled()) << name;
    button->click();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !schemes->isWorking(); }, 30000)) << name;
    settle();
    return schemes->details(context.parts().text->strings()).text;
  };
  // The pack's row is not chosen yet, and Delete stays disabled until it is.
  EXPECT_FALSE(list->window()->findChild<QPushButton*>("skin.delete")->isEnabled());
  EXPECT_NE(press("scheme.view_keys").find("iu"), std::string::npos);
  list->setCurrentRow(6);
  EXPECT_NE(press("scheme.recheck").find("finals.ue"), std::string::npos);
  press("skin.delete");
  ASSERT_TRUE(schemes->question());
  // The removal runs on after this call; the row count tells when it is done.
  schemes->answerRemove(true);
  EXPECT_TRUE(QTest::qWaitFor([&] { return list->count() == 6; }, 30000));
  schemes->close();
  settle();
  EXPECT_FALSE(list->window()->isVisible());
}

}  // namespace
}  // namespace kolva::settings
