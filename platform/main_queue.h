#pragma once

// Work for the main thread, and work in order on a thread of its own.

#include <chrono>
#include <functional>
#include <memory>
#include <thread>

namespace kolva::platform {

// The one queue of the main thread, which is the thread that first asks for it:
// programs call `main_queue()` at the top of main(). An event loop watches
// `wake_fd()` and calls `drain()`; a program without one calls `run_for`.
class MainQueue {
 public:
  // From any thread. The task never runs inside this call, not even on the main
  // thread.
  void post(std::function<void()> task);
  void post_after(std::chrono::milliseconds delay, std::function<void()> task);

  bool is_main() const;

  // Main thread only. `drain` runs what is due now; tasks posted meanwhile wait
  // for the next call.
  void drain();
  void run_for(std::chrono::milliseconds time);
  // Until `done()` or the time is up; true when done.
  bool run_until(const std::function<bool()>& done, std::chrono::milliseconds time);

  // Readable while something is due.
  int wake_fd() const;

 private:
  friend MainQueue& main_queue();
  MainQueue();
  struct State;
  std::shared_ptr<State> state_;
};

MainQueue& main_queue();

// Runs tasks one after the other on a thread of its own. Destruction finishes
// what was posted, then joins.
class SerialQueue {
 public:
  SerialQueue();
  ~SerialQueue();
  SerialQueue(const SerialQueue&) = delete;
  SerialQueue& operator=(const SerialQueue&) = delete;

  void post(std::function<void()> task);

 private:
  struct State;
  std::shared_ptr<State> state_;
  std::thread thread_;
};

}  // namespace kolva::platform
