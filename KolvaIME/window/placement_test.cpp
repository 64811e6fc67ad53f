/*
 * Checks the choice of side, the clamping and the snapping on a fixed screen, then the tracker's
 * memory and the search for a caret rectangle. Coordinates grow upwards, so a caret with a small y
 * is near the bottom.
 */
#include "KolvaIME/window/placement.h"

#include <gtest/gtest.h>

#include <cmath>

namespace kolva {
namespace {

using Side = CandidatePlacementSide;

const Rect screen{0, 0, 1000, 800};

CandidateWindowPlacement place(const Rect& caret, Size size, Side previous = Side::unset,
                               bool keepSide = false, double scale = 1) {
  return calculateCandidateWindowPlacement(caret, size, 4, screen, previous, scale, keepSide);
}

TEST(Placement, PrefersBelowAndStaysWhereItWas) {
  const Rect low{100, 10, 1, 18};
  const Rect middle{100, 400, 1, 18};
  // Below starts at 400 - 4 - 100 = 296. The low caret would need 10 - 4 - 100 = -94, so its
  // window goes above, at 28 + 4 = 32.
  EXPECT_EQ(place(middle, {200, 100}), (CandidateWindowPlacement{{100, 296}, Side::below}));
  EXPECT_EQ(place(low, {200, 100}), (CandidateWindowPlacement{{100, 32}, Side::above}));
  EXPECT_EQ(place(middle, {200, 100}, Side::above).side, Side::above);
  EXPECT_EQ(place(low, {200, 100}, Side::below, true),
            (CandidateWindowPlacement{{100, 0}, Side::below}))
      << "kept there, but on the screen";
  EXPECT_EQ(place({100, 300, 1, 18}, {200, 700}).side, Side::above) << "where there is more room";
  EXPECT_EQ(place(middle, {2000, 100}).origin.x, 0);
}

TEST(Placement, SnapsToPixels) {
  EXPECT_EQ(place({100.3, 400, 1, 18}, {10, 10}, Side::unset, false, 2).origin.x, 100.5);
  EXPECT_EQ(place({100.3, 400, 1, 18}, {10, 10}).origin.x, 100);
}

TEST(Screens, HoldTheCaretByOverlapOrDistance) {
  const Screens two{{screen, {1000, 0, 500, 500}}};
  EXPECT_EQ(two.index({1000, 100, 0, 0}), 1) << "the edge belongs to the right one";
  EXPECT_EQ(two.index({5000, 100, 1, 1}), 1);
  EXPECT_EQ(two.index({-50, 100, 1, 1}), 0);
  EXPECT_EQ(Screens().index({}), std::nullopt);
}

TEST(PlacementTracker, StartsAfreshOnAnotherScreen) {
  const Screens two{{screen, {1000, 0, 500, 800}}};
  CandidatePlacementTracker tracker;
  // This first window fits only above; the second caret has room on both sides, so the choice is
  // kept.
  tracker.place({100, 10, 1, 18}, {200, 100}, two, 1, false);
  EXPECT_EQ(tracker.place({100, 400, 1, 18}, {200, 100}, two, 1, false)->side, Side::above);
  EXPECT_EQ(tracker.place({1100, 400, 1, 18}, {200, 100}, two, 1, false)->side, Side::below);
  EXPECT_EQ(tracker.place({}, {}, {}, 1, false), std::nullopt);
  EXPECT_EQ(tracker.side(), Side::below);
}

TEST(PlacementTracker, ShowsAsManyGridRowsAsFit) {
  const auto rows = [](double caretY) {
    // A new tracker for each caret, so no side carries over from the case before.
    CandidatePlacementTracker tracker;
    const int fitted = *tracker.fitExpandedRows({100, caretY, 1, 18}, 200, 30, 4, {{screen}});
    return std::pair(fitted, tracker.side());
  };
  EXPECT_EQ(rows(400), std::pair(4, Side::below));
  EXPECT_EQ(rows(150), std::pair(2, Side::below)) << "fewer rows below rather than all above";
  // Here 96 points are left below, too few even for a single row at 200 - 3 * 30 = 110.
  EXPECT_EQ(rows(100), std::pair(4, Side::above));
}

TEST(CaretRect, ComesFromACharacterBeforeIt) {
  const auto rectFor = [](int64_t index) -> std::optional<Rect> {
    if (index == 3) return Rect{30, 5, 10, 18};
    if (index == 4) return Rect{NAN, 0, 0, 0};
    return Rect{};
  };
  EXPECT_EQ(resolveCaretRect(5, 4, rectFor), (Rect{40, 5, 0, 18}));
  // A look-back of 1 reaches only index 4, whose rectangle is not finite; the next search starts
  // at 2 and ends at 0 without meeting index 3.
  EXPECT_EQ(resolveCaretRect(5, 1, rectFor), std::nullopt);
  EXPECT_EQ(resolveCaretRect(2, 9, rectFor), std::nullopt);
}

}  // namespace
}  // namespace kolva
