/*
 * One thread runs the jobs, the earliest due first, and sleeps until one is due or `submit` or
 * `stop` wakes it. A job leaves the map before it runs, so an entry for its session that appears
 * meanwhile can only be a newer one, and that is what cancels it.
 */
#include "service/session_worker.h"

#include <algorithm>
#include <utility>

namespace mivora {

// `thread_` is the last member, so the mutex, the map and the flag exist before `run` uses them.
SessionWorker::SessionWorker() : thread_([this] { run(); }) {}

void SessionWorker::submit(uint32_t session, std::string key, Job job,
                           std::chrono::milliseconds delay) {
  {
    std::lock_guard lock(mutex_);
    if (stopping_) return;
    jobs_[session] = {Clock::now() + std::max(delay, std::chrono::milliseconds(0)), std::move(key),
                      std::move(job)};
  }
  wake_.notify_one();
}

void SessionWorker::cancel(uint32_t session, std::string_view key) {
  std::lock_guard lock(mutex_);
  const auto job = jobs_.find(session);
  if (job != jobs_.end() && (key.empty() || job->second.key != key)) jobs_.erase(job);
}

void SessionWorker::stop() {
  {
    std::lock_guard lock(mutex_);
    stopping_ = true;
    jobs_.clear();
  }
  wake_.notify_one();
  // The destructor calls `stop` again after an explicit one; then there is nothing left to join.
  if (thread_.joinable()) thread_.join();
}

void SessionWorker::run() {
  std::unique_lock lock(mutex_);
  while (!stopping_) {
    const auto next =
        std::min_element(jobs_.begin(), jobs_.end(),
                         [](const auto& a, const auto& b) { return a.second.due < b.second.due; });
    if (next == jobs_.end()) {
      wake_.wait(lock);
      continue;
    }
    const Clock::time_point due = next->second.due;
    if (due > Clock::now()) {
      // `next` may be replaced or erased during the wait, so the loop searches again.
      wake_.wait_until(lock, due);
      continue;
    }
    const uint32_t session = next->first;
    Job job = std::move(next->second.job);
    jobs_.erase(next);
    lock.unlock();
    job([this, session] {
      std::lock_guard check(mutex_);
      return stopping_ || jobs_.contains(session);
    });
    job = nullptr;  // what it holds may be large
    lock.lock();
  }
}

}  // namespace mivora
