/*
 * Holds the two tables that link Linux key codes to the key codes of KeyRecording. RecordedKeys
 * looks keys up by the first column, KeyRecording by the second, so both have to be unique across
 * the tables. Each table is built at its first use and lives on, so pointers from findKey stay
 * valid.
 */
#include "KolvaSettings/logic/keys/key_table.h"

#include <linux/input-event-codes.h>

#include "KolvaSettings/logic/keys/key_recording.h"

namespace kolva::settings {

const std::vector<ModifierKey>& modifierKeys() {
  using enum ModifierFamily;
  using Flag = KeyRecording::Flag;
  // Each device bit belongs to one key, and together they make up Flag::deviceBits, 0x207F. A new
  // key needs its bit there as well. The last two have no family, so they can't be tapped or
  // combined.
  static const std::vector<ModifierKey> keys = {
      {KEY_LEFTSHIFT, 56, 0x2, Flag::shift, shift},
      {KEY_RIGHTSHIFT, 60, 0x4, Flag::shift, shift},
      {KEY_LEFTCTRL, 59, 0x1, Flag::control, control},
      {KEY_RIGHTCTRL, 62, 0x2000, Flag::control, control},
      {KEY_LEFTALT, 58, 0x20, Flag::option, option},
      {KEY_RIGHTALT, 61, 0x40, Flag::option, option},
      {KEY_LEFTMETA, 55, 0x8, Flag::command, {}},
      {KEY_RIGHTMETA, 54, 0x10, Flag::command, {}},
  };
  return keys;
}

const std::vector<OtherKey>& otherKeys() {
  // The last column goes into the shortcut: letters and digits are their own ASCII codes, and F1
  // to F11 run from 0x70 to 0x7A. A has key code 0, so 0 doesn't mean "no key" there. Escape is
  // listed with virtual key 0, so it can cancel but not be chosen.
  static const std::vector<OtherKey> keys = {
      {KEY_A, 0, 'A'},
      {KEY_S, 1, 'S'},
      {KEY_D, 2, 'D'},
      {KEY_F, 3, 'F'},
      {KEY_H, 4, 'H'},
      {KEY_G, 5, 'G'},
      {KEY_Z, 6, 'Z'},
      {KEY_X, 7, 'X'},
      {KEY_C, 8, 'C'},
      {KEY_V, 9, 'V'},
      {KEY_B, 11, 'B'},
      {KEY_Q, 12, 'Q'},
      {KEY_W, 13, 'W'},
      {KEY_E, 14, 'E'},
      {KEY_R, 15, 'R'},
      {KEY_Y, 16, 'Y'},
      {KEY_T, 17, 'T'},
      {KEY_O, 31, 'O'},
      {KEY_U, 32, 'U'},
      {KEY_I, 34, 'I'},
      {KEY_P, 35, 'P'},
      {KEY_L, 37, 'L'},
      {KEY_J, 38, 'J'},
      {KEY_K, 40, 'K'},
      {KEY_N, 45, 'N'},
      {KEY_M, 46, 'M'},
      {KEY_1, 18, '1'},
      {KEY_2, 19, '2'},
      {KEY_3, 20, '3'},
      {KEY_4, 21, '4'},
      {KEY_5, 23, '5'},
      {KEY_6, 22, '6'},
      {KEY_7, 26, '7'},
      {KEY_8, 28, '8'},
      {KEY_9, 25, '9'},
      {KEY_0, 29, '0'},
      {KEY_F1, 122, 0x70},
      {KEY_F2, 120, 0x71},
      {KEY_F3, 99, 0x72},
      {KEY_F4, 118, 0x73},
      {KEY_F5, 96, 0x74},
      {KEY_F6, 97, 0x75},
      {KEY_F7, 98, 0x76},
      {KEY_F8, 100, 0x77},
      {KEY_F9, 101, 0x78},
      {KEY_F10, 109, 0x79},
      {KEY_F11, 103, 0x7A},
      {KEY_SEMICOLON, 41, 186},
      {KEY_EQUAL, 24, 187},
      {KEY_COMMA, 43, 188},
      {KEY_MINUS, 27, 189},
      {KEY_DOT, 47, 190},
      {KEY_SLASH, 44, 191},
      {KEY_GRAVE, 50, 192},
      {KEY_LEFTBRACE, 33, 219},
      {KEY_BACKSLASH, 42, 220},
      {KEY_YEN, 93, 220},
      {KEY_RIGHTBRACE, 30, 221},
      {KEY_APOSTROPHE, 39, 222},
      {KEY_SPACE, 49, 0x20},
      {KEY_ESC, KeyRecording::escapeKeyCode, 0},
  };
  return keys;
}

}  // namespace kolva::settings
