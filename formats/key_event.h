#pragma once

// One key as the engine sees it: a Windows virtual-key code with modifier bits.
// The application maps the codes of its platform to these.

#include <cstdint>

namespace mivora {

enum KeyModifier : uint32_t {
  kShiftModifier = 1,
  kControlModifier = 2,
  kAltModifier = 4,
  kCapsLockModifier = 8,  // Caps Lock is on
};

// The codes that the engine names. Letters and digits are their ASCII capitals.
enum VirtualKey : uint32_t {
  kVkBack = 8,
  kVkTab = 9,
  kVkReturn = 13,
  kVkShift = 16,
  kVkControl = 17,
  kVkAlt = 18,
  kVkCapsLock = 20,
  kVkEscape = 27,
  kVkSpace = 32,
  kVkPageUp = 33,
  kVkPageDown = 34,
  kVkEnd = 35,
  kVkHome = 36,
  kVkLeft = 37,
  kVkUp = 38,
  kVkRight = 39,
  kVkDown = 40,
  kVkDelete = 46,
  kVkLeftSuper = 91,
  kVkRightSuper = 92,
  kVkLeftShift = 160,
  kVkRightShift = 161,
  kVkLeftControl = 162,
  kVkRightControl = 163,
  kVkLeftAlt = 164,
  kVkRightAlt = 165,
  kVkSemicolon = 186,
  kVkSlash = 191,
  kVkGrave = 192,
  kVkApostrophe = 222,
};

struct KeyEvent {
  uint32_t vk = 0;
  uint32_t modifiers = 0;  // KeyModifier bits
  bool key_up = false;
};

bool is_letter_key(uint32_t vk);
bool is_digit_key(uint32_t vk);     // of the main block
bool is_numpad_key(uint32_t vk);    // one that types a character
bool is_modifier_key(uint32_t vk);  // Caps Lock included

// 256 plus the ASCII character that the key types, or 0 when it types none, is
// released, or Control or Alt is held.
int normalize_ascii_key(const KeyEvent& event);

// For a Windows front end: `message` is the second parameter of a key message.
KeyEvent from_windows_key(uint32_t vk, uint64_t message, bool released);
uint32_t modifier_key_with_side(uint32_t vk, uint64_t message);

}  // namespace mivora
