#include "KolvaSettings/logic/keys/recorded_keys.h"

#include <linux/input-event-codes.h>

#include <map>

#include "KolvaSettings/logic/keys/key_recording.h"

namespace kolva::settings {
namespace {

using Flag = KeyRecording::Flag;

constexpr uint32_t kFirstScanCode = 8;
constexpr uint16_t kOtherKey = 0xFFFF;
constexpr uint16_t kCapsLock = 57;

struct Modifier {
  uint16_t keyCode;
  uint64_t deviceFlag;
  uint64_t familyFlag;
};

const std::map<uint32_t, Modifier>& modifiers() {
  static const std::map<uint32_t, Modifier> keys = {
      {KEY_LEFTSHIFT, {56, 0x2, Flag::shift}},  {KEY_RIGHTSHIFT, {60, 0x4, Flag::shift}},
      {KEY_LEFTCTRL, {59, 0x1, Flag::control}}, {KEY_RIGHTCTRL, {62, 0x2000, Flag::control}},
      {KEY_LEFTALT, {58, 0x20, Flag::option}},  {KEY_RIGHTALT, {61, 0x40, Flag::option}},
      {KEY_LEFTMETA, {55, 0x8, Flag::command}}, {KEY_RIGHTMETA, {54, 0x10, Flag::command}},
  };
  return keys;
}

const std::map<uint32_t, uint16_t>& otherKeys() {
  static const std::map<uint32_t, uint16_t> keys = {
      {KEY_A, 0},
      {KEY_S, 1},
      {KEY_D, 2},
      {KEY_F, 3},
      {KEY_H, 4},
      {KEY_G, 5},
      {KEY_Z, 6},
      {KEY_X, 7},
      {KEY_C, 8},
      {KEY_V, 9},
      {KEY_B, 11},
      {KEY_Q, 12},
      {KEY_W, 13},
      {KEY_E, 14},
      {KEY_R, 15},
      {KEY_Y, 16},
      {KEY_T, 17},
      {KEY_O, 31},
      {KEY_U, 32},
      {KEY_I, 34},
      {KEY_P, 35},
      {KEY_L, 37},
      {KEY_J, 38},
      {KEY_K, 40},
      {KEY_N, 45},
      {KEY_M, 46},
      {KEY_1, 18},
      {KEY_2, 19},
      {KEY_3, 20},
      {KEY_4, 21},
      {KEY_5, 23},
      {KEY_6, 22},
      {KEY_7, 26},
      {KEY_8, 28},
      {KEY_9, 25},
      {KEY_0, 29},
      {KEY_F1, 122},
      {KEY_F2, 120},
      {KEY_F3, 99},
      {KEY_F4, 118},
      {KEY_F5, 96},
      {KEY_F6, 97},
      {KEY_F7, 98},
      {KEY_F8, 100},
      {KEY_F9, 101},
      {KEY_F10, 109},
      {KEY_F11, 103},
      {KEY_SEMICOLON, 41},
      {KEY_EQUAL, 24},
      {KEY_COMMA, 43},
      {KEY_MINUS, 27},
      {KEY_DOT, 47},
      {KEY_SLASH, 44},
      {KEY_GRAVE, 50},
      {KEY_LEFTBRACE, 33},
      {KEY_BACKSLASH, 42},
      {KEY_YEN, 93},
      {KEY_RIGHTBRACE, 30},
      {KEY_APOSTROPHE, 39},
      {KEY_SPACE, 49},
      {KEY_ESC, KeyRecording::escapeKeyCode},
  };
  return keys;
}

}  // namespace

uint64_t RecordedKeys::flags() const {
  uint64_t flags = down_;
  for (const auto& [code, key] : modifiers()) {
    if (down_ & key.deviceFlag) flags |= key.familyFlag;
  }
  return flags;
}

std::optional<RecordedKeys::Event> RecordedKeys::key(uint32_t scanCode, bool isDown) {
  const uint32_t code = scanCode - kFirstScanCode;
  const auto modifier = modifiers().find(code);
  if (modifier != modifiers().end()) {
    const Modifier& key = modifier->second;
    if (isDown && (down_ & key.deviceFlag)) return {};  // it repeats
    down_ = isDown ? down_ | key.deviceFlag : down_ & ~key.deviceFlag;
    return Event{key.keyCode, flags(), true};
  }
  if (!isDown) return {};
  if (code == KEY_CAPSLOCK) return Event{kCapsLock, flags(), true};
  const auto other = otherKeys().find(code);
  return Event{other == otherKeys().end() ? kOtherKey : other->second, flags(), false};
}

}  // namespace kolva::settings
