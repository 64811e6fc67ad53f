#include "KolvaIME/adapter/key_map.h"

#include <array>

namespace kolva::KeyMap {
namespace {

// Engine key by key code; 0 where there is none.
constexpr std::array<uint8_t, 128> keyTable = [] {
  std::array<uint8_t, 128> table{};
  struct Entry {
    uint8_t keyCode;
    uint32_t virtualKey;
  };
  constexpr Entry entries[] = {
      {0, 'A'},
      {1, 'S'},
      {2, 'D'},
      {3, 'F'},
      {4, 'H'},
      {5, 'G'},
      {6, 'Z'},
      {7, 'X'},
      {8, 'C'},
      {9, 'V'},
      {11, 'B'},
      {12, 'Q'},
      {13, 'W'},
      {14, 'E'},
      {15, 'R'},
      {16, 'Y'},
      {17, 'T'},
      {31, 'O'},
      {32, 'U'},
      {34, 'I'},
      {35, 'P'},
      {37, 'L'},
      {38, 'J'},
      {40, 'K'},
      {45, 'N'},
      {46, 'M'},

      {18, '1'},
      {19, '2'},
      {20, '3'},
      {21, '4'},
      {23, '5'},
      {22, '6'},
      {26, '7'},
      {28, '8'},
      {25, '9'},
      {29, '0'},

      {24, VK::oemPlus},
      {27, VK::oemMinus},
      {30, VK::oem6},
      {33, VK::oem4},
      {39, VK::oem7},
      {41, VK::oem1},
      {42, VK::oem5},
      {43, VK::oemComma},
      {44, VK::oem2},
      {47, VK::oemPeriod},
      {50, VK::oem3},
      {10, VK::oem102},
      {93, VK::oem5},    // Japanese yen key
      {94, VK::oem102},  // Japanese underscore key

      {95, VK::separator},
      {65, VK::decimal},
      {67, VK::multiply},
      {69, VK::add},
      {78, VK::subtract},
      {75, VK::divide},
      {71, VK::clear},

      {123, VK::left},
      {124, VK::right},
      {125, VK::down},
      {126, VK::up},
      {115, VK::home},
      {119, VK::end},
      {116, VK::prior},
      {121, VK::next},
      {117, VK::deleteKey},
      {114, VK::insert},

      {36, VK::returnKey},
      {76, VK::returnKey},  // of the keypad
      {48, VK::tab},
      {49, VK::space},
      {51, VK::back},
      {53, VK::escape},
  };
  for (const Entry& entry : entries) table[entry.keyCode] = entry.virtualKey;

  constexpr uint8_t keypadDigits[] = {82, 83, 84, 85, 86, 87, 88, 89, 91, 92};
  for (size_t i = 0; i < std::size(keypadDigits); i++) table[keypadDigits[i]] = VK::numpad0 + i;

  constexpr uint8_t functionKeys[] = {122, 120, 99,  118, 96,  97,  98, 100, 101, 109,
                                      103, 111, 105, 107, 113, 106, 64, 79,  80,  90};
  for (size_t i = 0; i < std::size(functionKeys); i++) table[functionKeys[i]] = VK::f1 + i;
  return table;
}();

struct ModifierKey {
  uint16_t keyCode;
  ModifierKeyChange::Kind kind;
  uint32_t virtualKey;
  ModifierFlags family;
  ModifierFlags device;
};

using Kind = ModifierKeyChange::Kind;
using enum ModifierFlags;
constexpr ModifierKey modifierKeys[] = {
    {56, Kind::shift, VK::leftShift, shift, leftShift},
    {60, Kind::shift, VK::rightShift, shift, rightShift},
    {59, Kind::control, VK::leftControl, control, leftControl},
    {62, Kind::control, VK::rightControl, control, rightControl},
    {58, Kind::option, VK::leftMenu, option, leftOption},
    {61, Kind::option, VK::rightMenu, option, rightOption},
    {55, Kind::command, VK::leftWin, command, leftCommand},
    {54, Kind::command, VK::rightWin, command, rightCommand},
};
constexpr uint16_t capsLockKey = 57;

}  // namespace

std::optional<uint32_t> virtualKey(uint16_t keyCode) {
  if (keyCode >= keyTable.size() || keyTable[keyCode] == 0) return {};
  return keyTable[keyCode];
}

EngineModifiers engineModifiers(ModifierFlags flags) {
  auto modifiers = EngineModifiers::none;
  if (contains(flags, ModifierFlags::shift)) modifiers |= EngineModifiers::shift;
  if (contains(flags, ModifierFlags::control)) modifiers |= EngineModifiers::control;
  if (contains(flags, ModifierFlags::option)) modifiers |= EngineModifiers::alt;
  if (contains(flags, ModifierFlags::capsLock)) modifiers |= EngineModifiers::capsLock;
  return modifiers;
}

std::optional<ModifierKeyChange> modifierKeyChange(uint16_t keyCode, ModifierFlags flags,
                                                   ModifierFlags previous) {
  if (keyCode == capsLockKey) {
    return ModifierKeyChange{Kind::capsLock, VK::capital, contains(flags, capsLock)};
  }
  for (const ModifierKey& key : modifierKeys) {
    if (key.keyCode != keyCode) continue;
    const bool tellsDevices = intersects(flags | previous, deviceBits);
    return ModifierKeyChange{key.kind, key.virtualKey,
                             contains(flags, tellsDevices ? key.device : key.family)};
  }
  return {};
}

bool isModifierDown(uint32_t virtualKey, ModifierFlags flags) {
  for (const ModifierKey& key : modifierKeys) {
    if (key.virtualKey != virtualKey || key.kind == Kind::command) continue;
    return contains(flags, intersects(flags, deviceBits) ? key.device : key.family);
  }
  return false;
}

}  // namespace kolva::KeyMap
