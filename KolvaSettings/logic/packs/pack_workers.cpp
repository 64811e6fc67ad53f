#include "KolvaSettings/logic/packs/pack_workers.h"

#include <sys/resource.h>

#include <atomic>

namespace kolva::settings {

void PackWorkers::start(std::function<void()> job) {
  workers_.remove_if([](Worker& worker) {
    if (!*worker.ended) return false;
    worker.thread.join();
    return true;
  });
  if (isClosed()) {
    // Those who wait for it are taken down on the next turn.
    post_to_main([job = std::move(job)] {});
    return;
  }
  auto ended = std::make_shared<std::atomic<bool>>(false);
  workers_.push_back(
      {ended, std::thread([job = std::move(job), ended, priority = priority_]() mutable {
         if (priority != normalPriority)
           ::setpriority(PRIO_PROCESS, 0, priority);  // of this thread alone
         job();
         job = nullptr;
         *ended = true;
       })});
}

void PackWorkers::close() {
  closing_.request_stop();
  for (Worker& worker : workers_) worker.thread.join();
  workers_.clear();
}

}  // namespace kolva::settings
