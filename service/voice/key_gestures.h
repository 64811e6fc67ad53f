#pragma once

// Tells taps, holds and shortcuts from other typing. Times are milliseconds. One thread.

#include <cstdint>
#include <functional>
#include <vector>

#include "formats/keyboard_shortcut.h"

namespace mivora {

struct GestureBinding {
  enum class Kind : uint8_t { shortcut = 0, modifier = 1 };

  int32_t id = 0;
  Kind kind = Kind::shortcut;
  KeyboardShortcut shortcut;  // of that kind
  uint32_t key = 0;           // a modifier key on its own
  bool hold = false;          // whether it may be held

  bool operator==(const GestureBinding&) const = default;
};

struct Gesture {
  enum class Event : uint8_t {
    pressed = 0,   // a shortcut
    released = 2,  // before it was held: a tap, when the cause is the key
    hold_began = 3,
    hold_ended = 4,
    interrupted = 5,  // another key went down while it was held
  };
  enum class Cause : uint8_t { none = 0, key_up = 1, other_binding = 2, focus_lost = 3 };

  int32_t binding = 0;
  Event event = Event::pressed;
  Cause cause = Cause::none;
  uint32_t key = 0;

  bool operator==(const Gesture&) const = default;
};

class KeyGestureTracker {
 public:
  using Gestures = std::vector<Gesture>;
  using Held = std::function<bool(uint32_t key)>;

  // Forgets the keys that are down.
  void configure(std::vector<GestureBinding> bindings, uint32_t hold_ms);

  Gestures key(uint32_t key, bool up, uint32_t modifiers, uint64_t time);
  // Keys that are no longer `held` count as released.
  Gestures tick(uint64_t time, const Held& held);
  Gestures focus_lost();

  int32_t owner(uint32_t key) const;  // the id of its binding; -1 when it isn't down
  bool any_pressed() const { return !pressed_.empty(); }

 private:
  struct Pressed {
    size_t binding = 0;
    uint32_t key = 0;
    uint64_t time = 0;
    bool held = false;
    bool ended = false;
  };
  const GestureBinding& binding_of(const Pressed& pressed) const {
    return bindings_[pressed.binding];
  }
  int match(uint32_t key, uint32_t modifiers) const;
  void end_shortcuts(uint32_t except, Gestures* out);
  void release(uint32_t key, Gestures* out);

  std::vector<GestureBinding> bindings_;
  std::vector<Pressed> pressed_;  // in the order they went down
  uint32_t hold_ms_ = 400;
};

}  // namespace mivora
