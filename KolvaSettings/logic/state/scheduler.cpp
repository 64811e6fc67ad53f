/*
 * Runs delayed actions on the platform's main queue, and cancels one by emptying the function it
 * shares with the queued call, which then finds nothing to run.
 */
#include "KolvaSettings/logic/state/scheduler.h"

#include "KolvaSettings/logic/state/task.h"
#include "platform/main_queue.h"
#include "platform/system_facts.h"

namespace kolva::settings {

double MainScheduler::now() const { return static_cast<double>(platform::monotonic_us()) / 1e6; }

std::shared_ptr<ScheduledWork> MainScheduler::schedule(double after, std::function<void()> action) {
  const auto pending = std::make_shared<std::function<void()>>(std::move(action));
  platform::main_queue().post_after(milliseconds(after), [pending] {
    // Emptied before it runs, so an action that cancels its own work does not destroy itself
    // midway.
    if (const auto run = std::exchange(*pending, nullptr)) run();
  });
  return std::make_shared<ScheduledWork>([pending] { *pending = nullptr; });
}

}  // namespace kolva::settings
