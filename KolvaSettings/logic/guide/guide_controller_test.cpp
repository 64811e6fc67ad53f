/*
 * Checks how input sources add up to one state, and when the guide opens without being asked for.
 */
#include "KolvaSettings/logic/guide/guide_controller.h"

#include <gtest/gtest.h>

namespace kolva::settings {
namespace {

TEST(Guide, TellsHowFarTheInputMethodIsSetUp) {
  using enum InputSourceState;
  EXPECT_EQ(inputSourceState({}), notListed);
  // One source with neither flag set, unlike the empty list above.
  EXPECT_EQ(inputSourceState({{}}), notEnabled);
  EXPECT_EQ(inputSourceState({{}, {true, false}}), enabled);
  EXPECT_EQ(inputSourceState({{true, false}, {true, true}}), selected);
}

TEST(Guide, OpensByItselfUntilItWasFinished) {
  GuideController::Parts parts;
  parts.query = [] { return InputSourceState::enabled; };
  GuideController guide(parts);
  EXPECT_EQ(guide.initialPage({}), SettingsPage::guide);
  EXPECT_EQ(guide.initialPage({"--page", "general"}), SettingsPage::general);
  guide.finish();
  EXPECT_EQ(guide.initialPage({}), SettingsPage::general);
  EXPECT_EQ(guide.initialPage({"--guide"}), SettingsPage::guide);
  // Without a query it is never a first run, even though the default memory says that the guide is
  // unfinished.
  EXPECT_EQ(GuideController({}).initialPage({}), SettingsPage::general);
}

}  // namespace
}  // namespace kolva::settings
