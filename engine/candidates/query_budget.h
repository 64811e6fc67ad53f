#pragma once

// How long and how hard one candidate query may work. Plain values that travel
// from the engine down to every loop of the translator and the dictionaries.
//
// A loop tests the deadline before its first step and then every
// `check_interval` steps; a query out of time keeps what it found.

#include <chrono>
#include <cstdint>

namespace mivora {

struct QueryDeadline {
  using Clock = std::chrono::steady_clock;

  bool enabled = false;
  Clock::time_point expires_at{};
  uint32_t check_interval = 64;

  static QueryDeadline after(std::chrono::nanoseconds time, uint32_t interval = 64) {
    return {true, Clock::now() + time, interval};
  }

  bool passed() const { return enabled && Clock::now() >= expires_at; }

  // For the step numbered `step` from 0: reads the clock only when it is due.
  bool passed_at(uint64_t step) const {
    if (!enabled) return false;
    if (step != 0 && (check_interval == 0 || step % check_interval != 0)) return false;
    return Clock::now() >= expires_at;
  }
};

struct QueryBudget {
  uint32_t exact_scan_limit = 512;    // entries examined in a lookup's exact phase
  uint32_t prefix_scan_limit = 2048;  // and in its prefix phase
  uint32_t result_limit = 64;         // results of one lookup; 0 means no cap
  uint32_t user_scan_limit = 256;     // entries of the user's lexicon examined
  QueryDeadline deadline;
};

}  // namespace mivora
