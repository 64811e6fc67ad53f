/*
 * Puts five questions to one confirmation and compares the answers in order: Return, Escape,
 * closing and a newer question refuse, and the click allows.
 */
#include "KolvaIME/menu/plugin_confirmation.h"

#include <gmock/gmock.h>

#include <QDialog>
#include <QKeyEvent>
#include <QPushButton>

#include "KolvaIME/panel/test_application.h"

namespace kolva {
namespace {

using testing::ElementsAre;

TEST(PluginConfirmation, TakesOnlyOneButtonForAYes) {
  testApplication();
  PluginConfirmation confirmation;
  std::vector<bool> answers;
  const auto ask = [&] {
    confirmation.ask({"May it run?", "Text", "", "Allow", "Don't Allow"},
                     [&](bool allowed) { answers.push_back(allowed); });
    return confirmation.windowForTesting();
  };
  for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Escape}) {
    QKeyEvent press(QEvent::KeyPress, key, Qt::NoModifier);
    QApplication::sendEvent(ask(), &press);
  }
  ask()->close();
  // Left open for the next ask to refuse; this is the fourth false.
  ask();
  ask()->findChild<QPushButton*>()->click();
  // Nothing is pending any more, so no sixth answer may appear.
  confirmation.withdraw();
  EXPECT_THAT(answers, ElementsAre(false, false, false, false, true));
}

}  // namespace
}  // namespace kolva
