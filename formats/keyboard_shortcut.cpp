#include "formats/keyboard_shortcut.h"

#include "formats/key_event.h"
#include "platform/ascii.h"

namespace mivora {
namespace {

using kolva::platform::ascii_lower;

constexpr uint32_t kAllModifiers = kShiftModifier | kControlModifier | kAltModifier;
constexpr uint32_t kSpace = 32;
constexpr uint32_t kF1 = 112;
constexpr uint32_t kF4 = 115;
constexpr uint32_t kF5 = 116;
constexpr uint32_t kF11 = 122;
constexpr uint32_t kFirstPunctuation = 186;  // below it, other keys type punctuation too
constexpr uint32_t kLastPunctuation = 222;
constexpr char kDisabled[] = "disabled";

struct ModifierName {
  uint32_t bit;
  const char* name;
};
constexpr ModifierName kModifierNames[] = {
    {kControlModifier, "Ctrl"}, {kAltModifier, "Alt"}, {kShiftModifier, "Shift"}};

bool is_function_key(uint32_t key) { return key >= kF1 && key <= kF11; }

// Empty for a key that no shortcut may use.
std::string key_name(uint32_t key) {
  if (key == kSpace) return "Space";
  if (is_function_key(key)) return "F" + std::to_string(key - kF1 + 1);
  if (is_letter_key(key) || is_digit_key(key)) return {static_cast<char>(key)};
  const int character = key >= kFirstPunctuation ? normalize_ascii_key({key}) : 0;
  return character ? std::string{static_cast<char>(character & 0xFF)} : std::string{};
}

uint32_t key_named(std::string lower_name) {
  if (lower_name.size() == 3 && lower_name.starts_with("f0")) lower_name.erase(1, 1);  // F01 is F1
  for (uint32_t key = kSpace; key <= kLastPunctuation; ++key) {
    if (ascii_lower(key_name(key)) == lower_name) return key;
  }
  return 0;
}

bool is_none(const KeyboardShortcut& shortcut) { return shortcut == KeyboardShortcut{}; }

bool is_usable(const KeyboardShortcut& shortcut) {
  return shortcut.modifiers <= kAllModifiers && !key_name(shortcut.key).empty();
}

bool is_one_of(uint32_t key, std::string_view letters) {
  return is_letter_key(key) && letters.find(static_cast<char>(key)) != std::string_view::npos;
}

}  // namespace

std::string keyboard_shortcut_string(const KeyboardShortcut& shortcut) {
  if (!is_usable(shortcut)) return kDisabled;
  std::string text;
  for (const ModifierName& modifier : kModifierNames) {
    if (shortcut.modifiers & modifier.bit) text += std::string(modifier.name) + "+";
  }
  return text + key_name(shortcut.key);
}

bool parse_keyboard_shortcut(std::string_view text, KeyboardShortcut* out) {
  if (!out) return false;
  std::string parts;
  for (const char c : ascii_lower(std::string(text))) {
    if (c != ' ' && (c < '\t' || c > '\r')) parts += c == '_' ? '+' : c;
  }
  if (parts == kDisabled) {
    *out = {};
    return true;
  }

  KeyboardShortcut shortcut;
  parts += '+';
  for (size_t start = 0; start < parts.size();) {
    const size_t end = parts.find('+', start);
    const std::string part = parts.substr(start, end - start);
    start = end + 1;
    if (part.empty()) return false;
    uint32_t modifier = 0;
    for (const ModifierName& known : kModifierNames) {
      if (part == ascii_lower<char>(known.name)) modifier = known.bit;
    }
    if (modifier) {
      if (shortcut.modifiers & modifier) return false;
      shortcut.modifiers |= modifier;
    } else {
      if (shortcut.key) return false;
      shortcut.key = key_named(part);
      if (!shortcut.key) return false;
    }
  }
  if (!shortcut.key) return false;
  *out = shortcut;
  return true;
}

bool is_valid_keyboard_shortcut(const KeyboardShortcut& shortcut) {
  return is_none(shortcut) || is_usable(shortcut);
}

bool is_valid_input_mode_shortcut(const KeyboardShortcut& shortcut) {
  if (is_none(shortcut)) return true;
  if (!is_usable(shortcut)) return false;
  if (shortcut.modifiers == 0) return is_function_key(shortcut.key);
  if (shortcut.modifiers == kShiftModifier) {
    return is_function_key(shortcut.key) || shortcut.key == kSpace;
  }
  return !is_common_app_shortcut(shortcut);
}

bool is_valid_activate_ime_shortcut(const KeyboardShortcut& shortcut) {
  if (is_none(shortcut)) return true;
  if (!is_usable(shortcut) || shortcut.modifiers == kShiftModifier) return false;
  return shortcut.modifiers != 0 || is_function_key(shortcut.key);
}

bool is_common_app_shortcut(const KeyboardShortcut& shortcut) {
  if (shortcut.modifiers == kControlModifier) return is_one_of(shortcut.key, "ACFSVXYZ");
  return shortcut.modifiers == kAltModifier && (shortcut.key == kF4 || shortcut.key == kSpace);
}

bool is_common_program_shortcut(const KeyboardShortcut& shortcut) {
  if (shortcut.modifiers == kControlModifier) return is_one_of(shortcut.key, "NOPRTW");
  return shortcut.modifiers == 0 && shortcut.key >= kF1 && shortcut.key <= kF5;
}

// Windows counts 1 Alt, 2 Control, 4 Shift: the bits in reverse.
KeyboardShortcut shortcut_from_win32_hotkey(uint32_t modifiers, uint32_t vk) {
  return {(modifiers & 1) << 2 | (modifiers & 2) | (modifiers & 4) >> 2, vk};
}

uint32_t keyboard_shortcut_win32_modifiers(const KeyboardShortcut& shortcut) {
  constexpr uint32_t kNoRepeat = 0x4000;
  return shortcut_from_win32_hotkey(shortcut.modifiers, 0).modifiers | kNoRepeat;
}

}  // namespace mivora
