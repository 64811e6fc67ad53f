/*
 * Follows keys from down to up and turns them into gestures of the configured bindings. key()
 * records a matching key in pressed_, tick() turns a long press into a hold, and release() reports
 * how the press ended. An entry marked as ended stays until its key goes up, so that repeats of
 * the key are still recognized, but it reports nothing more. No timer runs here: holds begin only
 * when the caller ticks.
 */
#include "service/voice/key_gestures.h"

#include <algorithm>
#include <utility>

#include "formats/key_event.h"

namespace mivora {
namespace {

using Event = Gesture::Event;
using Cause = Gesture::Cause;
using Kind = GestureBinding::Kind;

// Other bits are masked off in match() and never prevent a match.
constexpr uint32_t kModifiers = kShiftModifier | kControlModifier | kAltModifier;

// The bit that a modifier key sets itself.
uint32_t own_modifier(uint32_t key) {
  switch (key) {
    case kVkShift:
    case kVkLeftShift:
    case kVkRightShift:
      return kShiftModifier;
    case kVkControl:
    case kVkLeftControl:
    case kVkRightControl:
      return kControlModifier;
    case kVkAlt:
    case kVkLeftAlt:
    case kVkRightAlt:
      return kAltModifier;
    default:
      return 0;
  }
}

}  // namespace

void KeyGestureTracker::configure(std::vector<GestureBinding> bindings, uint32_t hold_ms) {
  bindings_ = std::move(bindings);
  hold_ms_ = hold_ms;
  // The entries refer to bindings by index, so they can't outlive the old list.
  pressed_.clear();
}

int KeyGestureTracker::match(uint32_t key, uint32_t modifiers) const {
  modifiers &= kModifiers;
  const auto found =
      std::find_if(bindings_.begin(), bindings_.end(), [&](const GestureBinding& binding) {
        if (binding.kind == Kind::shortcut) {
          // A shortcut without a key never matches, and its modifiers must be exactly those that
          // are down.
          return key != 0 && key == binding.shortcut.key && modifiers == binding.shortcut.modifiers;
        }
        // Left Shift matches with the Shift bit set, since it sets that bit itself, but not while
        // Control is down too.
        return key == binding.key && (modifiers & ~own_modifier(key)) == 0;
      });
  return found == bindings_.end() ? -1 : static_cast<int>(found - bindings_.begin());
}

void KeyGestureTracker::end_shortcuts(uint32_t except, Gestures* out) {
  for (Pressed& pressed : pressed_) {
    if (pressed.key == except || pressed.ended || binding_of(pressed).kind == Kind::modifier) {
      continue;
    }
    pressed.ended = true;
    out->push_back({binding_of(pressed).id, pressed.held ? Event::hold_ended : Event::released,
                    Cause::other_binding, pressed.key});
  }
}

KeyGestureTracker::Gestures KeyGestureTracker::key(uint32_t key, bool up, uint32_t modifiers,
                                                   uint64_t time) {
  Gestures out;
  if (up) {
    release(key, &out);
    return out;
  }
  // A repeat of a key that is down adds no second entry. This needs binding ids of 0 or more, as
  // -1 stands for no owner.
  if (owner(key) >= 0) return out;
  for (Pressed& pressed : pressed_) {
    if (pressed.ended || binding_of(pressed).kind != Kind::modifier) continue;
    // With another key the modifier is part of a combination, even if that key has no binding. A
    // short press then ends silently; a hold is reported as interrupted.
    pressed.ended = true;
    if (pressed.held) {
      out.push_back({binding_of(pressed).id, Event::interrupted, Cause::none, pressed.key});
    }
  }
  const int binding = match(key, modifiers);
  if (binding < 0) return out;
  const auto index = static_cast<size_t>(binding);
  if (bindings_[index].kind == Kind::shortcut) {
    // Earlier shortcuts end before the new one is reported, so a caller sees them in turn.
    end_shortcuts(key, &out);
    out.push_back({bindings_[index].id, Event::pressed, Cause::none, key});
  }
  pressed_.push_back({index, key, time, false, false});
  return out;
}

void KeyGestureTracker::release(uint32_t key, Gestures* out) {
  const auto found = std::find_if(pressed_.begin(), pressed_.end(),
                                  [&](const Pressed& pressed) { return pressed.key == key; });
  if (found == pressed_.end()) return;
  // A copy, because erasing invalidates the entry.
  const Pressed pressed = *found;
  pressed_.erase(found);
  if (pressed.ended) return;
  const GestureBinding& binding = binding_of(pressed);
  // A tap of a modifier ends shortcuts that are still down; the end of a hold leaves them alone.
  if (!pressed.held && binding.kind == Kind::modifier) end_shortcuts(key, out);
  out->push_back(
      {binding.id, pressed.held ? Event::hold_ended : Event::released, Cause::key_up, key});
}

KeyGestureTracker::Gestures KeyGestureTracker::tick(uint64_t time, const Held& held) {
  Gestures out;
  if (held) {
    // Walks through a copy, as release() erases from pressed_. Lost keys go first, so that none of
    // them begins a hold below.
    for (const Pressed& pressed : std::vector(pressed_)) {
      if (!held(pressed.key)) release(pressed.key, &out);
    }
  }
  for (Pressed& pressed : pressed_) {
    // With 400 ms, a key that went down at 1,000 begins its hold at the first tick from 1,400 on.
    if (pressed.ended || pressed.held || !binding_of(pressed).hold ||
        time < pressed.time + hold_ms_) {
      continue;
    }
    pressed.held = true;
    out.push_back({binding_of(pressed).id, Event::hold_began, Cause::none, pressed.key});
  }
  return out;
}

KeyGestureTracker::Gestures KeyGestureTracker::focus_lost() {
  Gestures out;
  for (const Pressed& pressed : pressed_) {
    // Presses that aren't held are dropped without a gesture, so losing the focus never looks like
    // a tap.
    if (!pressed.held || pressed.ended) continue;
    out.push_back({binding_of(pressed).id, Event::hold_ended, Cause::focus_lost, pressed.key});
  }
  pressed_.clear();
  return out;
}

int32_t KeyGestureTracker::owner(uint32_t key) const {
  const auto found = std::find_if(pressed_.begin(), pressed_.end(),
                                  [&](const Pressed& pressed) { return pressed.key == key; });
  return found == pressed_.end() ? -1 : binding_of(*found).id;
}

}  // namespace mivora
