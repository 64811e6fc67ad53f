#pragma once

// For the programs that tell how long people wait for the settings window.

#include <sys/resource.h>

#include <QtCore/QCoreApplication>
#include <QtCore/QEvent>
#include <QtCore/QEventLoop>
#include <QtCore/QObject>
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <string>
#include <utility>
#include <vector>

namespace kolva::settings {

struct Wait {
  double real = 0;       // milliseconds
  double processor = 0;  // the same, of this program and those that it started and saw end
};

class Stopwatch {
 public:
  Wait elapsed() const {
    const std::chrono::duration<double, std::milli> real = std::chrono::steady_clock::now() - real_;
    return {real.count(), worked() - worked_};
  }

 private:
  static double worked() {
    double total = 0;
    for (const auto who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
      rusage usage;
      ::getrusage(who, &usage);
      for (const timeval& time : {usage.ru_utime, usage.ru_stime}) {
        total += 1e3 * static_cast<double>(time.tv_sec) + 1e-3 * static_cast<double>(time.tv_usec);
      }
    }
    return total;
  }

  const std::chrono::steady_clock::time_point real_ = std::chrono::steady_clock::now();
  const double worked_ = worked();
};

// Counts what is drawn.
class Painting : public QObject {
 public:
  Painting() { QCoreApplication::instance()->installEventFilter(this); }
  int count() const { return count_; }
  bool eventFilter(QObject*, QEvent* event) override {
    count_ += event->type() == QEvent::Paint;
    return false;
  }

 private:
  int count_ = 0;
};

// From `act` until all is drawn. What moves, as a progress bar does, is drawn for ever: then
// the first picture counts.
template <class Act>
Wait measure(const Act& act) {
  constexpr int quiet = 3;          // turns of the event loop
  constexpr double longest = 1000;  // milliseconds
  const Painting painting;
  const Stopwatch watch;
  act();
  Wait first;
  Wait last;
  for (int turns = 0, seen = 0; turns < quiet || seen == 0; ++turns) {
    QCoreApplication::processEvents(QEventLoop::AllEvents, 1);
    if (watch.elapsed().real > longest) return seen == 0 ? watch.elapsed() : first;
    if (painting.count() == seen) continue;
    last = watch.elapsed();
    if (seen == 0) first = last;
    seen = painting.count();
    turns = 0;
  }
  return last;
}

// The table that is printed: a line for each name.
class Figures {
 public:
  // Only of what has `wanted` in its name.
  explicit Figures(std::string wanted = {}) : wanted_(std::move(wanted)) {}

  bool wants(const std::string& name) const {
    return QString::fromStdString(name).contains(QString::fromStdString(wanted_),
                                                 Qt::CaseInsensitive);
  }

  void add(const std::string& name, double limit, Wait wait) {
    if (!wants(name)) return;
    const auto known = std::find_if(lines_.begin(), lines_.end(),
                                    [&](const Line& line) { return line.name == name; });
    Line& line = known == lines_.end() ? lines_.emplace_back(Line{name, limit, {}}) : *known;
    line.waits.push_back(wait);
  }

  void print() const {
    // On a machine that has other things to do the best time tells most.
    std::printf("%-22s %7s %7s %7s %9s  %s\n", "milliseconds", "best", "median", "worst",
                "processor", "limit");
    for (const Line& line : lines_) {
      std::vector<double> real;
      std::vector<double> processor;
      for (const Wait& wait : line.waits) {
        real.push_back(wait.real);
        processor.push_back(wait.processor);
      }
      std::sort(real.begin(), real.end());
      std::sort(processor.begin(), processor.end());
      std::printf("%-22s %7.1f %7.1f %7.1f %9.1f  %5.0f%s\n", line.name.c_str(), real.front(),
                  real[real.size() / 2], real.back(), processor[processor.size() / 2], line.limit,
                  real.front() > line.limit ? "  TOO SLOW" : "");
    }
  }

 private:
  struct Line {
    std::string name;
    double limit;
    std::vector<Wait> waits;
  };
  const std::string wanted_;
  std::vector<Line> lines_;
};

}  // namespace kolva::settings
