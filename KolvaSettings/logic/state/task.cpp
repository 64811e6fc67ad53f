/*
 * Puts pauses, posted work and bounded waiting on the platform's main queue, and starts workers as
 * detached threads. A pause is one shared Pause that a timer and a stop request both try to end.
 * Both arrive through the queue, and the first decides the result.
 */
#include "KolvaSettings/logic/state/task.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <thread>

#include "platform/main_queue.h"

namespace kolva::settings {
namespace {

struct Pause {
  Completion<bool> completion;
  std::optional<std::stop_callback<std::function<void()>>> on_stop;

  void end(bool whole) {
    // After a stop the timer still fires, and ends here.
    if (completion.finished()) return;
    on_stop.reset();
    completion.finish(whole);
  }
};

}  // namespace

std::chrono::milliseconds milliseconds(double seconds) {
  constexpr double kLongest = 1e9;
  // 0.0001 s becomes 1 ms and -1 becomes 0; the cap keeps the product within 1e12, which int64_t
  // holds.
  return std::chrono::milliseconds(
      static_cast<int64_t>(std::ceil(std::clamp(seconds, 0.0, kLongest) * 1000)));
}

Task<bool> pause(double seconds, std::stop_token stop) {
  const auto state = std::make_shared<Pause>();
  platform::main_queue().post_after(milliseconds(seconds), [state] { state->end(true); });
  // Never inside the call that asks for the stop.
  state->on_stop.emplace(std::move(stop), [weak = std::weak_ptr(state)] {
    post_to_main([weak] {
      if (const auto paused = weak.lock()) paused->end(false);
    });
  });
  return state->completion.task();
}

void start_worker(std::function<void()> work) { std::thread(std::move(work)).detach(); }

void post_to_main(std::function<void()> work) { platform::main_queue().post(std::move(work)); }

bool run_main_queue_until(const std::function<bool()>& done, double seconds) {
  return platform::main_queue().run_until(done, milliseconds(seconds));
}

}  // namespace kolva::settings
