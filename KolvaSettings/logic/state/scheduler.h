#pragma once

// Work that the main thread does after a while, such as saving when the user has
// stopped typing. Main thread only.

#include <functional>
#include <memory>
#include <utility>

namespace kolva::settings {

// Letting go of it cancels nothing: keep it, and cancel it before scheduling anew.
class ScheduledWork {
 public:
  explicit ScheduledWork(std::function<void()> cancel) : action_(std::move(cancel)) {}
  void cancel() {
    if (const auto action = std::exchange(action_, nullptr)) action();
  }

 private:
  std::function<void()> action_;
};

class Scheduler {
 public:
  virtual ~Scheduler() = default;
  // Seconds on a clock that nobody sets.
  virtual double now() const = 0;
  // Never runs the action inside the call.
  virtual std::shared_ptr<ScheduledWork> schedule(double after, std::function<void()> action) = 0;
};

class MainScheduler : public Scheduler {
 public:
  double now() const override;
  std::shared_ptr<ScheduledWork> schedule(double after, std::function<void()> action) override;
};

}  // namespace kolva::settings
