#pragma once

// Calls back when one of a few files has changed and stayed the same for a while.
// It looks at their facts from time to time, so that a file written in place, one
// replaced by rename and one deleted and made anew are all the same to it.

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace mivora {

struct DictionaryMonitorOptions {
  uint32_t settle_ms = 500;  // from a change to the call
  uint32_t poll_ms = 1000;
  uint32_t retry_poll_ms = 1000;  // between calls that fail
  uint32_t retry_count = 5;       // further calls after one that failed
};

class DictionaryMonitor {
 public:
  // Runs on the monitor's thread. False asks to be called again.
  using Callback = std::function<bool()>;

  DictionaryMonitor() = default;
  ~DictionaryMonitor() { stop(); }
  DictionaryMonitor(const DictionaryMonitor&) = delete;
  DictionaryMonitor& operator=(const DictionaryMonitor&) = delete;

  // What is written after this returns counts as a change. True when the monitor
  // runs, also when it ran already and keeps what it had.
  bool start(const std::vector<std::string>& paths, Callback callback,
             const DictionaryMonitorOptions& options);

  // Returns when a call under way has ended. Not from the callback.
  void stop();
  bool running() const { return running_; }

 private:
  struct WatchedFile;

  void watch(std::vector<WatchedFile> files);
  bool stopped_within(uint32_t ms);

  Callback callback_;
  DictionaryMonitorOptions options_;
  std::mutex mutex_;  // guards the stop request
  std::condition_variable stopping_;
  bool stop_requested_ = false;
  std::thread thread_;
  std::atomic<bool> running_{false};
};

}  // namespace mivora
