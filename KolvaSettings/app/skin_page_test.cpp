/*
 * Drives the skin page of a whole settings window against a fake skin tool. The fixture gives the
 * tool two skins that differ only in their id, opens the page and waits for its rows. The tests
 * then press buttons or call the skins controller, and compare the settings in the model with what
 * the page shows.
 */
#include <QtWidgets/QPushButton>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/logic/fakes/fake_skin_tool.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/skin_list.h"

namespace kolva::settings {
namespace {

class SkinPageTest : public WindowTest {
 protected:
  SkinPageTest() {
    FakeSkinTool::Skin blue;
    blue.id = "blue";
    // Both skins get this name, so the row must add the id. The markup characters must come out in
    // the row as they are.
    blue.name = blue.englishName = "<b>A&B</b>";
    blue.base = "moon_dark";
    FakeSkinTool::Skin other = blue;
    other.id = "other";
    tool().skins = {blue, other};
    EXPECT_TRUE(context.parts().router->select(SettingsPage::skin));
    // Rows 2 and 3 are the skins; two rows that don't come from the tool stand before them.
    EXPECT_TRUE(QTest::qWaitFor([this] { return rows().size() == 4; }, 30000));
  }

  FakeSkinTool& tool() { return dynamic_cast<FakeSkinTool&>(*context.parts().skinTool); }
  SkinListView& list() { return *window.findChild<SkinListView*>(); }
  // Settles first, so each call also runs the event loop.
  std::vector<SkinRow> rows() {
    settle();
    return list().rows();
  }
  // The button is counted among the push buttons inside the row. A failed ASSERT leaves only this
  // method, and the test goes on.
  void press(const char* row, int button) {
    auto* control = window.findChild<Row*>(row)->findChildren<QPushButton*>().at(button);
    ASSERT_TRUE(control->isEnabled()) << row << button;
    QTest::mouseClick(control, Qt::LeftButton);
    settle();
  }
};

TEST_F(SkinPageTest, AChosenSkinIsWornAtOnce) {
  EXPECT_EQ(rows()[2].name, "<b>A&B</b> (blue)");  // told apart from the other
  list().setCurrentRow(2);
  settle();
  press("skin-use", 0);
  EXPECT_EQ(model().string("skin"), "blue");
  EXPECT_EQ(model().string("theme"), "moon_dark");
  EXPECT_TRUE(rows()[2].inUse);
  EXPECT_FALSE(window.findChild<Row*>("skin-use")->findChild<QPushButton*>()->isEnabled());

  // After this click the skin is chosen for a look: "skin" is empty and button 2 writes
  // "skin_dark".
  QTest::mouseClick(control<Switch>("skin-follow"), Qt::LeftButton);
  settle();
  EXPECT_EQ(model().string("skin"), "");
  list().setCurrentRow(3);
  settle();
  press("skin-use", 2);
  EXPECT_EQ(model().string("skin_dark"), "other");
}

// The list stands between other rows, on a page that takes its height from them.
TEST_F(SkinPageTest, TheListGrowsWithTheSkins) {
  const auto expectRoom = [this](int count) {
    ASSERT_TRUE(QTest::qWaitFor([&] { return list().count() == count; }, 30000));
    // The last item must lie inside the viewport, that is, be seen without scrolling.
    const QRect last = list().visualItemRect(list().item(count - 1));
    EXPECT_TRUE(list().viewport()->rect().contains(last)) << count;
    const Row& row = *window.findChild<Row*>("skins");
    EXPECT_GE(row.height(), list().height()) << count;
    const QWidget& column = *window.findChild<Page*>()->widget();
    EXPECT_EQ(column.height(), column.heightForWidth(column.width())) << count;
  };
  expectRoom(4);
  for (const char* id : {"red", "green", "grey"}) {
    tool().skins.push_back(tool().skins.front());
    tool().skins.back().id = id;
  }
  // The tool's skins were changed behind the controller's back, so it has to load them again: 4
  // rows and 3 new ones make 7.
  context.parts().skins->load();
  expectRoom(7);
}

TEST_F(SkinPageTest, ARemovedSkinIsTakenOutOfTheSettingsFirst) {
  const auto& skins = context.parts().skins;
  model().chooseSkin(JSONValue::Object{{"skin", "blue"}});
  skins->askRemove("blue", context.parts().text->strings());
  ASSERT_TRUE(skins->question());
  const auto removed = skins->answerRemove(true);
  EXPECT_TRUE(QTest::qWaitFor([&] { return removed.finished(); }, 30000));
  EXPECT_EQ(model().string("skin"), "");
  EXPECT_EQ(rows().size(), 3U);
}

}  // namespace
}  // namespace kolva::settings
