#pragma once

// The threads on which packs are fetched, installed and tried. As a rule they give way
// to everything else on the machine. None outlives this object. Main thread only.

#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <stop_token>
#include <thread>
#include <utility>

#include "KolvaSettings/logic/state/task.h"

namespace kolva::settings {

class PackWorkers {
 public:
  static constexpr int lowPriority = 10;
  static constexpr int normalPriority = 0;  // where somebody takes the time

  explicit PackWorkers(int priority = lowPriority) : priority_(priority) {}
  ~PackWorkers() { close(); }
  PackWorkers(const PackWorkers&) = delete;
  PackWorkers& operator=(const PackWorkers&) = delete;

  // What `work(std::stop_token)` returns. It is asked to stop when `stop` is, and by
  // `close`.
  template <typename Work>
  auto run(Work work, std::stop_token stop = {}) {
    auto both = std::make_shared<Stops>(closing_.get_token(), std::move(stop));
    return on_worker([work = std::move(work), both]() mutable { return work(both->token()); },
                     [this](std::function<void()> job) { start(std::move(job)); });
  }

  // Waits for all threads. What would start later never runs.
  void close();
  bool isClosed() const { return closing_.stop_requested(); }

 private:
  // Stops when either of two does.
  class Stops {
   public:
    Stops(std::stop_token one, std::stop_token other)
        : one_(std::move(one), Ask{&source_}), other_(std::move(other), Ask{&source_}) {}
    std::stop_token token() const { return source_.get_token(); }

   private:
    struct Ask {
      std::stop_source* source;
      void operator()() const { source->request_stop(); }
    };
    std::stop_source source_;
    std::stop_callback<Ask> one_;
    std::stop_callback<Ask> other_;
  };
  struct Worker {
    std::shared_ptr<std::atomic<bool>> ended;
    std::thread thread;
  };

  void start(std::function<void()> job);

  const int priority_;
  std::stop_source closing_;
  std::list<Worker> workers_;
};

}  // namespace kolva::settings
