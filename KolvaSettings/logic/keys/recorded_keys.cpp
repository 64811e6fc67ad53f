/*
 * Turns scan codes into events for KeyRecording, keeping in down_ the device bits of held
 * modifiers.
 */
#include "KolvaSettings/logic/keys/recorded_keys.h"

#include <linux/input-event-codes.h>

#include "KolvaSettings/logic/keys/key_table.h"

namespace kolva::settings {
namespace {

constexpr uint32_t kFirstScanCode = 8;
// In neither table, so KeyRecording rejects the key, and it still spoils a tap.
constexpr uint16_t kOtherKey = 0xFFFF;

}  // namespace

uint64_t RecordedKeys::flags() const {
  uint64_t flags = down_;
  for (const ModifierKey& key : modifierKeys()) {
    // Either side is enough, so the family flag stays until both keys are up.
    if (down_ & key.deviceFlag) flags |= key.familyFlag;
  }
  return flags;
}

std::optional<RecordedKeys::Event> RecordedKeys::key(uint32_t scanCode, bool isDown) {
  const uint32_t code = scanCode - kFirstScanCode;
  if (const ModifierKey* key = findKey(modifierKeys(), &ModifierKey::linuxCode, code)) {
    if (isDown && (down_ & key->deviceFlag)) return {};  // it repeats
    down_ = isDown ? down_ | key->deviceFlag : down_ & ~key->deviceFlag;
    return Event{key->keyCode, flags(), true};
  }
  // Only modifiers report their release, as only taps depend on it.
  if (!isDown) return {};
  if (code == KEY_CAPSLOCK) return Event{capsLockKeyCode, flags(), true};
  const OtherKey* key = findKey(otherKeys(), &OtherKey::linuxCode, code);
  return Event{key ? key->keyCode : kOtherKey, flags(), false};
}

}  // namespace kolva::settings
