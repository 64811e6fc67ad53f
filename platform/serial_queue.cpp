#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/main_queue.h"

namespace kolva::platform {

struct SerialQueue::State {
  std::mutex mutex;
  std::condition_variable changed;
  std::deque<std::function<void()>> tasks;
  bool ending = false;

  void run() {
    std::unique_lock lock(mutex);
    for (;;) {
      changed.wait(lock, [this] { return ending || !tasks.empty(); });
      if (tasks.empty()) return;
      std::function<void()> task = std::move(tasks.front());
      tasks.pop_front();
      lock.unlock();
      task();
      task = nullptr;  // what it holds may post again when it goes
      lock.lock();
    }
  }
};

SerialQueue::SerialQueue()
    : state_(std::make_shared<State>()), thread_([state = state_] { state->run(); }) {}

SerialQueue::~SerialQueue() {
  {
    std::lock_guard lock(state_->mutex);
    state_->ending = true;
  }
  state_->changed.notify_one();
  // A task may let go of the last owner of its own queue.
  if (thread_.get_id() == std::this_thread::get_id()) {
    thread_.detach();
  } else {
    thread_.join();
  }
}

void SerialQueue::post(std::function<void()> task) {
  const std::shared_ptr<State> state = state_;  // the task may end this queue at once
  {
    std::lock_guard lock(state->mutex);
    state->tasks.push_back(std::move(task));
  }
  state->changed.notify_one();
}

}  // namespace kolva::platform
