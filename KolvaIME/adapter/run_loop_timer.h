#pragma once

#include <functional>
#include <memory>

#include "KolvaIME/adapter/voice_keys.h"

namespace kolva {

// A repeating timer of the main queue. The queue keeps it going until `cancel`.
class RunLoopVoiceTimer : public VoiceTimer {
 public:
  RunLoopVoiceTimer(double interval, std::function<void()> action);
  void cancel() override;

  static std::shared_ptr<VoiceTimer> start(double interval, std::function<void()> action);

 private:
  struct State;
  static void schedule(const std::shared_ptr<State>& state);
  std::shared_ptr<State> state_;
};

}  // namespace kolva
