#pragma once

// Keys of the bus as the input adapter reads them.
//
// The bus gives a key as a symbol and as a place on the keyboard, with the
// modifiers as they were before the event.

#include <cstdint>
#include <optional>

#include "KolvaIME/adapter/key_map.h"

namespace kolva {

class KeyEvents {
 public:
  // Neither: the release of a key, or a key that we do not know.
  struct Event {
    std::optional<KeyInput> key = {};
    std::optional<ModifierEvent> modifier = {};
  };

  // `symbol`: X11. `place`: evdev, 0 where a program makes keys up.
  Event read(uint32_t symbol, uint32_t place, uint32_t state);
  void reset() { *this = {}; }  // releases may have gone elsewhere

  ModifierFlags flags() const { return flags_; }  // after the last event

 private:
  ModifierFlags heldDevices_ = ModifierFlags::none;
  ModifierFlags flags_ = ModifierFlags::none;
  std::optional<uint16_t> downKey_;  // to tell repeats
};

}  // namespace kolva
