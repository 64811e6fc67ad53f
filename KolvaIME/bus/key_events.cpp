/*
 * Turns a bus event into a key press or a modifier change in the engine's key codes. `read`
 * translates the state bits into flags, then tries Caps Lock, the other modifier keys and typing
 * keys in that order. Typing keys go through `keyCodeOf`, which settles on a place and looks it up
 * in `placeTable`. The held sides and the last key down outlive the call, so events must come in
 * order, releases included.
 */
#include "KolvaIME/bus/key_events.h"

#include <array>
#include <string_view>

namespace kolva {
namespace {

using enum ModifierFlags;

// Holes in the table cannot be 0, since 0 is a real key code: the one at place 30, A.
constexpr uint16_t noKey = 0xFFFF;

constexpr uint32_t releaseBit = 1u << 30;
constexpr uint32_t shiftBit = 1u << 0;

// Modifiers in an event's state.
constexpr struct {
  uint32_t bits;
  ModifierFlags flag;
} stateBits[] = {
    {shiftBit, shift},
    {1u << 1, capsLock},
    {1u << 2, control},
    {1u << 3, option},
    {1u << 6 | 1u << 26 | 1u << 28, command},  // Super and Meta
};

// `family` is the flag for either side, `device` the one for this side alone. Two symbols may
// share a device, as 0xFFE7 and 0xFFE9 do.
constexpr struct {
  uint32_t symbol;
  uint16_t keyCode;
  ModifierFlags family;
  ModifierFlags device;
} modifierKeys[] = {
    {0xFFE1, 56, shift, leftShift},     {0xFFE2, 60, shift, rightShift},
    {0xFFE3, 59, control, leftControl}, {0xFFE4, 62, control, rightControl},
    {0xFFE9, 58, option, leftOption},   {0xFFEA, 61, option, rightOption},
    {0xFFE7, 58, option, leftOption},   {0xFFE8, 61, option, rightOption},
    {0xFFEB, 55, command, leftCommand}, {0xFFEC, 54, command, rightCommand},
};
constexpr uint32_t capsLockSymbol = 0xFFE5;
constexpr uint16_t capsLockKey = 57;

// Key codes by place on the keyboard.
constexpr std::array<uint16_t, 128> placeTable = [] {
  std::array<uint16_t, 128> table{};
  table.fill(noKey);
  constexpr uint16_t first[] = {
      53, 18, 19, 20, 21,  23,  22, 26,  28, 25, 29, 27,  24,  51,   // Escape, 1 …
      48, 12, 13, 14, 15,  17,  16, 32,  34, 31, 35, 33,  30,  36,   // Tab, Q …
      59, 0,  1,  2,  3,   5,   4,  38,  40, 37, 41, 39,  50,        // Control, A …
      56, 42, 6,  7,  8,   9,   11, 45,  46, 43, 47, 44,  60,        // Shift, \, Z …
      67, 58, 49, 57, 122, 120, 99, 118, 96, 97, 98, 100, 101, 109,  // keypad *, …
  };
  // Places count from 1, so `first[29]`, the 0 of A, lands at place 30. Place 0 stays `noKey`.
  for (size_t i = 0; i < std::size(first); i++) table[i + 1] = first[i];
  constexpr uint16_t keypad[] = {89, 91, 92, 78, 86, 87, 88, 69, 83, 84, 85, 82, 65};
  for (size_t i = 0; i < std::size(keypad); i++) table[i + 71] = keypad[i];
  constexpr struct {
    uint8_t place;
    uint16_t keyCode;
  } rest[] = {{86, 10},   {87, 103},  {88, 111},  {96, 76},   {98, 75},   {102, 115},
              {103, 126}, {104, 116}, {105, 123}, {106, 124}, {107, 119}, {108, 125},
              {109, 121}, {110, 114}, {111, 117}, {121, 95}};
  for (const auto& key : rest) table[key.place] = key.keyCode;
  return table;
}();

// Characters in the order of their places from `firstPlace` on.
struct KeyRow {
  uint8_t firstPlace;
  std::string_view plain;
  std::string_view shifted;
};
// Both strings of a row must keep the same order, as an index in either gives the place: '=' and
// '+' are both at 11, so 2 + 11 = 13.
constexpr KeyRow rows[] = {
    {2, "1234567890-=", "!@#$%^&*()_+"},
    {16, "qwertyuiop[]", "QWERTYUIOP{}"},
    {30, "asdfghjkl;'`", "ASDFGHJKL:\"~"},
    {43, "\\zxcvbnm,./", "|ZXCVBNM<>?"},
};

// Place 0 means not found.
struct Place {
  uint32_t place = 0;
  bool isShifted = false;
};

Place placeOf(uint32_t symbol) {
  if (symbol == ' ') return {57};
  // This must come before the casts to char below: cut to one byte, 0x161 would pass for 'a'.
  if (symbol < ' ' || symbol > '~') return {};
  for (const KeyRow& row : rows) {
    if (const size_t i = row.plain.find(static_cast<char>(symbol)); i != row.plain.npos) {
      return {static_cast<uint32_t>(row.firstPlace + i)};
    }
    if (const size_t i = row.shifted.find(static_cast<char>(symbol)); i != row.shifted.npos) {
      return {static_cast<uint32_t>(row.firstPlace + i), true};
    }
  }
  return {};
}

// Keys without a character, for events that tell no place.
uint32_t placeOfFunction(uint32_t symbol) {
  constexpr struct {
    uint32_t symbol;
    uint32_t place;
  } keys[] = {{0xFF08, 14},  {0xFF09, 15},  {0xFF0D, 28},  {0xFF1B, 1},   {0xFF50, 102},
              {0xFF51, 105}, {0xFF52, 103}, {0xFF53, 106}, {0xFF54, 108}, {0xFF55, 104},
              {0xFF56, 109}, {0xFF57, 107}, {0xFF63, 110}, {0xFFFF, 111}, {0xFF8D, 96}};
  for (const auto& key : keys) {
    if (key.symbol == symbol) return key.place;
  }
  return 0;
}

// The keypad without Num Lock: Home, Left, Up, Right, Down, Prior, Next, End,
// Begin, Insert, Delete.
uint32_t placeOfKeypad(uint32_t symbol) {
  constexpr uint8_t places[] = {102, 105, 103, 106, 108, 104, 109, 107, 0, 110, 111};
  // Begin yields 0 like a symbol out of range, so the caller goes on with the place that the event
  // told.
  return symbol >= 0xFF95 && symbol <= 0xFF9F ? places[symbol - 0xFF95] : 0;
}

// Switches of the keyboard, and keys of the desktop such as the volume.
bool isNoTyping(uint32_t symbol) {
  constexpr uint32_t modeSwitch = 0xFF7E, numLock = 0xFF7F, scrollLock = 0xFF14;
  return symbol == modeSwitch || symbol == numLock || symbol == scrollLock ||
         (symbol >= 0xFE01 && symbol <= 0xFE13) || (symbol >> 16) == 0x1008;
}

// For example, 'z' told at place 21 goes to 44 and gives key code 6, while the Cyrillic 0x6CA at
// place 33 stays there and gives 3.
uint16_t keyCodeOf(uint32_t symbol, uint32_t place, ModifierFlags* flags) {
  // A letter is what stands on the key, on every keyboard; the rest goes by place,
  // since the engine counts on the keyboard that it was made for.
  const bool isLetter = (symbol | 0x20) >= 'a' && (symbol | 0x20) <= 'z' && symbol < 0x80;
  const uint32_t keypad = placeOfKeypad(symbol);
  // The keypad goes first because its place is the same with and without Num Lock: 0xFF95 at place
  // 71 would otherwise give the digit's key code, 89, and not 115.
  if (keypad != 0) {
    place = keypad;
  } else if (isLetter) {
    place = placeOf(symbol).place;
  } else if (place == 0) {
    const Place found = placeOf(symbol);
    place = found.place != 0 ? found.place : placeOfFunction(symbol);
    // A made-up '!' is found at place 2 in the shifted string; without this flag it would read as
    // '1'.
    if (found.isShifted) *flags |= shift;
  }
  return place < placeTable.size() ? placeTable[place] : noKey;
}

}  // namespace

KeyEvents::Event KeyEvents::read(uint32_t symbol, uint32_t place, uint32_t state) {
  const bool isRelease = (state & releaseBit) != 0;
  ModifierFlags flags = none;
  for (const auto& modifier : stateBits) {
    if ((state & modifier.bits) != 0) flags |= modifier.flag;
  }
  const auto drop = [](ModifierFlags* set, ModifierFlags gone) {
    *set = static_cast<ModifierFlags>(raw(*set) & ~raw(gone));
  };
  // Forgets a held side once its family is missing from `flags`, which makes up for a release that
  // never came. It reads `flags` when called, so each branch must correct them first; otherwise a
  // side just pressed would be dropped again.
  const auto withDevices = [&] {
    for (const auto& key : modifierKeys) {
      if (!contains(flags, key.family)) drop(&heldDevices_, key.device);
    }
    return flags | heldDevices_;
  };

  if (symbol == capsLockSymbol) {
    // Only the press switches the lock. The release leaves `flags_` as the press set them.
    if (isRelease) return {};
    // The state is from before the press, so the new lock is its opposite.
    const bool wasOn = contains(flags, capsLock);
    if (wasOn) {
      drop(&flags, capsLock);
    } else {
      flags |= capsLock;
    }
    flags_ = withDevices();
    return {.modifier = ModifierEvent{capsLockKey, flags_}};
  }
  for (const auto& key : modifierKeys) {
    if (key.symbol != symbol) continue;
    if (isRelease) {
      drop(&heldDevices_, key.device);
      bool otherHeld = false;
      for (const auto& other : modifierKeys) {
        otherHeld =
            otherHeld || (other.family == key.family && contains(heldDevices_, other.device));
      }
      // The state still has the family's bit on release. It goes only when no side is held: with
      // both Shifts down, letting go of the left one keeps `shift` and `rightShift`.
      if (!otherHeld) drop(&flags, key.family);
    } else {
      heldDevices_ |= key.device;
      flags |= key.family;
    }
    flags_ = withDevices();
    return {.modifier = ModifierEvent{key.keyCode, flags_}};
  }

  // Stored before the early returns, so that `flags()` is right after releases and ignored keys
  // too.
  flags_ = withDevices();
  if (isNoTyping(symbol)) return {};
  // Gets `flags_` itself, so a Shift added for a made-up character reaches both the key input and
  // `flags()`.
  const uint16_t keyCode = keyCodeOf(symbol, place, &flags_);
  if (isRelease) {
    // With A down and then B, the release of A leaves B as the last key, and B still counts as
    // repeating.
    if (downKey_ == keyCode) downKey_.reset();
    return {};
  }
  const bool isRepeat = downKey_ == keyCode;
  downKey_ = keyCode;
  return {.key = KeyInput{keyCode, flags_, isRepeat}};
}

}  // namespace kolva
