/*
 * Edits one cell of the punctuation table and checks how Return and Escape work in two steps. The
 * first press settles the cell, the second the sheet. The lambdas share `sheet`, which open()
 * sets, so open() must run before the others are called.
 */
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/ui/parts/sheet.h"

namespace kolva::settings {
namespace {

TEST_F(WindowTest, ReturnTakesACellAndASecondOneSavesTheTable) {
  ASSERT_TRUE(context.parts().router->select(SettingsPage::advanced));
  settle();
  const auto saved = [this] { return model().value("punctuation.keys").serialized(); };
  Sheet* sheet = nullptr;
  const auto cell = [&] { return sheet->findChild<QLineEdit*>("cell < half"); };
  const auto open = [&] {
    QTest::mouseClick(control<QPushButton>("punctuation"), Qt::LeftButton);
    sheet = window.detailPane()->findChild<Sheet*>();
    ASSERT_NE(sheet, nullptr);
    ASSERT_TRUE(QTest::qWaitFor([&] { return sheet->isVisible(); }, 30000));
    cell()->setFocus();
    cell()->selectAll();
  };
  const auto isClosed = [&] { return !sheet->isVisible(); };

  open();
  const QString before = cell()->text();
  // open() has selected the old text, so typing replaces it. Spaces part the texts of a cell: "a b
  // c" makes three and is refused, "x y" makes two and is saved as a list.
  QTest::keyClicks(cell(), "a b c");
  QTest::keyClick(cell(), Qt::Key_Return);
  EXPECT_EQ(cell()->text(), before) << "three texts are too many";
  EXPECT_TRUE(sheet->findChild<QLabel*>("notice")->isVisible());
  cell()->selectAll();
  QTest::keyClicks(cell(), "x y");
  QTest::keyClick(cell(), Qt::Key_Return);
  EXPECT_TRUE(sheet->isVisible());
  QTest::keyClick(cell(), Qt::Key_Return);
  EXPECT_TRUE(QTest::qWaitFor(isClosed, 30000));
  EXPECT_EQ(saved(), R"([{"half":["x","y"],"key":"<"}])");

  open();
  // The first Escape puts back the saved "x y" and leaves the sheet open; the second closes it.
  QTest::keyClicks(cell(), "z");
  QTest::keyClick(cell(), Qt::Key_Escape);
  EXPECT_EQ(cell()->text(), "x y");
  EXPECT_TRUE(sheet->isVisible());
  QTest::keyClick(cell(), Qt::Key_Escape);
  EXPECT_TRUE(isClosed());
}

}  // namespace
}  // namespace kolva::settings
