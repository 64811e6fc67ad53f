#pragma once

// The hot keys of voice input, and the timers that the adapter runs.

#include <cstdint>
#include <functional>
#include <memory>

#include "KolvaIME/values/engine_values.h"

namespace kolva {

// Virtual keys by which a hot key's events reach the engine.
namespace VoiceKeyCode {
inline constexpr uint32_t press = 151;
inline constexpr uint32_t release = 152;
inline constexpr uint32_t cancel = 153;
}  // namespace VoiceKeyCode

// Decides what a key means for voice input. `send` and `held` are called inside
// the call only. Times are seconds.
class VoiceKeys {
 public:
  using Send = std::function<VoiceState(uint32_t voiceKeyCode)>;
  using Held = std::function<bool(uint32_t virtualKey)>;

  virtual ~VoiceKeys() = default;

  // True when the key belongs to voice input and goes no further.
  virtual bool keyDown(uint32_t virtualKey, EngineModifiers modifiers, bool isRepeat, double time,
                       const Send& send) = 0;
  // `spoiled`: this release ends no tap.
  virtual void modifierKey(uint32_t virtualKey, bool isDown, EngineModifiers modifiers,
                           bool spoiled, double time, const Send& send) = 0;
  virtual void otherKey(double time, const Send& send) = 0;
  virtual void tick(double time, const Held& held, const Send& send) = 0;
  virtual void focusLost() = 0;
  virtual bool needsTicks() const = 0;
};

// Repeats until it is cancelled. Dropping it does not stop it.
class VoiceTimer {
 public:
  virtual ~VoiceTimer() = default;
  virtual void cancel() = 0;
};

using VoiceTimerFactory =
    std::function<std::shared_ptr<VoiceTimer>(double interval, std::function<void()> action)>;

}  // namespace kolva
