#include "KolvaIME/adapter/run_loop_timer.h"

#include <chrono>

#include "platform/main_queue.h"

namespace kolva {

struct RunLoopVoiceTimer::State {
  std::chrono::milliseconds interval{};
  std::function<void()> action;
  bool cancelled = false;
};

RunLoopVoiceTimer::RunLoopVoiceTimer(double interval, std::function<void()> action)
    : state_(std::make_shared<State>()) {
  state_->interval =
      std::chrono::round<std::chrono::milliseconds>(std::chrono::duration<double>(interval));
  state_->action = std::move(action);
  schedule(state_);
}

void RunLoopVoiceTimer::cancel() { state_->cancelled = true; }

std::shared_ptr<VoiceTimer> RunLoopVoiceTimer::start(double interval,
                                                     std::function<void()> action) {
  return std::make_shared<RunLoopVoiceTimer>(interval, std::move(action));
}

void RunLoopVoiceTimer::schedule(const std::shared_ptr<State>& state) {
  platform::main_queue().post_after(state->interval, [state] {
    if (state->cancelled) return;
    schedule(state);
    state->action();
  });
}

}  // namespace kolva
