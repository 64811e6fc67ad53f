/*
 * Checks shadows by their alpha values. The Shadow helper renders one at scale 1 over its full
 * reach, and the tests read single pixels or columns from it in window coordinates, for soft and
 * hard edges, picture outlines and the repeatable middle.
 */
#include "KolvaIME/skins/skin_shadow.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace kolva {
namespace {

using testing::ElementsAre;

struct Shadow {
  SkinShadowSpec spec;
  Rect box;
  double radius = 0;
  const SkinShape* shape = nullptr;

  // Initialised in order of declaration: the bounds need spec and box, and the pixels need the
  // bounds.
  Rect bounds = skinShadowRect(spec, box, 1);
  std::vector<uint8_t> pixels = skinShadowPixels(spec, bounds, box, radius, 1, shape);

  // 0 beyond the bounds, too.
  int alpha(int x, int y) const {
    if (!bounds.contains({double(x), double(y)})) return 0;
    return pixels[((y - bounds.y) * bounds.width + x - bounds.x) * 4 + 3];
  }
  // Walks up or down and leaves out `to`.
  std::vector<int> column(int x, int from, int to) const {
    std::vector<int> result;
    for (int y = from; y != to; y += from < to ? 1 : -1) result.push_back(alpha(x, y));
    return result;
  }
};

TEST(SkinShadow, FadesAwayFromTheBox) {
  const Shadow shadow{{{0, 0, 0, 128}, 8, 0, 2}, {0, 0, 100, 40}, 10};
  // Row 40 has its centre 1.5 inside the moved edge at 42; with a sigma of 4 that is 0.646 * 128,
  // so 83.
  EXPECT_THAT(shadow.column(50, 40, 51), ElementsAre(83, 70, 58, 45, 34, 24, 17, 11, 7, 4, 0));
  // Row -1 lies 2.5 outside the moved top edge, just as row 44 does below, so both read 34.
  EXPECT_THAT(shadow.column(50, -1, -8), ElementsAre(34, 24, 17, 11, 7, 4, 0));
  EXPECT_EQ(shadow.alpha(50, 39), 0);
}

TEST(SkinShadow, HasAHardEdgeWithoutBlur) {
  const Shadow shadow{{{200, 100, 0, 100}, 0, 4, 4}, {0, 0, 30, 20}};
  // The moved box spans rows 4 to 23, and the box itself hides those up to 19.
  EXPECT_THAT(shadow.column(20, 18, 26), ElementsAre(0, 0, 100, 100, 100, 100, 0, 0));
  const auto pixel = shadow.pixels.end() - 4;  // the farthest corner
  EXPECT_THAT(std::vector(pixel, pixel + 4), ElementsAre(78, 39, 0, 100));
}

TEST(SkinShadow, FollowsTheOutlineOfAPicture) {
  // Three widths of 1 leave the outline as it is.
  EXPECT_THAT(skinBoxBlurWidths(0.5), ElementsAre(1, 1, 1));
  EXPECT_THAT(skinBoxBlurWidths(1), ElementsAre(1, 1, 3));
  EXPECT_THAT(skinBoxBlurWidths(2), ElementsAre(3, 3, 5));

  // Its left half is a hole.
  SkinShape shape{40, 20, std::vector<uint8_t>(800)};
  for (int i = 0; i < 800; i++) shape.alpha[i] = i % 40 < 20 ? 0 : 200;
  const Shadow shadow{{{0, 0, 0, 128}, 8, 0, 0}, {0, 0, 40, 20}, 0, &shape};
  // The widths 7, 7, 9 spread by 10 pixels, and the solid half begins 18 columns away.
  EXPECT_EQ(shadow.alpha(2, 10), 0);
  EXPECT_GT(shadow.alpha(18, 10), 40);  // falls into the hole
  EXPECT_EQ(shadow.alpha(22, 10), 0);
  EXPECT_GT(shadow.alpha(30, 21), 40);
}

TEST(SkinShadow, RepeatsBetweenTheCorners) {
  const SkinShadowSpec spec{{0, 0, 0, 200}, 6, 3, -5};
  SkinShape shape{140, 120, std::vector<uint8_t>(140 * 120, 255)};
  for (const SkinShape* outline : {static_cast<const SkinShape*>(nullptr), &std::as_const(shape)}) {
    const Shadow shadow{spec, {0, 0, 140, 120}, 12, outline};
    const int corner = skinShadowCorner(spec, 12, 1);
    // 12 for the corner, 3 and 5 for the offsets, 7 for the blur and 1 more make 28. The limit of
    // 55 makes sure that there is a middle left to compare.
    ASSERT_LT(corner, 55);
    for (int y = -15; y < 135; y++) {
      for (int x = corner; x < 140 - corner; x++)
        ASSERT_EQ(shadow.alpha(x, y), shadow.alpha(70, y));
    }
    for (int x = -15; x < 155; x++) {
      for (int y = corner; y < 120 - corner; y++)
        ASSERT_EQ(shadow.alpha(x, y), shadow.alpha(x, 60));
    }
  }
}

}  // namespace
}  // namespace kolva
