// How quickly programs reach the input method, and whether a key feels them.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <filesystem>
#include <thread>

#include "platform/test_folder.h"
#include "protocols/control_client.h"
#include "service/core.h"

namespace kvb {
namespace {

using Clock = std::chrono::steady_clock;
using mivora::control_socket::Fd;

struct Service {
  Service() {
    StartParams params;
    params.data_dir = std::filesystem::absolute(KOLVA_TEST_DATA);
    params.user_dir = user.path();
    // Needed together with the channel name below: Core::start_control_server returns without
    // opening a socket if either is missing.
    params.runs_background_workers = true;
    params.control_channel = "bench";
    params.control_socket_dir = sockets.path();
    core.start(params, nullptr);
  }
  Fd connect() {
    Fd fd;
    mivora::control_socket::connect_socket(core.control_socket_path(), {}, {}, -1, &fd);
    return fd;
  }

  // The folders stand before the core, so they are destroyed after it and exist as long as it
  // runs.
  kolva::platform::TestFolder user;
  kolva::platform::TestFolder sockets;
  Core core;
};

// Times a round trip over one connection that stays open: the frame out, the server's poll and the
// answer back. The packet is built once, outside the loop.
void Ping(benchmark::State& state) {
  Service service;
  const Fd fd = service.connect();
  std::vector<uint8_t> ping;
  mivora::build_control_packet(mivora::ControlMessageType::ping, {}, "", &ping);
  for (auto unused : state) {
    mivora::ControlMessage answer;
    mivora::control_socket::write_frame(fd.get(), -1, {}, ping);
    mivora::control_socket::read_frame(fd.get(), -1, {}, &answer);
  }
}
// Real time, because the server answers on another thread and this one mostly waits; its own
// processor time would leave that out.
BENCHMARK(Ping)->Unit(benchmark::kMicrosecond)->UseRealTime();

// Keys of a few seconds with a change of the settings in each, which all subscribers
// hear.
void TypeWhileSettingsChange(benchmark::State& state) {
  // The argument is the number of subscribers. Each client runs beside the typing and gets the
  // snapshots, so the two runs, with 0 and with 63, show what the subscribers cost a key.
  constexpr int kSeconds = 8;
  Service service;
  std::vector<std::unique_ptr<mivora::ControlClient>> clients;
  for (int i = 0; i < state.range(0); ++i) {
    clients.push_back(std::make_unique<mivora::ControlClient>());
    clients.back()->start(nullptr, service.core.control_socket_path(), nullptr);
  }
  const uint32_t session = service.core.create_session(0);
  std::vector<double> keys;
  for (auto unused : state) {
    for (int second = 0; second < kSeconds; ++second) {
      // The page size alternates between 5 and 6, so each patch differs from the one before. A
      // patch that changed nothing would not be sent to the subscribers.
      service.core.enqueue_patch("{\"engine\":{\"page_size\":" + std::to_string(5 + second % 2) +
                                 "}}");
      // The time is looked at only between words, so the last word may run a little past the
      // second.
      for (const auto end = Clock::now() + std::chrono::seconds(1); Clock::now() < end;) {
        for (const char key : std::string_view("NIHAO ")) {
          const auto start = Clock::now();
          service.core.sessions().process_key(session, {static_cast<uint32_t>(key), 0, false}, 9,
                                              {}, true, true);
          // Taken before the sleep, so the pause of 2 ms between keys is not part of the result.
          keys.push_back(std::chrono::duration<double, std::micro>(Clock::now() - start).count());
          std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
      }
    }
  }
  // Sorted so that a percentile is just an index: of 1000 keys, p50 is number 500 and p99 number
  // 990, counted from 0.
  std::sort(keys.begin(), keys.end());
  state.counters["p50_us"] = keys[keys.size() / 2];
  state.counters["p99_us"] = keys[keys.size() * 99 / 100];
}
// One iteration, as the body already types for 8 seconds and collects its own samples.
BENCHMARK(TypeWhileSettingsChange)->Arg(0)->Arg(63)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace kvb
