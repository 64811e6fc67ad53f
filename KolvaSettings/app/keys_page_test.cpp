/*
 * Tests the page where shortcuts are recorded. A click on a row's key button starts the recording,
 * key events sent to the window supply the combination, and the outcome is read from the button's
 * text or the model. The last test works a choice box from the keyboard instead. Keys are given as
 * the kernel's codes, not as Qt's.
 */
#include <linux/input-event-codes.h>

#include <QtGui/QKeyEvent>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/ui/parts/controls.h"

namespace kolva::settings {
namespace {

class KeysPageTest : public WindowTest {
 protected:
  KeysPageTest() {
    EXPECT_TRUE(context.parts().router->select(SettingsPage::keys));
    settle();
  }

  QPushButton* keyOf(const char* anchor) {
    return window.findChild<Row*>(anchor)->findChild<QPushButton*>("key");
  }
  void record(const char* anchor, std::vector<int> codes) {
    QTest::mouseClick(keyOf(anchor), Qt::LeftButton);
    press(codes);
    settle();
  }
  // As a keyboard sends them.
  void press(const std::vector<int>& codes) {
    // All keys go down before the first comes up, so Ctrl, Alt and K are held together.
    for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
      for (const int code : codes) {
        // XKB numbers keys 8 higher than the kernel: KEY_K is 37 and goes out as 45. Qt's key is 0
        // and no modifier is set, so the window can only go by this number.
        QKeyEvent event(type, 0, Qt::NoModifier, code + 8, 0, 0);
        QCoreApplication::sendEvent(&window, &event);
      }
    }
  }
};

TEST_F(KeysPageTest, APressedKeyIsTheKeyFromThenOn) {
  record("switch-punct", {KEY_LEFTCTRL, KEY_LEFTALT, KEY_K});
  EXPECT_EQ(model().string("shortcuts.punct_toggle"), "Ctrl+Alt+K");
  EXPECT_EQ(keyOf("switch-punct")->text(), "Ctrl + Alt + K");

  // The combination already belongs to switch-punct, so switch-style has to keep its own.
  record("switch-style", {KEY_LEFTCTRL, KEY_LEFTALT, KEY_K});
  EXPECT_EQ(keyOf("switch-style")->text(), "Ctrl + ;") << "somebody has it";

  // What many applications use is refused, and the recording goes on until Escape.
  record("switch-style", {KEY_LEFTCTRL, KEY_F});
  // The text shown while recording is kept, to recognise the same state on switch-shape later.
  const QString waiting = keyOf("switch-style")->text();
  EXPECT_NE(waiting, "Ctrl + ;");
  press({KEY_ESC});
  settle();
  EXPECT_EQ(keyOf("switch-style")->text(), "Ctrl + ;");

  // A second key takes over from the first.
  QTest::mouseClick(keyOf("switch-style"), Qt::LeftButton);
  QTest::mouseClick(keyOf("switch-shape"), Qt::LeftButton);
  settle();
  EXPECT_EQ(keyOf("switch-style")->text(), "Ctrl + ;");
  EXPECT_EQ(keyOf("switch-shape")->text(), waiting);
  press({KEY_F5});
  // There is no settle before this: the value has to be in the model once the key events are
  // handled.
  EXPECT_EQ(model().string("shortcuts.shape_toggle"), "F5");
}

TEST_F(KeysPageTest, ATapCanBeOfOneSide) {
  auto* side = window.findChild<Row*>("switch-ascii")->findChild<ChoiceBox*>();
  ASSERT_TRUE(side && side->isVisible());
  side->setFocus();
  QTest::keyClick(side, Qt::Key_End);
  settle();
  EXPECT_EQ(model().value("ascii_composer.switch_key.Shift_L"), JSONValue("noop"));
  EXPECT_EQ(model().value("ascii_composer.switch_key.Shift_R"), JSONValue("code"));
}

}  // namespace
}  // namespace kolva::settings
