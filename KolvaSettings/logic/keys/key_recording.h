#pragma once

// Finds out which switch key the user means from the keys that go down and up. A modifier
// key that is pressed and let go alone is a tap; with another key it is a combination.
// Plain values.

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "KolvaSettings/logic/keys/key_choice.h"

namespace kolva::settings {

class KeyRecording {
 public:
  // Which modifiers are down. The device bits tell left and right apart.
  struct Flag {
    static constexpr uint64_t capsLock = 0x10000;
    static constexpr uint64_t shift = 0x20000;
    static constexpr uint64_t control = 0x40000;
    static constexpr uint64_t option = 0x80000;
    static constexpr uint64_t command = 0x100000;
    static constexpr uint64_t held = shift | control | option | command;
    static constexpr uint64_t deviceBits = 0x207F;
  };

  enum class Rejection { unsupported, common, needsCombination, command, takenElsewhere };
  static std::string_view textKey(Rejection rejection);

  struct Step {
    enum class Case { choose, reject, ignore, cancel };
    Case what = Case::ignore;
    std::optional<KeyChoice> choice = {};
    std::optional<Rejection> rejection = {};
    bool operator==(const Step&) const = default;
  };

  static constexpr uint16_t escapeKeyCode = 53;

  explicit KeyRecording(uint64_t flags = 0)
      : flags_(flags), otherKeySeen_((flags & Flag::held) != 0) {}

  Step keyDown(uint16_t keyCode, uint64_t flags, bool isRepeat);

  // `time` is in seconds; `keyPressedSince` tells whether any application got a key after
  // such a time.
  Step flagsChanged(uint16_t keyCode, uint64_t flags, double time,
                    const std::function<bool(double)>& keyPressedSince);

  bool operator==(const KeyRecording&) const = default;

 private:
  void endGestureUnlessHeld(uint64_t held);

  uint64_t flags_;
  // Of the gesture that began with the first modifier:
  uint32_t modifiersSeen_ = 0;  // bits of the families
  double modifierDownAt_ = 0;
  bool otherKeySeen_;  // so that it can't be a tap
};

// Whether a key went down anywhere.
struct KeyboardActivity {
  std::function<double()> secondsSinceKeyDown;
  std::function<double()> uptime;  // the clock of the events

  bool keyPressed(double since) const { return secondsSinceKeyDown() < uptime() - since; }

  // Keys go to the application that has the focus, and without it nothing is recorded. So
  // none is ever pressed elsewhere.
  static KeyboardActivity system();
};

}  // namespace kolva::settings
