#pragma once

// Work for sessions that a key must not wait for, on a thread of its own. Each
// session has one job waiting at most: a newer one replaces it, and tells the one
// that runs to give up.

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

namespace mivora {

class SessionWorker {
 public:
  // True once nobody needs the result any more.
  using Cancelled = std::function<bool()>;
  using Job = std::function<void(const Cancelled& cancelled)>;

  SessionWorker();
  ~SessionWorker() { stop(); }
  SessionWorker(const SessionWorker&) = delete;
  SessionWorker& operator=(const SessionWorker&) = delete;

  // Runs the job when the session has been quiet for so long. The key says what the
  // result is for.
  void submit(uint32_t session, std::string key, Job job, std::chrono::milliseconds delay);
  // Drops the job that waits, unless it is for this key.
  void cancel(uint32_t session, std::string_view key = {});
  void stop();  // drops what waits and joins

 private:
  using Clock = std::chrono::steady_clock;
  struct Waiting {
    Clock::time_point due;
    std::string key;
    Job job;
  };

  void run();

  std::mutex mutex_;  // guards `jobs_` and `stopping_`; not held while a job runs
  std::condition_variable wake_;
  std::map<uint32_t, Waiting> jobs_;
  bool stopping_ = false;
  std::thread thread_;
};

}  // namespace mivora
