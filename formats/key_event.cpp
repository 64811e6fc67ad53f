#include "formats/key_event.h"

namespace mivora {
namespace {

constexpr int kTypesAscii = 256;

struct PunctuationKey {
  uint32_t vk;
  char plain;
  char shifted;
};

constexpr PunctuationKey kPunctuationKeys[] = {
    {186, ';', ':'},  {187, '=', '+'}, {188, ',', '<'},  {189, '-', '_'},
    {190, '.', '>'},  {191, '/', '?'}, {192, '`', '~'},  {219, '[', '{'},
    {220, '\\', '|'}, {221, ']', '}'}, {222, '\'', '"'},
};

char ascii_character(uint32_t vk, bool shift, bool caps_lock) {
  if (vk == 32) return ' ';
  if (is_digit_key(vk)) return shift ? ")!@#$%^&*("[vk - '0'] : static_cast<char>(vk);
  if (is_letter_key(vk)) return static_cast<char>(shift != caps_lock ? vk : vk + ('a' - 'A'));
  if (vk >= 96 && vk <= 111) return "0123456789*+\0-./"[vk - 96];  // the keypad
  for (const PunctuationKey& key : kPunctuationKeys) {
    if (key.vk == vk) return shift ? key.shifted : key.plain;
  }
  return 0;
}

}  // namespace

bool is_letter_key(uint32_t vk) { return vk >= 'A' && vk <= 'Z'; }
bool is_digit_key(uint32_t vk) { return vk >= '0' && vk <= '9'; }

bool is_numpad_key(uint32_t vk) { return vk >= 96 && vk <= 111 && vk != 108; }
bool is_modifier_key(uint32_t vk) {
  return (vk >= kVkShift && vk <= kVkAlt) || vk == kVkCapsLock || vk == kVkLeftSuper ||
         vk == kVkRightSuper || (vk >= kVkLeftShift && vk <= kVkRightAlt);
}

int normalize_ascii_key(const KeyEvent& event) {
  if (event.key_up || event.modifiers & (kControlModifier | kAltModifier)) return 0;
  const char character = ascii_character(event.vk, event.modifiers & kShiftModifier,
                                         event.modifiers & kCapsLockModifier);
  return character ? kTypesAscii + character : 0;
}

KeyEvent from_windows_key(uint32_t vk, uint64_t, bool released) { return {vk, 0, released}; }

uint32_t modifier_key_with_side(uint32_t vk, uint64_t message) {
  const bool extended = message >> 24 & 1;
  const bool right_shift = (message >> 16 & 0xFF) == 0x36;  // its scan code
  switch (vk) {
    case 16:
      return right_shift ? 161 : 160;
    case 17:
      return extended ? 163 : 162;
    case 18:
      return extended ? 165 : 164;
    default:
      return vk;
  }
}

}  // namespace mivora
