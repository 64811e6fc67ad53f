#pragma once

// Ends waits from another thread, once and for good.

#include <atomic>

#include "platform/child_process.h"

namespace kolva::platform {

// Any thread.
class CancelSignal {
 public:
  void cancel();
  bool cancelled() const { return cancelled_; }

  // Readable from the cancellation on, for whoever polls.
  int fd() const { return pipe_.read_fd(); }

  // False when it was cancelled before the time was up.
  bool sleep_ms(int ms) const;

 private:
  std::atomic<bool> cancelled_ = false;
  Pipe pipe_;
};

}  // namespace kolva::platform
