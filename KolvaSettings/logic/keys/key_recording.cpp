/*
 * Turns key events into steps that choose a key, reject it, cancel, or mean nothing yet. A
 * combination is settled in keyDown as soon as its last key goes down; a tap only in flagsChanged,
 * when the modifier comes up. The two share the state of a gesture: any other key marks it as no
 * tap, and the mark stays until the modifiers are let go.
 */
#include "KolvaSettings/logic/keys/key_recording.h"

#include <chrono>
#include <limits>
#include <utility>

#include "KolvaSettings/logic/keys/key_table.h"

namespace kolva::settings {
namespace {

using Step = KeyRecording::Step;
using Flag = KeyRecording::Flag;
using Rejection = KeyRecording::Rejection;

Step choose(KeyChoice choice) { return {Step::Case::choose, choice, {}}; }
Step reject(Rejection rejection) { return {Step::Case::reject, {}, rejection}; }

}  // namespace

std::string_view KeyRecording::textKey(Rejection rejection) {
  constexpr std::string_view kKeys[] = {"keys.unsupported", "keys.common", "keys.need_combo",
                                        "mac.keys.command", "mac.keys.taken_elsewhere"};
  // Indexed by the enum's value, so the texts must stay in the order of Rejection.
  return kKeys[static_cast<size_t>(rejection)];
}

Step KeyRecording::keyDown(uint16_t keyCode, uint64_t flags, bool isRepeat) {
  flags_ = flags;
  if (isRepeat) return {};
  // Set before the checks, so that letting go of the modifier after a rejected combination doesn't
  // count as a tap.
  otherKeySeen_ = true;
  if (flags & Flag::command) return reject(Rejection::command);
  mivora::KeyboardShortcut shortcut;
  if (flags & Flag::shift) shortcut.modifiers |= modifierBit(ModifierFamily::shift);
  if (flags & Flag::control) shortcut.modifiers |= modifierBit(ModifierFamily::control);
  if (flags & Flag::option) shortcut.modifiers |= modifierBit(ModifierFamily::option);
  // Caps Lock isn't among these modifiers, so Escape cancels with it on, while Shift+Escape goes
  // on and is rejected.
  if (keyCode == escapeKeyCode && shortcut.modifiers == 0) return {Step::Case::cancel};
  const OtherKey* key = findKey(otherKeys(), &OtherKey::keyCode, keyCode);
  if (!key || key->virtualKey == 0) return reject(Rejection::unsupported);
  shortcut.key = key->virtualKey;
  if (mivora::is_common_app_shortcut(shortcut)) return reject(Rejection::common);
  if (mivora::is_valid_input_mode_shortcut(shortcut)) return choose(shortcut);
  return reject(mivora::is_valid_keyboard_shortcut(shortcut) ? Rejection::needsCombination
                                                             : Rejection::unsupported);
}

void KeyRecording::endGestureUnlessHeld(uint64_t held) {
  if (flags_ & held) return;
  modifiersSeen_ = 0;
  otherKeySeen_ = false;
}

Step KeyRecording::flagsChanged(uint16_t keyCode, uint64_t flags, double time,
                                const std::function<bool(double)>& keyPressedSince) {
  const uint64_t before = std::exchange(flags_, flags);
  if (keyCode == capsLockKeyCode) {
    otherKeySeen_ = true;
    return reject(Rejection::unsupported);
  }
  const ModifierKey* key = findKey(modifierKeys(), &ModifierKey::keyCode, keyCode);
  if (!key) return {};
  if (!key->family) {
    otherKeySeen_ = true;
    if (flags & Flag::command) return reject(Rejection::command);
    endGestureUnlessHeld(Flag::shift | Flag::control | Flag::option);
    return {};
  }
  const uint32_t bit = modifierBit(*key->family);
  const bool tellsSides = ((before | flags) & Flag::deviceBits) != 0;

  // With both Shift keys down, letting go of the left one leaves 0x20004: the family flag is still
  // on, but the device bit 0x2 is off, so it went up.
  if (flags & (tellsSides ? key->deviceFlag : key->familyFlag)) {  // it went down
    if (flags & Flag::command) otherKeySeen_ = true;
    // Only the first modifier sets the time, so keyPressedSince covers the whole gesture.
    if (modifiersSeen_ == 0) modifierDownAt_ = time;
    modifiersSeen_ |= bit;
    return {};
  }
  if (otherKeySeen_ || modifiersSeen_ != bit) {
    endGestureUnlessHeld(Flag::held);
    return {};
  }
  if (!keyPressedSince(modifierDownAt_)) return choose(KeyTap{*key->family});
  otherKeySeen_ = true;
  endGestureUnlessHeld(Flag::held);
  return reject(Rejection::takenElsewhere);
}

KeyboardActivity KeyboardActivity::system() {
  // Infinity is never less than the time that has passed, so keyPressed stays false.
  return {[] { return std::numeric_limits<double>::infinity(); },
          [] {
            const auto now = std::chrono::steady_clock::now().time_since_epoch();
            return std::chrono::duration<double>(now).count();
          }};
}

}  // namespace kolva::settings
