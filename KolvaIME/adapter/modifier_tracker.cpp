#include "KolvaIME/adapter/modifier_tracker.h"

namespace kolva {
namespace {

using enum ModifierFlags;
constexpr ModifierFlags tracked = relevant | KeyMap::deviceBits;
constexpr ModifierFlags tapKeys = shift | control | option | leftShift | rightShift | leftControl |
                                  rightControl | leftOption | rightOption;

}  // namespace

void ModifierTracker::record(ModifierFlags now) {
  settle(now);
  capsLockKnown = true;
}

void ModifierTracker::settle(ModifierFlags now) { flags = now & tracked; }

bool ModifierTracker::capsLockChanged(ModifierFlags now) const {
  return !capsLockKnown || contains(now, capsLock) != contains(flags, capsLock);
}

bool ModifierTracker::hasModifierDown() const { return intersects(flags, tapKeys); }

}  // namespace kolva
