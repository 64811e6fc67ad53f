// On the shipped data: what the bridge adds to a key, and what a text field costs
// in which nobody types.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/kvb_service.h"
#include "platform/test_folder.h"

namespace kvb {
namespace {

using Clock = std::chrono::steady_clock;
constexpr std::string_view kTyped = "JINTIANTIANQIHENHAO";

double microseconds_since(Clock::time_point start) {
  return std::chrono::duration<double, std::micro>(Clock::now() - start).count();
}

// Members are built in the order declared, so the user folder and the service exist before the
// constructor body uses them. They go in reverse: the session is let go first, then the service,
// and the folder last. If the service does not start, `session` stays null.
struct Running {
  Running() {
    KVBServiceConfiguration configuration;
    configuration.dataDirectory = KOLVA_TEST_DATA;
    configuration.userDataDirectory = user.path();
    configuration.backgroundRefresh = true;
    if (service->startWithConfiguration(configuration, nullptr)) session = open_field();
  }
  std::shared_ptr<KVBSession> open_field() const {
    return service->createSessionWithCapabilities(mivora::kClientCapabilityMask);
  }

  kolva::platform::TestFolder user;
  const std::shared_ptr<KVBService> service = std::make_shared<KVBService>();
  std::shared_ptr<KVBSession> session;
};

// The same keys go to the session manager itself and through a KVBSession. Whoever
// comes second finds the words in the caches, so they take turns at that.
void key_through_the_bridge(benchmark::State& state) {
  const Running engine;
  // A session of its own, so that both ways build up the same composition side by side and neither
  // sees the other's keys.
  const auto direct = engine.open_field();
  if (!direct) return state.SkipWithError("the service does not start");
  mivora::SessionManager& sessions = engine.service->coreForTesting()->sessions();
  const auto time_direct = [&](uint32_t key) {
    const Clock::time_point start = Clock::now();
    benchmark::DoNotOptimize(
        sessions.process_key(direct->sessionID(), {key, 0, false}, 9, {}, true, true));
    return microseconds_since(start);
  };
  const auto time_bridge = [&](uint32_t key) {
    const Clock::time_point start = Clock::now();
    benchmark::DoNotOptimize(
        engine.session->processKeyCode(key, 0, false, true, 9, true, {}, true));
    return microseconds_since(start);
  };
  // `added[0]` holds the rounds in which the direct call went first, `added[1]` those in which the
  // bridge did.
  std::vector<double> added[2];  // by who came first
  for (auto _ : state) {
    for (const bool bridge_first : {false, true}) {
      for (const char c : kTyped) {
        const auto key = static_cast<uint32_t>(c);
        // The 0 only fills the place when the direct call goes first; the bridge is then timed two
        // lines below, after `without` is known.
        const double bridge = bridge_first ? time_bridge(key) : 0;
        const double without = time_direct(key);
        // With 12 µs through the bridge and 10 µs without, 2 is noted. A single difference may be
        // negative when the later call gains from the caches.
        added[bridge_first].push_back((bridge_first ? bridge : time_bridge(key)) - without);
      }
      // Both compositions start empty again, so the next round repeats the same 19 steps from the
      // first letter.
      direct->clearComposition();
      engine.session->clearComposition();
    }
  }
  // Reorders `times` and needs at least one value. Of 38 values it takes index 19, the upper of
  // the two in the middle.
  const auto median = [](std::vector<double>& times) {
    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    return times[times.size() / 2];
  };
  // The mean of both orders cancels what the second comer gains. If the caches save 3 µs and the
  // bridge costs 5, the medians are near 2 and 8, and the mean is 5.
  state.counters["added_us"] = (median(added[0]) + median(added[1])) / 2;
}

void idle_sessions(benchmark::State& state) {
  constexpr int kFields = 200;
  const auto used = [] {
    // Large blocks are mapped on their own and counted in `hblkhd`, not in `uordblks`, so both are
    // needed.
    const struct mallinfo2 heap = ::mallinfo2();
    return static_cast<double>(heap.uordblks + heap.hblkhd);
  };
  const Running engine;
  for (auto _ : state) {
    const double before = used();
    // Lives until after the second reading, so that all 200 sessions are still held when the heap
    // is measured.
    std::vector<std::shared_ptr<KVBSession>> fields;
    for (int i = 0; i < kFields; ++i) {
      fields.push_back(engine.open_field());
      if (!fields.back()) return state.SkipWithError("no session");
      fields.back()->focusIn();
      fields.back()->focusOut();
    }
    // Growth of 2,048,000 bytes over 200 fields would give 10.
    state.counters["kb_each"] = (used() - before) / kFields / 1024;
  }
}

BENCHMARK(key_through_the_bridge)->Unit(benchmark::kMillisecond);
// The counter is overwritten by each pass, not summed, so a single pass gives the figure.
BENCHMARK(idle_sessions)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kvb
