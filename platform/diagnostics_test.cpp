/*
 * Tests the diagnostic settings, the names that count as logs, the cleanup of a log folder and the
 * rotation of the problem log. The cleanup and rotation tests work on real files in a temporary
 * folder, with sizes and modification times chosen so that one byte or one day decides the result.
 * Their steps build on each other: a later call expects the files that the earlier calls left
 * behind.
 */
#include "platform/diagnostics.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/problem_log.h"
#include "platform/system_facts.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using kolva::platform::file_exists;

constexpr int64_t kDayNs = 86'400LL * 1'000'000'000;

TEST(Diagnostics, SettingsAreReadOverWhatStandsAndClamped) {
  DiagnosticsConfig config;
  // Valid JSON of the wrong shape is accepted and changes nothing; only text that does not parse
  // gives false.
  EXPECT_TRUE(load_diagnostics_config_json("[]", &config));
  EXPECT_TRUE(load_diagnostics_config_json(R"({"diagnostics":3})", &config));
  EXPECT_EQ(config, DiagnosticsConfig());
  EXPECT_FALSE(load_diagnostics_config_json("{", &config));

  EXPECT_TRUE(load_diagnostics_config_json(
      R"({"diagnostics":{"trace_mode":"ERRORS","log_max_size":1000,"log_max_files":99,
          "normal_sample_rate":-1,"slow_query_us":99999999999,"slow_ipc_us":5,"slow_total_us":"x"}})",
      &config));
  // What is not set here has to come out at its default: -1 for normal_sample_rate is clamped to
  // 0, and the string for slow_total_us is ignored, which leaves 10000.
  DiagnosticsConfig wanted;
  wanted.trace_mode = DiagnosticTraceMode::error;
  wanted.log_max_size = 1 << 20;
  wanted.log_max_files = 16;
  wanted.slow_query_us = 2147483647;
  wanted.slow_ipc_us = 100;
  EXPECT_EQ(config, wanted);

  // Both values have the wrong type, a number for the mode and a negative size, so the result of
  // the previous load must survive.
  EXPECT_TRUE(load_diagnostics_config_json(R"({"diagnostics":{"trace_mode":2,"log_max_size":-5}})",
                                           &config));
  EXPECT_EQ(config, wanted);
}

// Upper case is accepted, and so is a numbered suffix, but "host-" files stop at ".1". The part
// between the fixed pieces must not be empty or hold a space.
TEST(Diagnostics, LogNames) {
  for (const wchar_t* name :
       {L"PROBLEMS.LOG", L"problems.log.2", L"server-trace.jsonl.10", L"tsf-4711-trace.jsonl",
        L"tsf-1-trace.jsonl.3", L"host-abc_1.jsonl", L"host-abc.jsonl.1"}) {
    EXPECT_TRUE(is_diagnostic_log_filename(name)) << kolva::platform::wide_to_utf8(name);
  }
  for (const wchar_t* name :
       {L"problems.log.", L"problems.log.x", L"problems.logs", L"tsf--trace.jsonl", L"host-.jsonl",
        L"host-a b.jsonl", L"host-abc.jsonl.2", L"settings.json", L""}) {
    EXPECT_FALSE(is_diagnostic_log_filename(name)) << kolva::platform::wide_to_utf8(name);
  }
}

class LogCleanup : public testing::Test {
 protected:
  void add(const std::string& name, size_t size, int days_old) {
    kolva::platform::append_file(folder_ / name, std::string(size, 'x'));
    const auto now = static_cast<int64_t>(kolva::platform::unix_time_ns());
    // Set after the write, because appending moves the modification time to the present.
    kolva::platform::set_modification_time(folder_ / name, now - days_old * kDayNs);
  }
  DiagnosticLogCleanupResult clean(const DiagnosticLogCleanupOptions& options) {
    return cleanup_diagnostic_log_directory(kolva::platform::utf8_to_wide(folder_.path()), options);
  }

  kolva::platform::TestFolder folder_;
};

TEST_F(LogCleanup, DeletesTheOldAndThenTheSurplus) {
  add("problems.log", 100, 1);
  add("problems.log.1", 100, 3);
  add("server-trace.jsonl", 100, 2);
  add("host-old.jsonl", 10, 8);
  add("notes.txt", 100, 9);
  // The default settings give limits of 80 and 60 MiB; they are replaced below by a few bytes so
  // that small files can cross them.
  DiagnosticLogCleanupOptions options = diagnostic_log_retention_options({});
  EXPECT_EQ(options.trigger_bytes, 80u << 20);
  EXPECT_EQ(options.target_bytes, 60u << 20);
  options.trigger_bytes = 299;
  options.target_bytes = 200;

  // The four logs hold 310 bytes. Without host-old.jsonl, the oldest, 300 are left, still above
  // 299; without problems.log.1, the next oldest, 200 are left, which the target allows. That
  // makes 10 + 100 = 110 bytes deleted. notes.txt is older than all of them but is no candidate.
  const DiagnosticLogCleanupResult result = clean(options);
  EXPECT_TRUE(result.ran);
  EXPECT_EQ(result.candidates, 4u);
  EXPECT_EQ(result.deleted, 2u);
  EXPECT_EQ(result.bytes_deleted, 110u);
  EXPECT_FALSE(file_exists(folder_ / "host-old.jsonl"));
  EXPECT_FALSE(file_exists(folder_ / "problems.log.1"));
  EXPECT_TRUE(file_exists(folder_ / "notes.txt"));

  // The run just made holds back the next one, but not a purge, which takes the two logs that are
  // left.
  EXPECT_TRUE(clean(options).skipped_recent);
  EXPECT_EQ(clean(diagnostic_log_purge_options()).deleted, 2u);
}

TEST_F(LogCleanup, SaysWhyItDidNothing) {
  EXPECT_EQ(cleanup_diagnostic_log_directory(L"", {}).error, EINVAL);
  EXPECT_EQ(cleanup_diagnostic_log_directory(L"/no/such/folder", {}).error, ENOENT);
  kolva::platform::FileLock other;
  // A flock lock belongs to the open file, not to the process, so this one stands in the way of
  // the cleanup although both run in the same process.
  ASSERT_TRUE(other.try_lock(folder_ / ".kolva-log-maintenance"));
  EXPECT_TRUE(clean({}).busy);
}

TEST(ProblemLog, WritesOneLineAndRotatesOnce) {
  kolva::platform::TestFolder folder;
  const std::wstring wide = kolva::platform::utf8_to_wide(folder.path());
  const std::string path = folder / "problems.log";
  log_problem_to(wide, "config", "went wrong\n\r\n");
  std::string text;
  ASSERT_TRUE(kolva::platform::read_file(path, 1000, &text));
  // The first 19 characters are not compared. The line breaks at the end of the message shrink to
  // a single one.
  EXPECT_EQ(text.substr(19), " platform_test [config] went wrong\n");

  // Fills the file to 262143 bytes, one below 256 KiB. The next line still goes into it and
  // carries it past the limit; the line after that starts a new file.
  kolva::platform::append_file(path, std::string((256 << 10) - text.size() - 1, 'x'));
  log_problem_to(wide, "config", "still here");
  EXPECT_FALSE(file_exists(path + ".1"));
  log_problem_to(wide, "config", "new file");
  EXPECT_TRUE(file_exists(path + ".1"));
  // The limit of 1000 bytes would also make this read fail if the large file were still in place.
  ASSERT_TRUE(kolva::platform::read_file(path, 1000, &text));
  EXPECT_EQ(text.substr(19), " platform_test [config] new file\n");
}

}  // namespace
}  // namespace mivora
