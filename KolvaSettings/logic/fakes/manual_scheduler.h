#pragma once

// A clock that tests move by hand.

#include <functional>
#include <map>
#include <memory>
#include <utility>

#include "KolvaSettings/logic/state/scheduler.h"

namespace kolva::settings {

class ManualScheduler : public Scheduler {
 public:
  double now() const override { return now_; }

  std::shared_ptr<ScheduledWork> schedule(double after, std::function<void()> action) override {
    const std::pair<double, int> when = {now_ + after, next_++};
    work_.emplace(when, std::move(action));
    return std::make_shared<ScheduledWork>([this, when] { work_.erase(when); });
  }

  // Runs what falls due on the way, each at its own time.
  void advance(double seconds) {
    // A hair more: 0.1 ten times is less than 1.
    const double end = now_ + seconds + 1e-9;
    while (!work_.empty() && work_.begin()->first.first <= end) {
      const auto node = work_.extract(work_.begin());
      now_ = std::max(now_, node.key().first);
      node.mapped()();
    }
    now_ = end - 1e-9;
  }

  bool idle() const { return work_.empty(); }

 private:
  double now_ = 0;
  int next_ = 0;
  std::map<std::pair<double, int>, std::function<void()>> work_;
};

}  // namespace kolva::settings
