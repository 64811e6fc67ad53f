#pragma once

// Waiting without blocking the main thread.
//
// A function that takes time is a coroutine that returns Task<T>. It starts at
// once, and runs on to its end also when nobody keeps the Task. All of this belongs
// to the main thread; `on_worker` is the way to another one and back.
//
//   Task<void> Controller::refresh() {
//     const auto self = shared_from_this();
//     auto listed = requester.wordLists();
//     const auto lists = co_await listed;
//     ...
//   }
//
// Rules, the first of which script/lint checks:
// - `co_await` is followed by a name and nothing else. g++ 12 destroys the captures
//   of a lambda twice when it shares a statement with `co_await`.
// - Parameters of a coroutine are values. What it touches after a `co_await` must
//   still be there: an object that may go away keeps itself as above.
// - A lambda with captures is never a coroutine.
//
// Failures are values (result.h); cancelling is a std::stop_token.

#include <chrono>
#include <coroutine>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <type_traits>
#include <utility>
#include <vector>

namespace kolva::settings {

struct Nothing {};

template <typename T>
using TaskValue = std::conditional_t<std::is_void_v<T>, Nothing, T>;

template <typename T>
struct TaskState {
  std::optional<TaskValue<T>> value;
  std::vector<std::coroutine_handle<>> waiting;
};

template <typename T>
class Completion;
template <typename T>
struct TaskPromise;

template <typename T>
class Task {
 public:
  using promise_type = TaskPromise<T>;

  explicit Task(std::shared_ptr<TaskState<T>> state) : state_(std::move(state)) {}

  bool finished() const { return state_->value.has_value(); }
  // Of a finished task.
  const TaskValue<T>& result() const { return *state_->value; }

  // Several may wait for one task. A result is shared, so it is handed out constant.
  bool await_ready() const { return finished(); }
  void await_suspend(std::coroutine_handle<> waiting) const { state_->waiting.push_back(waiting); }
  std::conditional_t<std::is_void_v<T>, void, const TaskValue<T>&> await_resume() const {
    if constexpr (!std::is_void_v<T>) return *state_->value;
  }

 private:
  std::shared_ptr<TaskState<T>> state_;
};

// The end that delivers a task's result. When it goes without having delivered one,
// the coroutines that wait for it are taken down, and what they hold is freed.
template <typename T>
class Completion {
 public:
  Completion() : state_(std::make_shared<TaskState<T>>()) {}
  ~Completion() {
    if (!state_ || state_->value) return;
    const std::shared_ptr<TaskState<T>> state = std::move(state_);
    for (const auto waiting : std::exchange(state->waiting, {})) waiting.destroy();
  }
  Completion(Completion&&) noexcept = default;
  Completion& operator=(Completion&& other) noexcept {
    Completion old(std::move(*this));
    state_ = std::move(other.state_);
    return *this;
  }

  Task<T> task() const { return Task<T>(state_); }
  bool finished() const { return !state_ || state_->value; }

  // Once. Those who wait go on inside this call.
  void finish(TaskValue<T> value = {}) {
    const std::shared_ptr<TaskState<T>> state = state_;
    state->value = std::move(value);
    for (const auto waiting : std::exchange(state->waiting, {})) waiting.resume();
  }

 private:
  std::shared_ptr<TaskState<T>> state_;
};

template <typename T>
struct TaskPromiseBase {
  Completion<T> completion;
  std::optional<TaskValue<T>> value;

  Task<T> get_return_object() { return completion.task(); }
  std::suspend_never initial_suspend() noexcept { return {}; }
  [[noreturn]] void unhandled_exception() { std::terminate(); }

  // The coroutine lets go of all it holds before the others hear of its result.
  struct End {
    bool await_ready() const noexcept { return false; }
    template <typename Promise>
    void await_suspend(std::coroutine_handle<Promise> ended) const noexcept {
      Completion<T> completion = std::move(ended.promise().completion);
      TaskValue<T> value = std::move(*ended.promise().value);
      ended.destroy();
      completion.finish(std::move(value));
    }
    void await_resume() const noexcept {}
  };
  End final_suspend() noexcept { return {}; }
};

template <typename T>
struct TaskPromise : TaskPromiseBase<T> {
  void return_value(T result) { this->value = std::move(result); }
};
template <>
struct TaskPromise<void> : TaskPromiseBase<void> {
  void return_void() { value.emplace(); }
};

template <typename T>
Task<T> finished_task(T value) {
  Completion<T> completion;
  completion.finish(std::move(value));
  return completion.task();
}

// Rounded up; nothing for less than 0.
std::chrono::milliseconds milliseconds(double seconds);

// True after the seconds, false as soon as `stop` is asked for.
Task<bool> pause(double seconds, std::stop_token stop = {});

// Runs on a thread of its own.
void start_worker(std::function<void()> work);
void post_to_main(std::function<void()> work);

// What `work` returns, brought back to the main thread. `work` owns all it uses.
// `start` runs what it is given on some other thread.
template <typename Work, typename Start = decltype(&start_worker)>
auto on_worker(Work work, const Start& start = &start_worker) {
  using T = std::invoke_result_t<Work&>;
  auto completion = std::make_shared<Completion<T>>();
  Task<T> task = completion->task();
  start([work = std::make_shared<Work>(std::move(work)), completion]() mutable {
    std::shared_ptr<TaskValue<T>> value;
    if constexpr (std::is_void_v<T>) {
      (*work)();
      value = std::make_shared<Nothing>();
    } else {
      value = std::make_shared<T>((*work)());
    }
    work.reset();
    post_to_main([value = std::move(value), completion = std::move(completion)] {
      completion->finish(std::move(*value));
    });
  });
  return task;
}

// For programs without an event loop, and tests: runs the main queue until the task
// is finished, at most for the seconds.
bool run_main_queue_until(const std::function<bool()>& done, double seconds);
template <typename T>
bool run_until_finished(const Task<T>& task, double seconds = 60) {
  return run_main_queue_until([&] { return task.finished(); }, seconds);
}

}  // namespace kolva::settings
