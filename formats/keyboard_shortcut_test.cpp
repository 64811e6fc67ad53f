#include "formats/keyboard_shortcut.h"

#include <gtest/gtest.h>

#include "formats/key_event.h"

namespace mivora {
namespace {

TEST(KeyEvent, TypesAscii) {
  const struct {
    uint32_t vk;
    uint32_t modifiers;
    char typed;  // 0 for nothing
  } cases[] = {
      {'1', kShiftModifier, '!'},
      {'0', kShiftModifier, ')'},
      {'A', 0, 'a'},
      {'A', kShiftModifier | kCapsLockModifier, 'a'},
      {'Z', kCapsLockModifier, 'Z'},
      {101, kShiftModifier, '5'},
      {106, 0, '*'},
      {108, 0, 0},
      {111, 0, '/'},
      {32, 0, ' '},
      {220, kShiftModifier, '|'},
      {'A', kControlModifier, 0},
      {';', 0, 0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(normalize_ascii_key({c.vk, c.modifiers}), c.typed ? 256 + c.typed : 0) << c.vk;
  }
  EXPECT_EQ(normalize_ascii_key({'A', 0, true}), 0);
}

std::string reprinted(const char* text) {
  KeyboardShortcut shortcut;
  return parse_keyboard_shortcut(text, &shortcut) ? keyboard_shortcut_string(shortcut) : "refused";
}

TEST(KeyboardShortcut, ReadsAndPrints) {
  const struct {
    const char* text;
    const char* printed;
  } cases[] = {
      {"ctrl + shift + a", "Ctrl+Shift+A"},
      {"Shift_Ctrl_A", "Ctrl+Shift+A"},
      {"A+CTRL+SHIFT", "Ctrl+Shift+A"},
      {"Alt+;", "Alt+;"},
      {"Shift+=", "Shift+="},
      {"f11", "F11"},
      {"Ctrl+F01", "Ctrl+F1"},
      {"F00", "refused"},
      {"F", "F"},
      {"ctrl+space", "Ctrl+Space"},
      {" Disabled\n", "disabled"},
      {"F12", "refused"},
      {"F0", "refused"},
      {"Ctrl+", "refused"},
      {"Ctrl", "refused"},
      {"Ctrl+Ctrl+A", "refused"},
      {"A+B", "refused"},
      {"Ctrl++A", "refused"},
      {"", "refused"},
      {"Ctrl+小", "refused"},
  };
  for (const auto& c : cases) EXPECT_EQ(reprinted(c.text), c.printed) << c.text;
  EXPECT_EQ(keyboard_shortcut_string({8, 'A'}), "disabled");
  EXPECT_EQ(keyboard_shortcut_string({0, 96}), "disabled");  // a keypad key
}

TEST(KeyboardShortcut, LeavesTypingAndCommonShortcutsAlone) {
  const struct {
    const char* text;
    bool switches_mode;
    bool activates;
  } cases[] = {
      {"F5", true, true},           {"Shift+F5", true, false},
      {"Space", false, false},      {"A", false, false},
      {"Shift+Space", true, false}, {"Shift+A", false, false},
      {"Ctrl+C", false, true},      {"Ctrl+Shift+C", true, true},
      {"Alt+F4", false, true},      {"Ctrl+Alt+Space", true, true},
      {"disabled", true, true},
  };
  for (const auto& c : cases) {
    KeyboardShortcut shortcut;
    ASSERT_TRUE(parse_keyboard_shortcut(c.text, &shortcut));
    EXPECT_EQ(is_valid_input_mode_shortcut(shortcut), c.switches_mode) << c.text;
    EXPECT_EQ(is_valid_activate_ime_shortcut(shortcut), c.activates) << c.text;
  }
  EXPECT_FALSE(is_valid_input_mode_shortcut({8, 'A'}));
  EXPECT_FALSE(is_valid_input_mode_shortcut({kControlModifier, 0}));
}

TEST(KeyboardShortcut, CountsModifiersAsWindowsDoes) {
  const KeyboardShortcut shortcut = shortcut_from_win32_hotkey(0x4000 | 1 | 2, 'K');
  EXPECT_EQ(keyboard_shortcut_string(shortcut), "Ctrl+Alt+K");
  EXPECT_EQ(keyboard_shortcut_win32_modifiers(shortcut), 0x4003u);
  EXPECT_EQ(modifier_key_with_side(16, 0x360000), 161u);
  EXPECT_EQ(modifier_key_with_side(17, 0), 162u);
  EXPECT_EQ(modifier_key_with_side(18, 1 << 24), 165u);
}

}  // namespace
}  // namespace mivora
