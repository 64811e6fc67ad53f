/*
 * Checks, with a bus that only records, which note and direction the window sends to the desktop.
 */
#include "KolvaIME/bus/lookup_table_window.h"

#include <gtest/gtest.h>

#include "KolvaIME/theme/candidate_style.h"
#include "KolvaIME/theme/theme_catalog.h"

namespace kolva {
namespace {

struct Desktop : InputBus {
  LookupTable table;
  void start(InputBusEvents) override {}
  void stop() override {}
  bool isSelected() const override { return true; }
  void setMenu(const BusMenu&) override {}
  // Keeps the last table sent for the test to read.
  void showLookupTable(const LookupTable& table) override { this->table = table; }
  void hideLookupTable() override {}
  ModifierFlags modifiers() const override { return ModifierFlags::none; }
};

TEST(LookupTableWindowTest, ShowsTheLettersThePageAndTheDirection) {
  Desktop desktop;
  LookupTableWindow window(desktop);
  // Must come first: a hidden window stores its updates without sending them.
  window.show({}, 0);
  window.update({.page = {.items = {{"你好"}}}, .pageCurrent = 2, .pageTotal = 3});
  // No letters were given, so the page stands alone, without the two spaces before it.
  EXPECT_EQ(desktop.table.note, "2/3");
  EXPECT_FALSE(desktop.table.isHorizontal);
  window.configure({.orientation = CandidateOrientation::horizontal}, {});
  // The second update is needed to send the new direction, and its note shows that the earlier
  // "2/3" is gone.
  window.update({.page = {.items = {{"你好"}}}, .preedit = PreeditInput::plain("ni'hao")});
  EXPECT_EQ(desktop.table.note, "ni'hao");
  EXPECT_TRUE(desktop.table.isHorizontal);
}

}  // namespace
}  // namespace kolva
