#include "KolvaIME/adapter/key_map.h"

#include <gtest/gtest.h>

namespace kolva {
namespace {

using enum ModifierFlags;
using Kind = ModifierKeyChange::Kind;

TEST(KeyMap, NamesKeysAsTheEngineDoes) {
  const std::pair<int, uint32_t> keys[] = {
      {0, 'A'},          {29, '0'},
      {82, 96},          {92, 105},
      {122, 112},        {90, 131},
      {36, 13},          {76, 13},
      {42, 220},         {93, 220},
      {10, 226},         {94, 226},
      {114, VK::insert}, {117, VK::deleteKey},
      {51, VK::back},    {50, 192},
      {41, VK::oem1},    {126, VK::up},
  };
  for (auto [keyCode, expected] : keys) EXPECT_EQ(KeyMap::virtualKey(keyCode), expected) << keyCode;
  for (int unknown : {81, 63, 102, 104, 57, 54, 62, 128, 65535}) {
    EXPECT_EQ(KeyMap::virtualKey(unknown), std::nullopt) << unknown;
  }
}

TEST(KeyMap, CommandIsNoModifierOfTheEngine) {
  EXPECT_EQ(raw(KeyMap::engineModifiers(relevant)), 15u);
  EXPECT_EQ(KeyMap::engineModifiers(command | leftCommand), EngineModifiers::none);
}

TEST(KeyMap, TellsTheLeftModifierFromTheRight) {
  const struct {
    uint16_t keyCode;
    ModifierFlags flags, previous;
    ModifierKeyChange expected;
  } cases[] = {
      {57, capsLock, none, {Kind::capsLock, VK::capital, true}},
      {57, none, capsLock, {Kind::capsLock, VK::capital, false}},
      {56, shift | leftShift, none, {Kind::shift, VK::leftShift, true}},
      {56, shift | rightShift, none, {Kind::shift, VK::leftShift, false}},
      {56, shift, none, {Kind::shift, VK::leftShift, true}},  // no device bits at all
      {55, none, command | leftCommand, {Kind::command, VK::leftWin, false}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(KeyMap::modifierKeyChange(c.keyCode, c.flags, c.previous), c.expected) << c.keyCode;
  }
  EXPECT_EQ(KeyMap::modifierKeyChange(63, none, none), std::nullopt);

  EXPECT_TRUE(KeyMap::isModifierDown(VK::leftShift, shift));
  EXPECT_FALSE(KeyMap::isModifierDown(VK::leftShift, shift | rightShift));
  EXPECT_FALSE(KeyMap::isModifierDown(VK::leftWin, command | leftCommand));
}

}  // namespace
}  // namespace kolva
