/*
 * Checks the layout of the whole window, the expanded grid, the memory between two layouts and the
 * counting of scroll steps. Most cases change a small input, lay it out with a measurer of fixed
 * sizes and compare rectangles or hits. The memory cases repeat the cycle of a real window:
 * prepare the input, lay it out, record the result, and prepare again so that the recorded shape
 * flows into the next layout.
 */
#include "KolvaIME/window/window_layout.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "KolvaIME/headless/doubles.h"
#include "KolvaIME/theme/theme.h"
#include "KolvaIME/window/page_scroll.h"
#include "KolvaIME/window/window_memory.h"

namespace kolva {
namespace {

using Direction = CandidatePageDirection;
using Kind = CandidateHit::Kind;
using testing::ElementsAre;

CandidateWindowInput greeting() { return {.page = {.items = {{"你好"}, {"拟好"}, {"你"}}}}; }

CandidateStyle horizontal() { return {.orientation = CandidateOrientation::horizontal}; }

// The default theme and the fixed measurer make the sizes independent of installed fonts, so tests
// may expect exact numbers.
CandidateWindowLayout lay(const CandidateWindowInput& input, const CandidateStyle& style = {}) {
  return calculateCandidateWindowLayout(input, style, Theme(), FixedMeasurer());
}

// A grid of 3 columns on the page row 你好 拟好 你, with two rows below it.
CandidateWindowInput openGrid() {
  CandidateWindowInput input = greeting();
  ExpandedPanelInput& grid = input.expanded.emplace();
  grid.allowed = grid.expandable = grid.open = true;
  grid.columns = 3;
  // The first 3 cells repeat the page row, and the grid proper starts at cell 3.
  grid.row0Count = grid.gridOffset = 3;
  grid.knownRows = 3;
  // Nine cells fill three rows: cell 4, highlighted below, lands in row 1, column 1.
  for (int i = 0; i < 9; i++) {
    grid.cells.push_back({i < 3 ? input.page.items[i].text : "泥"});
    grid.places.push_back({.row = i / 3, .column = i % 3});
  }
  grid.highlighted = 4;
  return input;
}

TEST(WindowLayout, MeasuresAGreeting) {
  const CandidateWindowLayout vertical = lay(greeting());
  EXPECT_EQ(vertical.size, (Size{114, 91}));
  EXPECT_EQ(vertical.clickAction({20, 40}), (CandidateHit{Kind::candidate, 1}));
  EXPECT_EQ(vertical.rect({Kind::candidate, 1}), vertical.rows[1].highlightRect);
  EXPECT_EQ(lay(greeting(), horizontal()).size, (Size{283, 45}));
  EXPECT_TRUE(lay({}).isEmpty());
}

TEST(WindowLayout, KnowsTheLastPageByTheExtentOfTheList) {
  CandidateWindowInput input = greeting();
  input.pageCurrent = 3;
  input.pageTotal = 9;
  input.page.pageOffset = 10;
  input.page.extent = {.knownCount = 70, .state = CandidateExtentState::hasMore};
  // 10 candidates lie before the page and 3 are on it; 70 are known, so one page follows the
  // third. The engine's 9 is dropped.
  EXPECT_EQ(lay(input).pageTotal, 4);

  // Now the list ends exactly after the 13th candidate, so page 3 is the last.
  input.page.extent = {.knownCount = 13, .state = CandidateExtentState::exhausted};
  const CandidateWindowLayout last = lay(input);
  EXPECT_EQ(last.pageTotal, 3);
  // Two pages or more keep both buttons in place, even if one of them cannot be used.
  EXPECT_TRUE(last.showsPageButtons());
  EXPECT_TRUE(last.canPage(Direction::previous));
  EXPECT_FALSE(last.canPage(Direction::next));

  const Rect& next = last.nextButtonRect;
  EXPECT_EQ(last.hit({next.x, next.y}).kind, Kind::nextPage);
  EXPECT_NE(last.clickAction({next.x, next.y}).kind, Kind::nextPage) << "it would do nothing";
}

TEST(WindowLayout, MakesRoomForButtonsThatTurnOutToBeNeeded) {
  CandidateWindowInput input = greeting();
  // The engine's total stays at the default 1, so the first pass keeps no room for page buttons. 9
  // known candidates against 3 shown raise it to 2, and the rows are laid out again.
  input.page.extent = {.knownCount = 9, .state = CandidateExtentState::hasMore};
  input.expanded.emplace().expandable = true;
  const CandidateWindowLayout layout = lay(input, horizontal());
  EXPECT_EQ(layout.pageTotal, 2);
  EXPECT_EQ(layout.previousButtonRect.left(), layout.rows.back().highlightRect.right() + 4);
  EXPECT_EQ(layout.expandButtonRect.left(), layout.nextButtonRect.right() + 2);
  EXPECT_LE(layout.expandButtonRect.right(), layout.size.width);
}

TEST(WindowLayout, PutsThePreeditLineAboveTheCandidates) {
  CandidateWindowInput input = greeting();
  const CandidateWindowLayout without = lay(input);
  input.preedit = PreeditInput::plain("nihao");
  const CandidateWindowLayout with = lay(input);
  const double down = with.preedit->contentHeight + with.config.spacing;
  EXPECT_EQ(with.rows[0].textRect, without.rows[0].textRect.shiftedDown(down));
  EXPECT_EQ(with.rows[0].commentRect, Rect()) << "what is not there does not move";
  EXPECT_EQ(with.size.height, without.size.height + down);
}

TEST(WindowLayout, GreysCandidatesThatFitNoShapeCode) {
  CandidateWindowInput input = greeting();
  // A highlight is set on purpose, to show that the error takes it away.
  input.page.highlighted = 0;
  input.auxError = true;
  EXPECT_EQ(lay(input).highlighted, -1);
  EXPECT_TRUE(lay(input).candidatesGreyed);
  input.page.items.clear();
  EXPECT_FALSE(lay(input).candidatesGreyed);
}

TEST(WindowLayout, OpensTheGridOnlyAboveItsOwnPage) {
  CandidateWindowInput input = openGrid();
  EXPECT_FALSE(lay(input).expandedOpen) << "never in the vertical window";

  const CandidateWindowLayout grid = lay(input, horizontal());
  ASSERT_TRUE(grid.expandedOpen);
  EXPECT_EQ(grid.expandButtonAction(), ExpandedPanelAction::close);
  EXPECT_EQ(grid.highlighted, 4);
  // Takes an index into the laid out cells, not a row of the grid.
  const auto middle = [&](int row) {
    const Rect& r = grid.rows[row].highlightRect;
    return Point{r.x + r.width / 2, r.y + r.height / 2};
  };
  // Cell 1 belongs to the page row and is reported by its place on the page; cell 5 lies below it
  // and is reported by its place in the list.
  EXPECT_EQ(grid.clickAction(middle(1)), (CandidateHit{Kind::candidate, 1}));
  EXPECT_EQ(grid.clickAction(middle(5)), (CandidateHit{Kind::globalCandidate, 5}));
  // Cell 4 is highlighted, so the labels go to cells 3 to 5 and leave the page row.
  EXPECT_TRUE(grid.rows[0].labelHidden);
  EXPECT_FALSE(grid.rows[3].labelHidden) << "labels stand in the highlighted row";

  // The grid still belongs to the page at its old offset, so it closes.
  input.page.pageOffset = 3;
  EXPECT_FALSE(lay(input, horizontal()).expandedOpen);
}

TEST(ExpandedGrid, KeepsTheHighlightedRowInSight) {
  CandidateWindowInput input = openGrid();
  ExpandedPanelInput& grid = *input.expanded;
  grid.hasMore = true;
  // Adds cells 9 to 23, which are rows 3 to 7.
  for (int i = 9; i < 24; i++) {
    grid.cells.push_back({"泥"});
    grid.places.push_back({.row = i / 3, .column = i % 3});
  }
  grid.highlighted = 18;  // row 6
  const CandidateWindowLayout layout = lay(input, horizontal());
  // Rows are counted here from below the page row, where row 6 becomes number 5. Four rows from
  // number 2 on show 2 to 5, so the highlighted one is the last in sight.
  EXPECT_EQ(layout.firstRow, 2);
  EXPECT_EQ(layout.gridRows, 4);
  // There are rows above and below the visible part, so the thumb touches neither end of the
  // track.
  EXPECT_GT(layout.scrollbarThumbRect.top(), layout.scrollbarTrackRect.top());
  EXPECT_LT(layout.scrollbarThumbRect.bottom(), layout.scrollbarTrackRect.bottom());
}

TEST(ExpandedGrid, KeepsWideCellsInsideAndLongTextsShort) {
  CandidateWindowInput input = openGrid();
  ExpandedPanelInput& grid = *input.expanded;
  // Column 7 does not exist among 3. A cell of span 2 can start at column 1 at the latest, which
  // is where cell 7 of the same row stands.
  grid.places[8] = {.row = 2, .column = 7, .span = 2};
  grid.cells[7].text = "一二三四五六七八九十一二三四五六七八九十";
  grid.cells[7].comment = "comment";
  const CandidateWindowLayout layout = lay(input, horizontal());
  EXPECT_EQ(layout.rows[8].highlightRect.left(), layout.rows[7].highlightRect.left());
  EXPECT_EQ(layout.rows[7].comment, "");
  // The text is shortened in the middle: its last character is still there behind the ellipsis.
  EXPECT_THAT(layout.rows[7].text,
              testing::AllOf(testing::HasSubstr("…"), testing::EndsWith("十")));
}

TEST(WindowMemory, KeepsTheShapeOfAGridWhileItIsOpen) {
  CandidateWindowMemory memory;
  CandidateWindowInput input = openGrid();
  memory.prepare(&input, horizontal());
  const CandidateWindowLayout first = lay(input, horizontal());
  EXPECT_EQ(first.gridRows, 2);
  // The callback answers how many rows fit. True tells that the layout just made no longer holds
  // and has to be made again.
  EXPECT_TRUE(memory.record(first, [](const auto&) { return 1; })) << "only one row fits";

  memory.prepare(&input, horizontal());
  const CandidateWindowLayout second = lay(input, horizontal());
  // The answer 1 came back through prepare(), while the panel keeps its width.
  EXPECT_EQ(second.gridRows, 1);
  EXPECT_EQ(second.panelWidth, first.panelWidth);
  EXPECT_FALSE(memory.record(second, [](const auto&) { return 99; })) << "it is asked once";

  // Closing the grid makes the memory forget its shape, so the next opening starts afresh.
  input.expanded->open = false;
  memory.prepare(&input, horizontal());
  EXPECT_EQ(input.expandedGridRows, 0);
}

TEST(WindowMemory, KeepsTheHeightWhileTheUserPages) {
  CandidateWindowMemory memory;
  CandidateWindowInput input = greeting();
  // The escape ends before the h, which is no hexadecimal digit. A letter from a to f in its place
  // would be read as part of the number.
  input.page.items[0].gloss = "hello\x1Ehow do you do";
  memory.prepare(&input, horizontal());
  const CandidateWindowLayout first = lay(input, horizontal());
  memory.record(first, {});

  // This page has no gloss and would be lower by itself; the remembered gloss lines keep the
  // window from jumping.
  CandidateWindowInput next = greeting();
  memory.prepare(&next, horizontal());
  EXPECT_EQ(lay(next, horizontal()).size.height, first.size.height);
  // Hiding the window ends the paging, so the same page now gets its own, smaller height.
  memory.hidden();
  memory.prepare(&next, horizontal());
  EXPECT_LT(lay(next, horizontal()).size.height, first.size.height);
}

TEST(PageScroll, CountsAWholeStepBeforeItPages) {
  PageScrollAccumulator scroll;
  std::vector<std::optional<Direction>> answers;
  // The deltas add up to -7, -14 and -21, and the third one completes a step. The 5 goes the other
  // way and starts a new count.
  for (double delta : {-7, -7, -7, 5}) answers.push_back(scroll.add(delta, true, false));
  EXPECT_THAT(answers, ElementsAre(std::nullopt, std::nullopt, std::optional(Direction::next),
                                   std::nullopt));
  EXPECT_EQ(scroll.remainder(), 5) << "turning round drops what was left";
  // With both flags set even -100 does not page. With both off a delta of 1 is enough.
  EXPECT_EQ(scroll.add(-100, true, true), std::nullopt);
  EXPECT_EQ(scroll.add(1, false, false), Direction::previous);
}

}  // namespace
}  // namespace kolva
