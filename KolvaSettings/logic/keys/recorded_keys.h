#pragma once

// Turns the keys of Linux into those of a key recording, and remembers which modifier keys
// are down, left and right. Plain values.

#include <cstdint>
#include <optional>

namespace kolva::settings {

class RecordedKeys {
 public:
  struct Event {
    uint16_t keyCode;
    uint64_t flags;   // after the event
    bool isModifier;  // for KeyRecording::flagsChanged, else for keyDown
    bool operator==(const Event&) const = default;
  };

  // `scanCode` is what X11 and Wayland call a key: the kernel's code and 8. Absent when
  // there is nothing to tell, as when a letter comes up.
  std::optional<Event> key(uint32_t scanCode, bool isDown);

  uint64_t flags() const;

 private:
  uint64_t down_ = 0;  // the device flags of the modifier keys
};

}  // namespace kolva::settings
