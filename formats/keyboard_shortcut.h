#pragma once

// A keyboard shortcut that the user may choose, and its text in the settings:
// "Ctrl+Shift+F5", or "disabled".

#include <cstdint>
#include <string>
#include <string_view>

namespace mivora {

// The keys that a shortcut may use are the letters, digits, F1 to F11, Space and
// the punctuation keys of the main block.
struct KeyboardShortcut {
  uint32_t modifiers = 0;  // Shift, Control and Alt of KeyModifier
  uint32_t key = 0;        // virtual-key code; 0 for no shortcut

  bool operator==(const KeyboardShortcut&) const = default;
};

std::string keyboard_shortcut_string(const KeyboardShortcut& shortcut);

// Takes the parts in any order and case, with blanks, and "_" for "+".
bool parse_keyboard_shortcut(std::string_view text, KeyboardShortcut* out);

bool is_valid_keyboard_shortcut(const KeyboardShortcut& shortcut);

// What the keys that switch the input mode may be: nothing that types a
// character or that every application uses, such as Ctrl+C.
bool is_valid_input_mode_shortcut(const KeyboardShortcut& shortcut);
bool is_valid_activate_ime_shortcut(const KeyboardShortcut& shortcut);

bool is_common_app_shortcut(const KeyboardShortcut& shortcut);
bool is_common_program_shortcut(const KeyboardShortcut& shortcut);

// For a Windows front end, whose hot keys count the modifiers differently.
KeyboardShortcut shortcut_from_win32_hotkey(uint32_t modifiers, uint32_t vk);
uint32_t keyboard_shortcut_win32_modifiers(const KeyboardShortcut& shortcut);

}  // namespace mivora
