// How long the input method takes for requests about the user's own words, and whether a
// key feels them.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>

#include "platform/encodings.h"
#include "platform/json.h"
#include "platform/test_folder.h"
#include "protocols/control_client.h"
#include "service/core.h"

namespace kvb {
namespace {

using Clock = std::chrono::steady_clock;
using nlohmann::json;

// The double keeps fractions, so a key that takes less than a millisecond does not count as 0.
double milliseconds_since(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// A running core with folders of its own, asked through its control socket so that the measured
// times include the connection and the JSON on both sides.
struct Service {
  Service() {
    StartParams params;
    params.data_dir = std::filesystem::absolute(KOLVA_TEST_DATA);
    params.user_dir = user.path();
    params.runs_background_workers = true;
    params.control_channel = "bench";
    params.control_socket_dir = sockets.path();
    core.start(params, nullptr);
  }

  // On a connection of its own, as the settings application asks.
  json ask(const json& request) {
    mivora::control_socket::Fd fd;
    mivora::control_socket::connect_socket(core.control_socket_path(), {}, {}, -1, &fd);
    std::vector<uint8_t> packet;
    mivora::ControlMessage answer;
    mivora::build_control_packet(mivora::ControlMessageType::wordListRequest, {}, request.dump(),
                                 &packet);
    mivora::control_socket::write_frame(fd.get(), -1, {}, packet);
    mivora::control_socket::read_frame(fd.get(), -1, {}, &answer);
    // With exceptions turned off, an answer that is not JSON becomes a discarded value instead of
    // a throw.
    return json::parse(answer.payload, nullptr, false);
  }

  // Words of three characters that no dictionary has, a hundred for each request.
  void import(int count) {
    // The inner loop moves `word` on, so a count is rounded up to full hundreds: 10000 words make
    // 100 requests.
    for (int word = 0; word < count;) {
      std::string text;
      for (int line = 0; line < 100; ++line, ++word) {
        // 7919 shares no factor with 5000, so the first two characters alone differ for all words
        // below 25 million. Word 1 gives 7919 and the parts 2919, 1 and 2920, each added to
        // U+4E00.
        const int number = word * 7919;
        for (const int part : {number % 5000, number / 5000 % 5000, number % 4999}) {
          kolva::platform::append_utf8(&text, static_cast<char32_t>(0x4E00 + part));
        }
        text += " ke er wa\n";
      }
      ask({{"operation", "add_words"}, {"text", text}});
    }
  }

  // The folders stand before the core because members are destroyed in reverse: the core goes
  // first, while its files and socket still have their place.
  kolva::platform::TestFolder user;
  kolva::platform::TestFolder sockets;
  Core core;
};

void Preview(benchmark::State& state) {
  Service service;
  std::string text;
  for (int64_t line = 0; line < state.range(0); ++line) {
    // The fifth character changes with each line, so no two lines hold the same word.
    text += "柯尔娃键";
    kolva::platform::append_utf8(&text, static_cast<char32_t>(0x4E00 + line));
    text += '\n';
  }
  for (auto unused : state) service.ask({{"operation", "preview_words"}, {"text", text}});
}
// Real time, because the calling thread mostly waits for the answer and its own processor time
// would leave out the work of the core.
BENCHMARK(Preview)->Arg(1)->Arg(100)->Unit(benchmark::kMillisecond)->UseRealTime();

void ImportWhileSomebodyTypes(benchmark::State& state) {
  Service service;
  const uint32_t session = service.core.create_session(0);
  std::atomic<bool> done = false;
  // Only the typist touches this until join() returns, and only this thread afterwards, so it
  // needs no lock.
  std::vector<double> keys;
  std::thread typist([&] {
    // Looked at once for each round of six keys, so a round that has begun is typed to its end
    // after the import is over.
    while (!done) {
      for (const char key : std::string_view("NIHAO ")) {
        const auto start = Clock::now();
        service.core.sessions().process_key(session, {static_cast<uint32_t>(key), 0, false}, 9, {},
                                            true, true);
        keys.push_back(milliseconds_since(start));
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
      }
    }
  });
  for (auto unused : state) service.import(static_cast<int>(state.range(0)));
  done = true;
  typist.join();
  std::sort(keys.begin(), keys.end());
  // The value at 99 percent of the sorted times: of 600 keys, the one at index 594.
  state.counters["key_p99_ms"] = keys[keys.size() * 99 / 100];

  const auto start = Clock::now();
  const json page =
      service.ask({{"operation", "query_words"}, {"query", "keer"}, {"offset", 0}, {"limit", 100}});
  state.counters["search_ms"] = milliseconds_since(start);
  state.counters["words"] = page.value("total", 0);
}
// One iteration only: import() starts at word 0 each time, so a second would send words that are
// already there.
BENCHMARK(ImportWhileSomebodyTypes)
    ->Arg(10000)
    ->Arg(50000)
    ->Iterations(1)
    ->Unit(benchmark::kSecond)
    ->UseRealTime();

}  // namespace
}  // namespace kvb
