/*
 * Checks the overlay's text helpers with a made-up measure, then drives the real overlay through
 * its public interface. The fixture makes and starts an overlay for each test, and its helpers run
 * the queued updates before they look for the visible window. Tests therefore change the state
 * first and read the window through `panel` or `width`. Clicks are sent as Qt mouse events
 * straight to the view.
 */
#include "KolvaIME/voice/voice_overlay.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QMouseEvent>
#include <QScreen>
#include <cstdlib>

#include "KolvaIME/panel/test_application.h"
#include "KolvaIME/voice/overlay_view.h"
#include "platform/main_queue.h"

namespace kolva {
namespace {

// A character is ten wide.
double tens(const QString& text) { return 10.0 * static_cast<double>(text.size()); }

// Six characters are 60 wide. In a room of 50 the ellipsis and the last four fit; in 5 not even
// the ellipsis does, yet it stays. A long plugin name is cut to 40 characters, and in 240 the
// whole line has to come down to 24 characters, so the name becomes "abc…".
TEST(OverlayTexts, AreCutToTheirRoom) {
  EXPECT_EQ(fittedTail("abcdef", 60, tens), "abcdef");
  EXPECT_EQ(fittedTail("abcdef", 50, tens), "…cdef");
  EXPECT_EQ(fittedTail("abcdef", 5, tens), "…");
  EXPECT_EQ(singleLine("a\r\nb\tc\u2028d"), "a b c d");
  EXPECT_EQ(waitingText("Ears", 3, true, 1000, tens), "Recognizing 3 s · Ears · Esc cancels");
  EXPECT_EQ(waitingText(QString(60, 'x'), 3, false, 1000, tens),
            "正在识别 3 秒 · " + QString(40, 'x') + " · Esc 取消");
  EXPECT_EQ(waitingText("abcdef", 3, false, 240, tens), "正在识别 3 秒 · abc… · Esc 取消");
}

// A named language decides by itself; "auto" leaves it to the desktop's preference.
TEST(OverlayTexts, SpeakTheLanguageOfTheSettings) {
  EXPECT_TRUE(usesEnglish("en-US", true));
  EXPECT_FALSE(usesEnglish("zh-CN", false));
  EXPECT_FALSE(usesEnglish("auto", true));
  EXPECT_TRUE(usesEnglish("auto", false));
}

struct VoiceOverlayTest : testing::Test {
  VoiceOverlayTest() {
    // Qt needs its application before the first widget.
    testApplication();
    // Reads the member at each call, so a test can change the theme while the overlay lives.
    ui = makeVoiceOverlay({.isDark = [this] { return dark; }, .prefersChinese = true});
    ui->start([this] { ++clicks; });
  }
  ~VoiceOverlayTest() override { ui->stop(); }

  void update() {
    // First the queue, which changes the window, then the events that Qt has made of it.
    platform::main_queue().drain();
    QApplication::processEvents();
  }
  VoiceOverlayView* panel() {
    update();
    for (QWidget* window : QApplication::topLevelWidgets()) {
      // A window that was prepared but not shown exists too, so visibility decides.
      if (auto* view = dynamic_cast<VoiceOverlayView*>(window); view && view->isVisible()) {
        return view;
      }
    }
    return nullptr;
  }
  int width() {
    const VoiceOverlayView* view = panel();
    return view ? view->width() : 0;
  }
  // For people to look at, when KOLVA_PICTURES names a folder.
  void picture(const char* name) {
    const char* folder = std::getenv("KOLVA_PICTURES");
    if (folder) panel()->grab().save(QDir(folder).filePath(QString("voice-%1.png").arg(name)));
  }

  bool dark = false;
  int clicks = 0;
  std::unique_ptr<mivora::VoiceUi> ui;
};

TEST_F(VoiceOverlayTest, StandsInTheMiddleNearTheLowerEdge) {
  EXPECT_EQ(panel(), nullptr);
  ui->show_listening("");
  const VoiceOverlayView* view = panel();
  ASSERT_TRUE(view);
  EXPECT_EQ(view->size(), QSize(236, 52));
  const QRect screen = QGuiApplication::primaryScreen()->availableGeometry();
  EXPECT_EQ(view->x(), screen.x() + (screen.width() - 236) / 2);
  // Qt counts downwards: the panel's 52 and the 72 below it end at the lower edge of the usable
  // screen.
  EXPECT_EQ(view->y() + 52 + 72, screen.y() + screen.height());
  ui->show_partial("你好");
  EXPECT_EQ(width(), 560);
  ui->hide();
  EXPECT_EQ(panel(), nullptr);
}

TEST_F(VoiceOverlayTest, ShowsEachStateOfADictation) {
  for (const char* theme : {"light", "dark"}) {
    dark = theme == std::string("dark");
    const auto look = [&](const char* name) { picture((std::string(name) + "-" + theme).c_str()); };
    ui->show_listening("");
    // The levels run through 0.1, 0.3, 0.5, 0.7 and 0.9.
    for (int i = 0; i < 30; ++i)
      ui->add_level(0.5f + 0.4f * static_cast<float>(i % 5 - 2) / 2, true);
    EXPECT_EQ(width(), 236);
    look("listening");
    ui->show_partial("今天天气很好，我们出去走走吧，今天天气很好，我们出去走走吧，去哪里都可以");
    look("partial");
    // The partial text is kept, so the panel stays wide; `show_recognizing` then drops it.
    ui->show_waiting("Open Ears", 3, true);
    EXPECT_EQ(width(), 560);
    look("kept");
    ui->show_recognizing();
    EXPECT_EQ(width(), 236);
    look("recognizing");
    ui->show_listening("Open Ears");
    EXPECT_EQ(width(), 560);
    look("plugin");
    ui->show_waiting("Open Ears", 0, true);  // its name alone is no text to keep
    EXPECT_LT(width(), 560);
    look("waiting");
    ui->show_message(VoiceMessage::noModel);
    EXPECT_GE(width(), 200);
    look("message");
  }
}

TEST_F(VoiceOverlayTest, TheStopButtonEndsTheRecording) {
  const auto click = [this](QPointF from, QPointF to) {
    VoiceOverlayView* view = panel();
    QMouseEvent down(QEvent::MouseButtonPress, from, from, Qt::LeftButton, Qt::LeftButton, {});
    QCoreApplication::sendEvent(view, &down);
    QMouseEvent up(QEvent::MouseButtonRelease, to, to, Qt::LeftButton, Qt::NoButton, {});
    QCoreApplication::sendEvent(view, &up);
  };
  ui->show_listening("");
  // A press and a release count only when both are on the button; a small move within it does no
  // harm.
  click({210, 26}, {100, 26});
  click({100, 26}, {210, 26});
  EXPECT_EQ(clicks, 0);
  click({210, 26}, {212, 30});
  EXPECT_EQ(clicks, 1);
  ui->show_recognizing();
  // The same click does nothing once the recording is over.
  click({210, 26}, {210, 26});
  EXPECT_EQ(clicks, 1);
}

}  // namespace
}  // namespace kolva
