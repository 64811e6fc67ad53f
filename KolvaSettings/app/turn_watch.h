#pragma once

// For benchmarks of the settings application.

#include <QtCore/QElapsedTimer>
#include <QtCore/QTimer>
#include <algorithm>

namespace kolva::settings {

// The longest time in which the main thread answered nobody, in milliseconds.
class TurnWatch {
 public:
  TurnWatch() {
    last_.start();
    QObject::connect(&timer_, &QTimer::timeout, &timer_, [this] {
      longest_ = std::max(longest_, static_cast<double>(last_.nsecsElapsed()) / 1e6 - interval);
      last_.start();
    });
    timer_.setTimerType(Qt::PreciseTimer);
    timer_.start(interval);
  }
  double longest() const { return longest_; }

 private:
  static constexpr int interval = 2;  // milliseconds
  QTimer timer_;
  QElapsedTimer last_;
  double longest_ = 0;
};

}  // namespace kolva::settings
