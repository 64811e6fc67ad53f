/*
 * Reads the system's clocks, splits times into calendar parts and looks up processes by thin calls
 * to POSIX.
 */
#include "platform/system_facts.h"

#include <signal.h>
#include <unistd.h>

#include <cerrno>

namespace kolva::platform {
namespace {

// Whole seconds and the rest joined into one count: 2 s and 5 ns give 2,000,000,005.
uint64_t clock_ns(clockid_t clock) {
  timespec now{};
  ::clock_gettime(clock, &now);
  return static_cast<uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(now.tv_nsec);
}

}  // namespace

uint32_t process_id() { return static_cast<uint32_t>(::getpid()); }

bool process_running(uint32_t pid) {
  const auto id = static_cast<pid_t>(pid);
  // Signal 0 sends nothing and only checks the target. EPERM means that the process exists but
  // belongs to somebody else. Zero and negative ids must be kept out, as kill takes them for
  // process groups.
  return id > 0 && (::kill(id, 0) == 0 || errno == EPERM);
}

uint64_t monotonic_us() { return clock_ns(CLOCK_MONOTONIC) / 1'000; }
uint64_t monotonic_ms() { return clock_ns(CLOCK_MONOTONIC) / 1'000'000; }
uint64_t unix_time_ns() { return clock_ns(CLOCK_REALTIME); }

std::tm local_time(int64_t seconds) {
  std::tm parts{};
  const auto time = static_cast<std::time_t>(seconds);
  ::localtime_r(&time, &parts);
  return parts;
}

std::tm utc_time(int64_t seconds) {
  std::tm parts{};
  const auto time = static_cast<std::time_t>(seconds);
  ::gmtime_r(&time, &parts);
  return parts;
}

}  // namespace kolva::platform
