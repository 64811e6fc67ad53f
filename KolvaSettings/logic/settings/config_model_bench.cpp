// What a person who changes settings waits for.

#include <benchmark/benchmark.h>

#include <filesystem>

#include "KolvaSettings/logic/channel/socket_backend.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/fakes/manual_scheduler.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "platform/files.h"
#include "platform/test_folder.h"
#include "service/core.h"

namespace kolva::settings {
namespace {

// One edit with the settings that we ship: the rules, the new document, and what is to be
// sent. Below 0.3 ms.
void edit(benchmark::State& state) {
  std::string shipped;
  platform::read_file(std::string(KOLVA_TEST_DATA) + "/default.json", 1 << 20, &shipped);
  const auto backend = std::make_shared<FakeBackend>(
      MergePatch::apply(JSONValue::parsed(shipped).value(), ConfigSchema::defaultDocument()));
  const auto model = std::make_shared<ConfigModel>(backend, std::make_shared<ManualScheduler>());
  model->load();
  int point = 0;
  for (auto _ : state) {
    point = point == 20 ? 21 : 20;
    benchmark::DoNotOptimize(model->set("style.font_point", point));
    benchmark::DoNotOptimize(model->pendingPatch());
  }
}
BENCHMARK(edit)->Unit(benchmark::kMicrosecond);

// From an edit to the input method's new settings. Below 350 ms, of which 250 ms are the
// wait for further edits.
void reachTheInputMethod(benchmark::State& state) {
  const platform::TestFolder user, sockets;
  kvb::StartParams params;
  params.data_dir = std::filesystem::absolute(KOLVA_TEST_DATA);
  params.user_dir = user.path();
  params.control_channel = "ime";
  params.control_socket_dir = sockets.path();
  kvb::Core core;
  core.start(params, nullptr);
  const auto model = std::make_shared<ConfigModel>(
      std::make_shared<SocketBackend>(core.control_socket_path(), BackendInfo{}));
  run_until_finished(model->load());
  if (model->loadState() != ConfigModel::LoadState::ready) {
    return state.SkipWithError("no input method");
  }
  int size = 5;
  for (auto _ : state) {
    size = size == 5 ? 6 : 5;
    const std::string before = core.runtime_json();
    model->set("engine.page_size", size);
    run_main_queue_until([&] { return core.runtime_json() != before; }, 10);
    state.PauseTiming();
    run_until_finished(model->flush());
    state.ResumeTiming();
  }
}
BENCHMARK(reachTheInputMethod)->Unit(benchmark::kMillisecond)->Iterations(10)->UseRealTime();

}  // namespace
}  // namespace kolva::settings
