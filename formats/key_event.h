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

struct KeyEvent {
  uint32_t vk = 0;
  uint32_t modifiers = 0;  // KeyModifier bits
  bool key_up = false;
};

bool is_letter_key(uint32_t vk);
bool is_digit_key(uint32_t vk);

// 256 plus the ASCII character that the key types, or 0 when it types none, is
// released, or Control or Alt is held.
int normalize_ascii_key(const KeyEvent& event);

// For a Windows front end: `message` is the second parameter of a key message.
KeyEvent from_windows_key(uint32_t vk, uint64_t message, bool released);
uint32_t modifier_key_with_side(uint32_t vk, uint64_t message);

}  // namespace mivora
