/*
 * Drives the phrases page with clicks and keys. It opens the editor from the button in the list's
 * row, types a code, fills in the text, saves with Return and checks the row that appears.
 */
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QPushButton>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/ui/parts/sheet.h"

namespace kolva::settings {
namespace {

TEST_F(WindowTest, APhraseIsWrittenInTheEditorAndListed) {
  ASSERT_TRUE(context.parts().router->select(SettingsPage::phrases));
  settle();
  auto* add = window.detailPane()->findChild<Row*>("phrases-list")->findChild<QPushButton*>();
  ASSERT_TRUE(QTest::qWaitFor([add] { return add->isEnabled(); }, 30000));
  auto* list = control<QListWidget>("phrases-rows");
  const int before = list->count();

  QTest::mouseClick(add, Qt::LeftButton);
  settle();
  auto* sheet = window.findChild<Sheet*>("phrase-editor");
  ASSERT_TRUE(sheet && sheet->isVisible());
  auto* code = control<QLineEdit>("phrase-code");
  // Asks the field as Qt asks it for an input method. The answer must be false, so that keys reach
  // the code as plain letters and are not composed.
  QInputMethodQueryEvent inputMethod(Qt::ImEnabled);
  QCoreApplication::sendEvent(code, &inputMethod);
  EXPECT_FALSE(inputMethod.value(Qt::ImEnabled).toBool());
  QTest::keyClicks(code, "QM1");
  EXPECT_EQ(code->text(), "qm1");
  // Leaves "qm", which the new row must start with.
  QTest::keyClick(code, Qt::Key_Backspace);
  control<QPlainTextEdit>("phrase-text")->setPlainText("one\ntwo");
  settle();
  QTest::keyClick(code, Qt::Key_Return);
  EXPECT_TRUE(QTest::qWaitFor([sheet] { return !sheet->isVisible(); }, 30000));
  EXPECT_TRUE(QTest::qWaitFor([&] { return list->count() == before + 1; }, 30000));
  // The old count is the index of the appended row. Of the two lines of text, the row shows the
  // first and an ellipsis.
  EXPECT_TRUE(list->item(before)->text().startsWith("qm"));
  EXPECT_TRUE(list->item(before)->text().endsWith("one…"));
}

}  // namespace
}  // namespace kolva::settings
