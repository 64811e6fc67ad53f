/*
 * Ends waits through a flag, for those who ask, and a byte in a pipe, for those who poll.
 */
#include "platform/cancel_signal.h"

#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>

namespace kolva::platform {

void CancelSignal::cancel() {
  // Only the first call gets past the exchange, so at most one byte is written.
  if (cancelled_.exchange(true) || !pipe_.ok()) return;
  const char byte = 1;  // never read, so that every wait sees it
  while (::write(pipe_.write_fd(), &byte, 1) < 0 && errno == EINTR) {
  }
}

bool CancelSignal::sleep_ms(int ms) const {
  using namespace std::chrono;
  const auto end = steady_clock::now() + milliseconds(ms);
  // A signal can end `poll` early, so the time left is worked out anew each round.
  while (!cancelled_) {
    const auto left = duration_cast<milliseconds>(end - steady_clock::now()).count();
    if (left < 1) return true;
    pollfd event{fd(), POLLIN, 0};
    ::poll(&event, 1, static_cast<int>(left));
  }
  return false;
}

}  // namespace kolva::platform
