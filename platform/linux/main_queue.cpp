#include "platform/main_queue.h"

#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

namespace kolva::platform {

using Clock = std::chrono::steady_clock;  // the clock of the timer below
using std::chrono::nanoseconds;

// `wake` is readable while `due_event` or `timer` is. Under the mutex, either the
// event says that something is due, or the timer is set for what comes first.
struct MainQueue::State {
  // When it is due, and its number, which keeps tasks of one moment in order.
  using Key = std::pair<Clock::time_point, uint64_t>;

  const std::thread::id main_thread = std::this_thread::get_id();
  const int due_event = ::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
  const int timer = ::timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
  const int wake = ::epoll_create1(EPOLL_CLOEXEC);

  std::mutex mutex;
  std::map<Key, std::function<void()>> tasks;
  uint64_t next_number = 0;
  bool event_set = false;
  std::optional<Clock::time_point> timer_set;

  State() {
    for (const int fd : {due_event, timer}) {
      epoll_event event{};
      event.events = EPOLLIN;
      ::epoll_ctl(wake, EPOLL_CTL_ADD, fd, &event);
    }
  }

  void post(std::function<void()> task, nanoseconds delay) {
    std::lock_guard lock(mutex);
    const Clock::time_point now = Clock::now();
    tasks.emplace(Key{now + std::max(delay, nanoseconds(0)), next_number++}, std::move(task));
    update_wake(now);
  }

  // The first task that is due and was posted before number `limit`.
  std::function<void()> take(uint64_t limit) {
    std::lock_guard lock(mutex);
    const Clock::time_point now = Clock::now();
    std::function<void()> task;
    const auto first = tasks.begin();
    if (first != tasks.end() && first->first.first <= now && first->first.second < limit) {
      task = std::move(first->second);
      tasks.erase(first);
    }
    update_wake(now);
    return task;
  }

  void update_wake(Clock::time_point now) {
    std::optional<Clock::time_point> next;
    if (!tasks.empty()) next = tasks.begin()->first.first;
    const bool due = next && *next <= now;
    if (due != event_set) {
      uint64_t count = 1;
      const ssize_t done =
          due ? ::write(due_event, &count, sizeof count) : ::read(due_event, &count, sizeof count);
      if (done == sizeof count) event_set = due;
    }
    if (due) next.reset();
    if (next != timer_set) {
      itimerspec when{};  // all zero switches it off
      if (next) {
        const int64_t ns = nanoseconds(next->time_since_epoch()).count();
        when.it_value.tv_sec = ns / 1'000'000'000;
        when.it_value.tv_nsec = ns % 1'000'000'000;
      }
      ::timerfd_settime(timer, TFD_TIMER_ABSTIME, &when, nullptr);
      timer_set = next;
    }
  }
};

MainQueue::MainQueue() : state_(std::make_shared<State>()) {}

void MainQueue::post(std::function<void()> task) { state_->post(std::move(task), nanoseconds(0)); }

void MainQueue::post_after(std::chrono::milliseconds delay, std::function<void()> task) {
  state_->post(std::move(task), delay);
}

bool MainQueue::is_main() const { return std::this_thread::get_id() == state_->main_thread; }

void MainQueue::drain() {
  uint64_t limit = 0;
  {
    std::lock_guard lock(state_->mutex);
    limit = state_->next_number;
  }
  while (std::function<void()> task = state_->take(limit)) task();
}

void MainQueue::run_for(std::chrono::milliseconds time) {
  run_until([] { return false; }, time);
}

bool MainQueue::run_until(const std::function<bool()>& done, std::chrono::milliseconds time) {
  // `done` may turn true on another thread that posts nothing here.
  constexpr std::chrono::milliseconds kLongestWait(10);
  const Clock::time_point end = Clock::now() + time;
  for (;;) {
    drain();
    if (done()) return true;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
    if (left.count() <= 0) return false;
    pollfd wake{state_->wake, POLLIN, 0};
    ::poll(&wake, 1, static_cast<int>(std::min(left, kLongestWait).count()));
  }
}

int MainQueue::wake_fd() const { return state_->wake; }

MainQueue& main_queue() {
  static MainQueue& queue = *new MainQueue;  // threads may still post at exit
  return queue;
}

}  // namespace kolva::platform
