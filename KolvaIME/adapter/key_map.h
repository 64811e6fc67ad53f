#pragma once

// The two vocabularies of keys and the way from one to the other: key codes and
// modifier flags as the system's events carry them, virtual keys and
// `EngineModifiers` as the engine reads them.

#include <cstdint>
#include <optional>

#include "KolvaIME/values/engine_values.h"
#include "KolvaIME/values/option_set.h"

namespace kolva {

// The engine's virtual keys. A letter is the ASCII code of its capital, a digit
// that of the digit.
namespace VK {
inline constexpr uint32_t back = 8;
inline constexpr uint32_t tab = 9;
inline constexpr uint32_t clear = 12;
inline constexpr uint32_t returnKey = 13;
inline constexpr uint32_t shift = 16;
inline constexpr uint32_t control = 17;
inline constexpr uint32_t menu = 18;
inline constexpr uint32_t capital = 20;
inline constexpr uint32_t escape = 27;
inline constexpr uint32_t space = 32;
inline constexpr uint32_t prior = 33;
inline constexpr uint32_t next = 34;
inline constexpr uint32_t end = 35;
inline constexpr uint32_t home = 36;
inline constexpr uint32_t left = 37;
inline constexpr uint32_t up = 38;
inline constexpr uint32_t right = 39;
inline constexpr uint32_t down = 40;
inline constexpr uint32_t insert = 45;
inline constexpr uint32_t deleteKey = 46;
inline constexpr uint32_t leftWin = 91;
inline constexpr uint32_t rightWin = 92;
inline constexpr uint32_t numpad0 = 96;
inline constexpr uint32_t multiply = 106;
inline constexpr uint32_t add = 107;
inline constexpr uint32_t separator = 108;
inline constexpr uint32_t subtract = 109;
inline constexpr uint32_t decimal = 110;
inline constexpr uint32_t divide = 111;
inline constexpr uint32_t f1 = 112;
inline constexpr uint32_t leftShift = 160;
inline constexpr uint32_t rightShift = 161;
inline constexpr uint32_t leftControl = 162;
inline constexpr uint32_t rightControl = 163;
inline constexpr uint32_t leftMenu = 164;
inline constexpr uint32_t rightMenu = 165;
inline constexpr uint32_t oem1 = 186;
inline constexpr uint32_t oemPlus = 187;
inline constexpr uint32_t oemComma = 188;
inline constexpr uint32_t oemMinus = 189;
inline constexpr uint32_t oemPeriod = 190;
inline constexpr uint32_t oem2 = 191;
inline constexpr uint32_t oem3 = 192;
inline constexpr uint32_t oem4 = 219;
inline constexpr uint32_t oem5 = 220;
inline constexpr uint32_t oem6 = 221;
inline constexpr uint32_t oem7 = 222;
inline constexpr uint32_t oem102 = 226;
inline constexpr uint32_t noKey = 252;  // no physical key: tells the engine of a pause
}  // namespace VK

// Modifiers of an event. The families tell that some key of the kind is down, the
// device bits which one; an event may lack the device bits.
enum class ModifierFlags : uint64_t {
  none = 0,
  leftControl = 0x1,
  leftShift = 0x2,
  rightShift = 0x4,
  leftCommand = 0x8,
  rightCommand = 0x10,
  leftOption = 0x20,
  rightOption = 0x40,
  rightControl = 0x2000,
  capsLock = 0x10000,  // it is on, whether or not the key is down
  shift = 0x20000,
  control = 0x40000,
  option = 0x80000,
  command = 0x100000,
  numericPad = 0x200000,
  help = 0x400000,
  function = 0x800000,
  relevant = capsLock | shift | control | option | command,
};
template <>
inline constexpr bool isOptionSet<ModifierFlags> = true;

// A key that went down.
struct KeyInput {
  uint16_t keyCode = 0;
  ModifierFlags flags = ModifierFlags::none;
  bool isRepeat = false;

  bool operator==(const KeyInput&) const = default;
};

// A modifier key that changed, with the flags after the change.
struct ModifierEvent {
  uint16_t keyCode = 0;
  ModifierFlags flags = ModifierFlags::none;

  bool operator==(const ModifierEvent&) const = default;
};

struct ModifierKeyChange {
  enum class Kind { shift, control, option, command, capsLock };

  Kind kind = Kind::shift;
  uint32_t virtualKey = 0;  // of the left or the right key
  bool isDown = false;      // Caps Lock: it is on

  bool operator==(const ModifierKeyChange&) const = default;
};

namespace KeyMap {

inline constexpr ModifierFlags deviceBits{0x207F};

std::optional<uint32_t> virtualKey(uint16_t keyCode);
EngineModifiers engineModifiers(ModifierFlags flags);

// `previous`: the flags of the event before this one.
std::optional<ModifierKeyChange> modifierKeyChange(uint16_t keyCode, ModifierFlags flags,
                                                   ModifierFlags previous);

// Whether a Shift, Control or Option key, left or right, is down.
bool isModifierDown(uint32_t virtualKey, ModifierFlags flags);

}  // namespace KeyMap

}  // namespace kolva
