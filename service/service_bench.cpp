// What a person waits for, and what open text fields cost.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <fstream>
#include <memory>
#include <string>
#include <string_view>

#include "formats/key_event.h"
#include "platform/test_folder.h"
#include "service/core.h"

namespace kvb {
namespace {

struct Service {
  Service() {
    StartParams params;
    params.data_dir = std::filesystem::absolute(KOLVA_TEST_DATA);
    params.user_dir = user.path();
    core.start(params, nullptr);
    session = core.create_session(mivora::kClientCapabilityMask);
  }

  void press(uint32_t vk) {
    benchmark::DoNotOptimize(
        core.sessions().process_key(session, {vk, 0, false}, 9, {}, true, true));
  }

  kolva::platform::TestFolder user;
  Core core;
  uint32_t session = 0;
};

// Kilobytes that this process alone holds.
int64_t private_memory() {
  std::ifstream rollup("/proc/self/smaps_rollup");
  int64_t total = 0;
  for (std::string name; rollup >> name;) {
    int64_t kilobytes = 0;
    if (name.starts_with("Private_") && rollup >> kilobytes) total += kilobytes;
  }
  return total;
}

void StartToFirstKey(benchmark::State& state) {
  for (auto unused : state) {
    auto service = std::make_unique<Service>();
    service->press('N');
    state.PauseTiming();
    service.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(StartToFirstKey)->Unit(benchmark::kMillisecond);

void TypeWord(benchmark::State& state) {
  Service service;
  for (auto unused : state) {
    for (const char key : std::string_view("NIHAO ")) service.press(static_cast<uint32_t>(key));
  }
}
BENCHMARK(TypeWord)->Unit(benchmark::kMicrosecond);

// All that the service adds to a key, with little in the engine.
void MoveCaret(benchmark::State& state) {
  Service service;
  for (const char key : std::string_view("NIHAO")) service.press(static_cast<uint32_t>(key));
  bool left = false;
  for (auto unused : state) service.press((left = !left) ? mivora::kVkLeft : mivora::kVkRight);
}
BENCHMARK(MoveCaret)->Unit(benchmark::kMicrosecond);

void OpenSessions(benchmark::State& state) {
  Service service;
  service.press('N');
  state.counters["service_kB"] = static_cast<double>(private_memory());
  constexpr int kSessions = 200;
  const size_t before = mallinfo2().uordblks;
  for (auto unused : state) {
    for (int i = 0; i < kSessions; ++i) service.core.create_session(0);
  }
  const size_t taken = mallinfo2().uordblks - before;
  state.counters["session_kB"] = static_cast<double>(taken) / 1024 / kSessions;
}
BENCHMARK(OpenSessions)->Iterations(1)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace kvb
