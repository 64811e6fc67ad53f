/*
 * Checks how the preedit line is cut into runs, where its caret goes and how a long line scrolls.
 * Each case builds a PreeditInput, sends it through lay(), which fills in a request with fixed
 * heights and a measure of 10 points a character, and compares the geometry that comes back. With
 * that measure the expected positions can be worked out by hand from the default config.
 */
#include "KolvaIME/window/preedit_geometry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/graphemes.h"

namespace kolva {
namespace {

using testing::ElementsAre;
using Kind = PreeditRunKind;

const LayoutConfig config;

// Every character is 10 points wide, and the line 20 high.
PreeditGeometry lay(const PreeditInput& input, double currentWidth = 400, bool auxError = false,
                    bool markAuxError = false, double maxWidth = 0) {
  // A copy, so that the maxWidth of one test does not reach the shared config.
  LayoutConfig c = config;
  c.maxWidth = maxWidth;
  return calculatePreeditGeometry(
      {.input = input,
       .config = c,
       .rowHeight = 20,
       .textHeight = 20,
       .currentWidth = currentWidth,
       .auxError = auxError,
       .markAuxError = markAuxError,
       .measure = [](std::string_view text) { return 10.0 * platform::graphemes(text).size(); }});
}

// Leaves out the rectangles, so that a test can compare order, text and kind of the runs alone.
std::vector<std::pair<std::string, Kind>> runs(const PreeditGeometry& line) {
  std::vector<std::pair<std::string, Kind>> result;
  for (const PreeditRun& run : line.runs) result.emplace_back(run.text, run.kind);
  return result;
}

TEST(PreeditGeometry, SeparatesSyllablesAndStyles) {
  // The ranges count bytes: 你 takes 0 to 2, h is 3, a is 4, o is 5, the apostrophe 6, m and a are
  // 7 and 8, x is 9. Cursor 10 is therefore the end of the text.
  const auto input = PreeditInput::make("你hao'max", {.cursor = 10,
                                                      .convertedPrefix = 3,
                                                      .focusedStart = 3,
                                                      .focusedEnd = 6,
                                                      .hasSyllableBoundaries = true,
                                                      .auxSuffixBytes = 1,
                                                      .correctedStart = 4,
                                                      .correctedEnd = 5});
  const PreeditGeometry line = lay(input);
  EXPECT_THAT(runs(line),
              ElementsAre(std::pair("你", Kind::converted), std::pair("h", Kind::active),
                          std::pair("a", Kind::corrected), std::pair("o", Kind::active),
                          std::pair("'", Kind::separator), std::pair("ma", Kind::active),
                          std::pair("x", Kind::auxSuffix)));
  EXPECT_EQ(line.runs[1].rect.left(), config.marginX + 10 + config.preeditConfirmedGap);
  EXPECT_TRUE(line.runs[1].focused);
  EXPECT_FALSE(line.runs[5].focused);
  EXPECT_EQ(line.cursorRect, Rect()) << "a caret at the end is not drawn";

  EXPECT_THAT(runs(lay(input, 400, true, true)).back(), std::pair("×", Kind::auxError));
}

TEST(PreeditGeometry, SplitsTheRunAroundTheCaret) {
  const PreeditGeometry line = lay(PreeditInput::make("nihao", {.cursor = 2}));
  EXPECT_THAT(runs(line),
              ElementsAre(std::pair("ni", Kind::active), std::pair("hao", Kind::active)));
  // "ni" is 20 wide and a gap of 1 follows, hence 21. The caret is 2 wide with another gap of 1
  // behind it, so "hao" starts at 24.
  EXPECT_EQ(line.cursorRect.left(), config.marginX + 21);
  EXPECT_EQ(line.runs[1].rect.left(), config.marginX + 24);
}

TEST(PreeditGeometry, ScrollsToTheEndOfALongLine) {
  // 20 characters need 200 points, but the window may be 120 wide at most.
  const PreeditGeometry line =
      lay(PreeditInput::plain("abcdefghijklmnopqrst"), 0, false, false, 120);
  EXPECT_TRUE(line.scrolled);
  EXPECT_EQ(line.requiredWidth, 120);
  ASSERT_EQ(line.runs.size(), 2u);
  EXPECT_EQ(line.runs[0].text, "…");
  EXPECT_EQ(line.runs[1].text.back(), 't');
  EXPECT_GE(line.runs[1].rect.left(), line.runs[0].rect.right());
  EXPECT_LE(line.runs[1].rect.right(), 120 - config.marginX);
}

TEST(PreeditGeometry, AnEmptyLineStillHasItsPlace) {
  const PreeditGeometry line = lay(PreeditInput::plain(""));
  EXPECT_TRUE(line.runs.empty());
  EXPECT_EQ(line.rect, Rect::edges(12, 12, 388, 32));
}

}  // namespace
}  // namespace kolva
