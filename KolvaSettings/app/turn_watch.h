#pragma once

// For benchmarks of the settings application.

#include <QtCore/QElapsedTimer>
#include <QtCore/QTimer>
#include <algorithm>
#include <ctime>

namespace kolva::settings {

// The longest time in which the main thread answered nobody, in milliseconds.
class TurnWatch {
 public:
  TurnWatch() {
    last_.start();
    QObject::connect(&timer_, &QTimer::timeout, &timer_, [this] {
      longest_ = std::max(longest_, static_cast<double>(last_.nsecsElapsed()) / 1e6 - interval);
      const double worked = processorTime();
      longestWork_ = std::max(longestWork_, worked - worked_);
      worked_ = worked;
      last_.start();
    });
    timer_.setTimerType(Qt::PreciseTimer);
    timer_.start(interval);
  }
  double longest() const { return longest_; }
  // The most that it worked meanwhile: on a busy machine it waits as well.
  double longestWork() const { return longestWork_; }

 private:
  static constexpr int interval = 2;  // milliseconds

  static double processorTime() {
    timespec time{};
    ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return 1e3 * static_cast<double>(time.tv_sec) + 1e-6 * static_cast<double>(time.tv_nsec);
  }

  QTimer timer_;
  QElapsedTimer last_;
  double longest_ = 0;
  double worked_ = processorTime();
  double longestWork_ = 0;
};

}  // namespace kolva::settings
