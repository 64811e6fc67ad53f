/*
 * Drives the clock with made-up times, then checks the star's geometry at the turning points of
 * its animation.
 */
#include "KolvaIME/skins/sparkle.h"

#include <gtest/gtest.h>

#include <numbers>

namespace kolva {
namespace {

using Items = std::vector<CandidateItem>;

TEST(Sparkle, RunsOnceForEachRecommendedText) {
  const Items nihao{{"拟好"}, {.text = "你好", .recommended = true}};
  SparkleClock clock;
  clock.show(nihao, 10, false);
  EXPECT_NEAR(clock.time(10.3).value(), 0.3, 1e-9);
  EXPECT_EQ(clock.time(9.5), 0);
  // The same text half a second later keeps the first start, hence 0.6.
  clock.show(nihao, 10.5, false);
  EXPECT_NEAR(clock.time(10.6).value(), 0.6, 1e-9);
  EXPECT_FALSE(clock.time(10.95));
  clock.show(nihao, 11, false);
  EXPECT_FALSE(clock.isRunning());

  // Losing the recommendation forgets the text, so it may run again.
  clock.show({{"你"}}, 12, false);
  EXPECT_FALSE(clock.isRunning());
  clock.show(nihao, 13, false);
  EXPECT_TRUE(clock.isRunning());

  SparkleClock calm;
  calm.show(nihao, 10, true);
  EXPECT_FALSE(calm.isRunning());
}

TEST(Sparkle, GrowsTurnsAndRests) {
  const Rect rect{0, 0, 100, 40};
  // For a height of 40 the radius rests at 0.27 * 40 = 10.8. It starts at a quarter of that, and
  // 0.66 is the middle of the swell: 10.8 * 1.12 = 12.096.
  const struct {
    std::optional<double> time;
    double radius;
    double angle;
  } cases[] = {{{}, 10.8, 0}, {0, 2.7, -std::numbers::pi / 4}, {0.42, 10.8, 0}, {0.66, 12.096, 0}};
  for (const auto& c : cases) {
    const SparkleStar star = sparkleStar(rect, c.time);
    EXPECT_NEAR(star.radius, c.radius, 1e-9);
    EXPECT_NEAR(star.angle, c.angle, 1e-9);
    EXPECT_NEAR(star.center.y, 12.4, 1e-9);
  }
  // Here the width is the limit: 0.56 * 10.
  EXPECT_NEAR(sparkleStar({0, 0, 10, 40}, {}).radius, 5.6, 1e-9);
}

}  // namespace
}  // namespace kolva
