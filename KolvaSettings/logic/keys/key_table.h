#pragma once

// The keys that a key recording knows, by the codes of Linux and by its own. Plain values.

#include <cstdint>
#include <optional>
#include <vector>

#include "KolvaSettings/logic/keys/key_choice.h"

namespace kolva::settings {

struct ModifierKey {
  uint32_t linuxCode;  // as in <linux/input-event-codes.h>
  uint16_t keyCode;    // of KeyRecording
  uint64_t deviceFlag;
  uint64_t familyFlag;
  std::optional<ModifierFamily> family;  // absent for a key that can't be part of a shortcut
};

struct OtherKey {
  uint32_t linuxCode;
  uint16_t keyCode;
  uint32_t virtualKey;  // in a shortcut; 0 when it can't be in one
};

inline constexpr uint16_t capsLockKeyCode = 57;

const std::vector<ModifierKey>& modifierKeys();
const std::vector<OtherKey>& otherKeys();

// Null when there is no such key: `findKey(otherKeys(), &OtherKey::keyCode, 49)`.
template <typename Key, typename Code>
const Key* findKey(const std::vector<Key>& keys, Code Key::*member, Code code) {
  for (const Key& key : keys) {
    if (key.*member == code) return &key;
  }
  return nullptr;
}

}  // namespace kolva::settings
