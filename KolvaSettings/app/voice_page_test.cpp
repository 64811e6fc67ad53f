#include <linux/input-event-codes.h>

#include <QtGui/QKeyEvent>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/ui/parts/controls.h"

namespace kolva::settings {
namespace {

TEST_F(WindowTest, TheVoiceKeyIsSetAndHeldOnItsOwnPage) {
  ASSERT_TRUE(context.parts().router->select(SettingsPage::voice));
  settle();
  auto* row = window.findChild<Row*>("voice-key");
  ASSERT_NE(row, nullptr);
  QTest::mouseClick(row->findChild<QPushButton*>("key"), Qt::LeftButton);
  for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
    QKeyEvent event(type, 0, Qt::NoModifier, KEY_RIGHTSHIFT + 8, 0, 0);
    QCoreApplication::sendEvent(&window, &event);
  }
  settle();
  EXPECT_EQ(model().value("ascii_composer.switch_key.Shift_R"), JSONValue("toggle_voice"));

  auto* mode = row->findChild<ChoiceBox*>("mode");
  ASSERT_NE(mode, nullptr);
  mode->setFocus();
  QTest::keyClick(mode, Qt::Key_End);
  EXPECT_EQ(model().string("voice.key_mode"), "hold");
}

}  // namespace
}  // namespace kolva::settings
