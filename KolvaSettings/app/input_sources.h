#pragma once

// Asks the desktop whether the input method is among its input sources. Main thread
// only.

#include <functional>
#include <memory>

#include "KolvaSettings/logic/guide/guide_controller.h"

namespace kolva::settings {

class InputSources {
 public:
  // `changed` runs when an answer differs from the one before.
  explicit InputSources(std::function<void()> changed);
  ~InputSources();

  // What is known so far; asks anew, without waiting.
  InputSourceState state();

 private:
  struct Question;
  std::shared_ptr<Question> question_;
};

// Starts the desktop's own settings of the keyboard. False when there are none.
bool openKeyboardSettings();

}  // namespace kolva::settings
