#pragma once

#include <future>
#include <type_traits>
#include <utility>

#include "platform/main_queue.h"

namespace kolva {

// Runs `body` on the main thread and answers its value, from any thread. Not from
// a thread that the main thread waits for.
template <class Body>
std::invoke_result_t<Body> onMain(Body&& body) {
  platform::MainQueue& queue = platform::main_queue();
  if (queue.is_main()) return std::forward<Body>(body)();
  std::packaged_task<std::invoke_result_t<Body>()> task(std::ref(body));
  auto result = task.get_future();
  queue.post([&task] { task(); });
  return result.get();
}

}  // namespace kolva
