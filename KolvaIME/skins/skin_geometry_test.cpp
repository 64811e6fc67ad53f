#include "KolvaIME/skins/skin_geometry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace kolva {
namespace {

using testing::ElementsAre;

TEST(SkinNineSlice, StretchesTheMiddleOnly) {
  const SkinSlice ten{10, 10, 10, 10};
  const auto pieces = skinNineSlice(60, 40, ten, 2, 300, 100);
  ASSERT_EQ(pieces.size(), 9);
  EXPECT_EQ(pieces[0], (SkinSlicePiece{{0, 0, 10, 10}, {0, 0, 20, 20}}));
  EXPECT_EQ(pieces[4], (SkinSlicePiece{{10, 10, 40, 20}, {20, 20, 260, 60}}));
  EXPECT_EQ(pieces[8], (SkinSlicePiece{{50, 30, 10, 10}, {280, 80, 20, 20}}));

  EXPECT_THAT(skinNineSlice(60, 40, {}, 2, 9, 7),
              ElementsAre(SkinSlicePiece{{0, 0, 60, 40}, {0, 0, 9, 7}}));
  // Without room the corners shrink; without a middle one pixel stretches.
  EXPECT_EQ(skinNineSlice(100, 40, {0, 40, 0, 40}, 1, 60, 40).size(), 2);
  EXPECT_EQ(skinNineSlice(50, 40, {0, 30, 0, 30}, 1, 100, 40)[1].source, (Rect{30, 0, 1, 40}));
  EXPECT_TRUE(skinNineSlice(60, 40, ten, 0, 300, 100).empty());
}

TEST(SkinSurroundings, HideADecorationWhereItWouldDisturb) {
  // The window stands from 300 to 400 on the screen, the caret's line above it.
  const Rect frame{100, 300, 200, 100};
  const Rect monitor{0, 0, 1000, 800};
  const Rect caret{100, 404, 2, 20};
  SkinLook look;
  const auto place = [&](SkinDecorationSpec spec, std::optional<Rect> line, bool above = false) {
    spec.width = spec.height = 10;
    look.decorations = {spec};
    return skinSurroundings(look, frame, 2, above, line, monitor).placements[0];
  };
  using enum SkinHideReason;
  const SkinDecorationSpec onTop;
  const SkinDecorationSpec below{.anchor = {0, 1}, .pivot = {0, 0}};
  EXPECT_EQ(place(onTop, caret).rect, (Rect{380, -20, 20, 20}));
  EXPECT_EQ(place(onTop, caret).reason, caretLine);
  EXPECT_EQ(place({.hideOnCaretOverlap = false}, caret).reason, shown);
  EXPECT_EQ(place(below, caret).reason, shown);
  EXPECT_EQ(place(below, {}).reason, noCaret);
  EXPECT_EQ(place(below, Rect{100, 404, 2, 300}).reason, noCaret);
  EXPECT_EQ(place(below, Rect{100, 404, 0, 0}).reason, shown) << "terminals tell no height";
  EXPECT_EQ(place({.belowCaret = false}, caret).reason, otherPlacement);
  EXPECT_EQ(place({.aboveCaret = false}, caret, true).reason, otherPlacement);
  EXPECT_EQ(place({.anchor = {0, 1}, .pivot = {0, 0}, .offsetX = -110}, caret).reason, offScreen);
  EXPECT_EQ(place({.anchor = {0, 1}, .pivot = {0, 0}, .offsetX = -105}, caret).visible,
            (Rect{-200, 200, 10, 20}));

  place(below, caret);
  const SkinSurroundings around = skinSurroundings(look, frame, 2, false, caret, monitor);
  EXPECT_EQ(skinScreenRect(around.box, frame, 2), frame);
  EXPECT_FALSE(skinLayerBounds(look, around, SkinLayer::back, 2));
  EXPECT_EQ(skinLayerBounds(look, around, SkinLayer::top, 2), (Rect{0, 200, 20, 20}));
  look.shadow = {{0, 0, 0, 9}, 4, 0, 1};
  EXPECT_EQ(skinLayerBounds(look, around, SkinLayer::back, 2), (Rect{-8, -6, 416, 216}));
}

}  // namespace
}  // namespace kolva
