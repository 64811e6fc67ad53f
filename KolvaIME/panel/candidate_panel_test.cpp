/*
 * Drives a real panel under a test application and checks what it reports, where its windows stand
 * and which colours it paints. The fixture offers three candidates on the first of three pages.
 * The panel reads `dark` and `options` through callbacks, so a test changes them and then calls
 * desktopChanged. Mouse and wheel events go straight to the view and are handled before the
 * sending returns. Screen positions count upward, so minY is the lower edge of a window.
 */
#include "KolvaIME/panel/candidate_panel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QMouseEvent>
#include <QWheelEvent>
#include <fstream>

#include "KolvaIME/panel/panel_candidate_window.h"
#include "KolvaIME/panel/panel_painter.h"
#include "KolvaIME/panel/panel_status_indicator.h"
#include "KolvaIME/panel/screen_space.h"
#include "KolvaIME/panel/test_application.h"
#include "engine/skins/test_pictures.h"
#include "platform/test_folder.h"

namespace kolva {
namespace {

using testing::ElementsAre;

struct CandidatePanelTest : testing::Test {
  CandidatePanelTest() {
    // The panel needs the application to exist. That is why it is an optional, filled here and not
    // among the members.
    testApplication();
    panel.emplace(CandidatePanel::Desktop{.isDark = [this] { return dark; },
                                          .displayOptions = [this] { return options; }});
    content.page.items = {{"你好"}, {"拟好"}, {"你"}};
    content.page.highlighted = 0;
    content.page.extent = {.knownCount = 9};
    content.pageTotal = 3;
  }

  void click(const Rect& rect, Qt::MouseButton button = Qt::LeftButton) {
    const QPointF at(rect.x + rect.width / 2, rect.y + rect.height / 2);
    QMouseEvent event(QEvent::MouseButtonPress, at, at, button, button, {});
    QCoreApplication::sendEvent(&panel->view(), &event);
  }
  void turnWheel(int angle) {
    // The angle is in eighths of a degree, so 120 is one notch of a usual wheel.
    QWheelEvent event({5, 5}, {5, 5}, {}, {0, angle}, {}, {}, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(&panel->view(), &event);
  }

  bool dark = false;
  DisplayOptions options;
  std::optional<CandidatePanel> panel;
  CandidateWindowContent content;
};

TEST_F(CandidatePanelTest, TellsWhatIsClicked) {
  std::vector<std::string> heard;
  panel->setHandlers(
      {.onCandidateSelected = [&](int i) { heard.push_back("row " + std::to_string(i)); },
       .onPageRequested =
           [&](CandidatePageDirection d) {
             heard.push_back(d == CandidatePageDirection::next ? "next" : "previous");
           }});
  panel->update(content);
  const CandidateWindowLayout& layout = panel->layout();
  click(layout.rows[1].highlightRect);
  click(layout.rows[2].highlightRect, Qt::RightButton);
  click(layout.previousButtonRect);  // this is the first page
  click(layout.nextButtonRect);
  turnWheel(120);
  turnWheel(-120);
  turnWheel(-60);
  turnWheel(-60);
  // The left click gives "row 1" and the next button the first "next". The right click, the
  // previous button and the turn upward on the first page give nothing. The turn by -120 gives the
  // second "next", and the two by -60 add up to the third.
  EXPECT_THAT(heard, ElementsAre("row 1", "next", "next", "next"));
}

TEST_F(CandidatePanelTest, StaysOnTheScreen) {
  panel->update(content);
  const Rect screen = currentScreens().usable[0];
  // A caret in the lower right corner: the window has no room below it and goes above, and it is
  // pushed left until it ends at the edge of the screen.
  panel->show({screen.maxX() - 2, screen.minY(), 2, 18});
  EXPECT_TRUE(panel->isVisible());
  const Rect frame = panel->frame();
  EXPECT_EQ(frame.maxX(), screen.maxX());
  EXPECT_EQ(frame.minY(), screen.minY() + 18 + candidateCaretGap);
  EXPECT_EQ(frame.width, panel->layout().size.width);

  // Forgets the side chosen for the first caret, so that the next show decides afresh.
  panel->resetPlacement();
  panel->show({100, 400, 2, 18});
  // With room below, the upper edge of the window lies one gap under the caret.
  EXPECT_EQ(panel->frame().maxY(), 400 - candidateCaretGap);
}

TEST_F(CandidatePanelTest, DrawsTheSchemeOfTheDesktop) {
  const auto catalog = ThemeCatalog::parse(
      R"({"preset_color_schemes":{"moon_light":{"back_color":16777215,"text_color":0},
          "moon_dark":{"back_color":1118481,"text_color":16777215}}})");
  ASSERT_TRUE(catalog);
  panel->configure({.followSystem = true}, *catalog);
  panel->update(content);
  const auto background = [&] {
    const QImage image = panel->view().grab().toImage();
    // Halfway across and 4 points from the top, where the test expects plain background.
    return image.pixelColor(image.width() / 2, 4);
  };
  EXPECT_EQ(background(), QColor(255, 255, 255));
  dark = true;
  panel->desktopChanged();
  // 1118481 is 0x111111, so 17 in each channel; 16777215 above is 0xFFFFFF, white.
  EXPECT_EQ(background(), QColor(17, 17, 17));

  const Rect selected = panel->layout().rows[0].highlightRect;
  // Near the right end of the highlight, to keep clear of the candidate's text.
  EXPECT_EQ(panel->view().grab().toImage().pixelColor(selected.right() - 6, selected.top() + 2),
            qtColor(panel->configuredLook().hilitedBack));

  // More contrast replaces the colours of the scheme: black on a dark desktop, the window colour
  // of Qt's palette on a light one.
  options.increaseContrast = true;
  panel->desktopChanged();
  EXPECT_EQ(background(), QColor(Qt::black));
  dark = false;
  panel->desktopChanged();
  EXPECT_EQ(background(), QGuiApplication::palette().color(QPalette::Window));
}

TEST_F(CandidatePanelTest, WearsASkinAndItsFigures) {
  const platform::TestFolder folder;
  const std::string file = folder / "a.png";
  // The length is given because the pixel holds zero bytes, at which a plain C string would end.
  std::ofstream(file) << mivora::plain_png(30, 20, std::string_view("\xFF\0\0\xFF", 4));
  const SkinImageRef red{.file = file, .width = 30, .height = 20};
  CandidateStyle style;
  style.skinApplied = true;
  SkinLook& look = style.skin.emplace();
  look.imageSignature = "ink|a.png";
  look.background = {red, {5, 5, 5, 5}, 1};
  look.shadow = {{0, 0, 0, 99}, 4, 0, 2};
  // The anchor is the lower right corner of the window and the pivot the upper right corner of the
  // figure, so the figure hangs below the window with their right edges in line.
  look.decorations = {{.image = red, .width = 30, .height = 20, .anchor = {1, 1}, .pivot = {1, 0}}};

  int begun = 0;
  int ended = 0;
  panel->skinCrashGuard = {[&](const std::string&) { begun++; },
                           [&](const std::string&) { ended++; }};
  panel->configure(style, {});
  panel->update(content);
  // The guard is called once, although the picture serves as background and as decoration.
  EXPECT_EQ(begun, 1);
  EXPECT_EQ(panel->view().grab().toImage().pixelColor(panel->frame().width / 2, 4),
            QColor(Qt::red));
  panel->show({100, 400, 2, 18});
  ASSERT_TRUE(panel->overlays().back() && panel->overlays().front());
  const Rect frame = panel->frame();
  const Rect figure = fromQtScreen(panel->overlays().front()->geometry());
  // For a window whose right edge is at 300 and lower edge at 200, the figure starts at 270 and
  // 180.
  EXPECT_EQ(figure, (Rect{frame.maxX() - 30, frame.minY() - 20, 30, 20}));
  // The window behind reaches 4 points further left, to hold the shadow.
  EXPECT_EQ(fromQtScreen(panel->overlays().back()->geometry()).minX(), frame.minX() - 4);

  panel->move({150, 400, 2, 18});
  // The caret went from 100 to 150, and the figure goes the same 50 points.
  EXPECT_EQ(fromQtScreen(panel->overlays().front()->geometry()).minX(), figure.minX() + 50);
  panel->hide();
  EXPECT_FALSE(panel->overlays().front()->isVisible());
  const int before = begun;
  panel->configure(style, {});
  EXPECT_EQ(begun, before) << "the same pictures are kept";
  // Each beginning had its end, so the guard is not left open after decoding.
  EXPECT_EQ(ended, begun);
}

TEST_F(CandidatePanelTest, SparklesWhileACandidateIsNewlyRecommended) {
  panel->update(content);
  EXPECT_FALSE(panel->isSparkling());
  content.page.items[1].recommended = true;
  // The sparkle starts with the update itself; the window need not be shown.
  panel->update(content);
  EXPECT_TRUE(panel->isSparkling());
  content.page.items[1].recommended = false;
  panel->update(content);
  EXPECT_FALSE(panel->isSparkling());
}

TEST_F(CandidatePanelTest, BelongsToTheLastOwner) {
  PanelCandidateWindow window(*panel);
  const auto first = std::make_shared<int>();
  const auto second = std::make_shared<int>();
  int clicks = 0;
  window.setHandlers(first, {});
  window.setHandlers(second, {.onCandidateSelected = [&](int) { clicks++; }});
  // The first owner has already been replaced, so its clearing must leave the handlers of the
  // second in place.
  window.clearHandlers(first);
  window.update(content);
  EXPECT_EQ(window.displayedCandidateCount(), 3);
  click(panel->layout().rows[0].highlightRect);
  EXPECT_EQ(clicks, 1);
  window.clearHandlers(second);
  click(panel->layout().rows[0].highlightRect);
  // The second owner did clear its own handlers, so this click is not counted.
  EXPECT_EQ(clicks, 1);
}

TEST_F(CandidatePanelTest, TellsTheModeBelowTheCaret) {
  // The indicator gets a function and not a theme, so it can ask for the look that holds when it
  // is shown.
  PanelStatusIndicator indicator([this] { return panel->readableLook(); });
  indicator.show("中", {100, 400, 2, 18}, 0);
  EXPECT_TRUE(indicator.badge().isVisible());
  EXPECT_EQ(indicator.badge().width(), 36);
  // Column 18 is the middle of the 36 points, and row 3 should lie above the character, on plain
  // background.
  EXPECT_EQ(indicator.badge().grab().toImage().pixelColor(18, 3),
            qtColor(panel->configuredLook().background));
  EXPECT_EQ(fromQtScreen(indicator.badge().geometry()).maxY(), 400 - candidateCaretGap);
  indicator.hide();
  EXPECT_FALSE(indicator.badge().isVisible());
}

}  // namespace
}  // namespace kolva
