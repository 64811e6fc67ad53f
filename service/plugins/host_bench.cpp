// What a plugin's answer costs on its way through the host.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "platform/test_folder.h"
#include "service/plugins/consents.h"
#include "service/plugins/host.h"

namespace mivora::plugin {
namespace {

void RankThroughPlugin(benchmark::State& state) {
  const kolva::platform::TestFolder folder;
  const std::filesystem::path data = std::filesystem::absolute(KOLVA_TEST_DATA);
  HostOptions options;
  options.guard_program = data.parent_path().parent_path() / "Helpers/kolva-plugin-guard";
  options.plugins_dir = folder / "plugins";
  options.consent_file = folder / "consents.json";
  std::filesystem::create_directories(folder / "plugins/good");
  const std::string program = std::filesystem::absolute("test_plugin");
  std::ofstream(folder / "plugins/good/plugin.json")
      << R"({"protocol":0,"name":"good","version":"1","capabilities":["rank"],"command":[")"
      << program << "\",\"good\"]}";
  Manifest manifest;
  if (!load_manifest(options.plugins_dir, "good", &manifest, nullptr) ||
      !grant_consent(options.consent_file, manifest, program)) {
    return state.SkipWithError("the plugin can't be confirmed here");
  }
  Host host(options);
  Config::PluginsConfig config;
  config.enable = true;
  config.rank = "good";
  host.configure(config);
  const RankRequest request{"pinyin", "shi", "shi", "今天", std::vector<RankCandidate>(9, {"是"})};
  host.rank_blocking(request);
  std::vector<double> times;
  for (auto unused : state) {
    const auto start = std::chrono::steady_clock::now();
    if (host.rank_blocking(request).status != Status::ok) state.SkipWithError("no answer");
    times.push_back(
        std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start)
            .count());
  }
  std::sort(times.begin(), times.end());
  state.counters["p95_us"] = times[times.size() * 95 / 100];
}
BENCHMARK(RankThroughPlugin)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
}  // namespace mivora::plugin
