#include "KolvaIME/bus/lookup_table_window.h"

#include <gtest/gtest.h>

namespace kolva {
namespace {

struct Desktop : InputBus {
  std::string note;
  void start(InputBusEvents) override {}
  void stop() override {}
  bool isSelected() const override { return true; }
  void setMenu(const BusMenu&) override {}
  void showLookupTable(const LookupTable& table) override { note = table.note; }
  void hideLookupTable() override {}
  ModifierFlags modifiers() const override { return ModifierFlags::none; }
};

TEST(LookupTableWindowTest, ShowsTheLettersAndThePage) {
  Desktop desktop;
  LookupTableWindow window(desktop);
  window.show({}, 0);
  window.update({.page = {.items = {{"你好"}}}, .pageCurrent = 2, .pageTotal = 3});
  EXPECT_EQ(desktop.note, "2/3");
  window.update({.page = {.items = {{"你好"}}}, .preedit = PreeditInput::plain("ni'hao")});
  EXPECT_EQ(desktop.note, "ni'hao");
}

}  // namespace
}  // namespace kolva
