/*
 * Tests the voice page of a whole settings window: setting the voice key, choosing how it works,
 * and changing to another installed model. Clicks and key events go to the widgets, and the
 * results are read from the model.
 */
#include <linux/input-event-codes.h>

#include <QtGui/QKeyEvent>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "formats/test_voice_model.h"

namespace kolva::settings {
namespace {

class VoicePageTest : public WindowTest {
 protected:
  VoicePageTest() {
    EXPECT_TRUE(context.parts().router->select(SettingsPage::voice));
    settle();
  }
};

TEST_F(VoicePageTest, TheVoiceKeyIsSetHereAndCanBeHeld) {
  auto* row = window.findChild<Row*>("voice-key");
  ASSERT_NE(row, nullptr);
  QTest::mouseClick(row->findChild<QPushButton*>("key"), Qt::LeftButton);
  for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
    // The event has no Qt key, only a scan code, so "F9" has to come from that. Scan codes under
    // X11 and Wayland are the kernel's key codes plus 8.
    QKeyEvent event(type, 0, Qt::NoModifier, KEY_F9 + 8, 0, 0);
    QCoreApplication::sendEvent(&window, &event);
  }
  EXPECT_EQ(model().string("shortcuts.voice_input"), "F9");

  auto* mode = row->findChild<ChoiceBox*>("mode");
  ASSERT_NE(mode, nullptr);
  mode->setFocus();
  QTest::keyClick(mode, Qt::Key_End);
  EXPECT_EQ(model().string("voice.key_mode"), "hold");
}

TEST_F(VoicePageTest, AnotherInstalledModelIsOneClickAway) {
  PackController& packs = *context.parts().packs;
  ASSERT_TRUE(QTest::qWaitFor([&] { return packs.ready(); }, 30000));
  const std::string local = *packs.dataFolder() + "/local";
  install_stand_in(local, mivora::voice::VoiceModel::SenseVoice);
  install_stand_in(local, mivora::voice::VoiceModel::Qwen3Asr);
  packs.refresh();
  auto* row = window.findChild<Row*>("voice-model-qwen");
  ASSERT_NE(row, nullptr);
  auto* use = row->findChild<QPushButton*>();
  ASSERT_TRUE(QTest::qWaitFor([&] { return use->isVisible(); }, 30000));
  QTest::mouseClick(use, Qt::LeftButton);
  EXPECT_EQ(model().string("voice.model"), "qwen3-asr");
  // The button goes away once its model is the one in use.
  EXPECT_TRUE(QTest::qWaitFor([&] { return !use->isVisible(); }, 30000));
  std::filesystem::remove_all(local);
}

}  // namespace
}  // namespace kolva::settings
