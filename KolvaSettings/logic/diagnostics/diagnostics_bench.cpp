// A package for somebody who helps, with full logs and all files of the program.

#include <benchmark/benchmark.h>

#include <filesystem>

#include "KolvaSettings/logic/diagnostics/bundle.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

// Ends less than one line above logLimit, so reading the file also has to cut it. Each line is a
// known message with a path of its own, which gives both the filter and the redactor work.
std::string fullLog() {
  std::string log;
  for (int i = 0; log.size() < DiagnosticsCollector::logLimit; ++i) {
    const std::string number = std::to_string(i);
    log += "2025-03-01 09:30:05 KolvaIME [config] cannot write /home/demo/" + number +
           "/default.json: Permission denied\n";
  }
  return log;
}

void filterLog(benchmark::State& state) {
  const DiagnosticsRedactor redactor({{"/home/demo", "~"}}, {"demo", "Demo Person", "demo-nas"});
  // Made outside the loop, so building the log isn't measured.
  const std::string log = fullLog();
  for (auto unused : state) {
    benchmark::DoNotOptimize(DiagnosticsFilters::problems(log, redactor));
  }
}
BENCHMARK(filterLog)->Unit(benchmark::kMillisecond);

// Two folders with two logs each make four full logs. There are no crash folders, so reports
// aren't part of the measurement.
void collectPackage(benchmark::State& state) {
  const platform::TestFolder folder;
  DiagnosticsInput input;
  // The folder "Contents" of the program that was just built.
  input.appBundle =
      std::filesystem::path(KOLVA_TEST_DATA).parent_path().parent_path().parent_path();
  for (const char* name : {"one", "two"}) {
    platform::create_directory(folder / name);
    input.logFolders.push_back(folder / name);
    for (const char* log : {"/problems.log", "/problems.log.1"}) {
      platform::write_file_atomically(folder / name + log, fullLog());
    }
  }
  input.redactor = DiagnosticsRedactor({{"/home/demo", "~"}}, {"demo", "Demo Person", "demo-nas"});
  for (auto unused : state) {
    // An empty stop token can never be stopped, so the package is present and may be dereferenced
    // below.
    const auto bundle = DiagnosticsCollector::collect(input, {});
    benchmark::DoNotOptimize(bundle->zip());
  }
}
// Real time, because the digests run on other threads, whose work the processor time of this
// thread wouldn't show.
BENCHMARK(collectPackage)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace kolva::settings
