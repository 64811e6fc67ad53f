#pragma once

// The modifier keys between two events.

#include <cstdint>
#include <set>

#include "KolvaIME/adapter/key_map.h"

namespace kolva {

struct ModifierTracker {
  ModifierFlags flags = ModifierFlags::none;
  bool capsLockKnown = false;  // an event told whether Caps Lock is on
  // Keys whose press the engine did not see, until they are released.
  std::set<uint32_t> withheldDowns = {};

  void record(ModifierFlags now);  // from an event
  void settle(ModifierFlags now);  // without one
  void reset() { *this = {}; }

  bool capsLockChanged(ModifierFlags now) const;
  bool hasModifierDown() const;  // Shift, Control or Option

  bool operator==(const ModifierTracker&) const = default;
};

}  // namespace kolva
