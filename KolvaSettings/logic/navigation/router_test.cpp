/*
 * Checks which page the arguments lead to and, with a clock that is moved by hand, how long a
 * target lasts.
 */
#include "KolvaSettings/logic/navigation/router.h"

#include <gtest/gtest.h>

#include "KolvaSettings/logic/fakes/manual_scheduler.h"

namespace kolva::settings {
namespace {

TEST(Router, BeginsWithThePageOnTheCommandLine) {
  EXPECT_EQ(Router::initialPage({"--page", "guide"}), SettingsPage::guide);
  EXPECT_EQ(Router::initialPage({"--page", "Guide"}), SettingsPage::general);
  EXPECT_EQ(Router::initialPage({"--page"}), SettingsPage::general);
  EXPECT_EQ(Router::initialPage({}), SettingsPage::general);
}

TEST(Router, ForgetsOnlyTheNewestTarget) {
  const auto scheduler = std::make_shared<ManualScheduler>();
  Router router(SettingsPage::general, scheduler);
  ASSERT_TRUE(router.show(SettingsPage::general, "language"));
  scheduler->advance(1);
  ASSERT_TRUE(router.show(SettingsPage::general, "language"));
  // At 2 s the first task would have fired at 1.8 s, had it not been cancelled. The second is due
  // at 2.8 s, so the step to 2.9 s clears the target.
  scheduler->advance(1);
  ASSERT_TRUE(router.target());
  EXPECT_EQ(router.target()->serial, 2);
  scheduler->advance(0.9);
  EXPECT_FALSE(router.target());
}

}  // namespace
}  // namespace kolva::settings
