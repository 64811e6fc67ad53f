/*
 * Checks which queries are chosen, how their input is escaped, and what the writer leaves in the
 * files. Settings, writer and count of dropped lines belong to the whole process, so tests put the
 * settings back and compare counts by difference. File contents are read only after `shutdown`,
 * which waits for the queued lines.
 */
#include "platform/query_trace.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "platform/diagnostics.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

// Sends the trace to a temporary folder by way of the environment, which is set before the writer
// is enabled.
class QueryTraceLog : public testing::Test {
 protected:
  QueryTraceLog() {
    ::setenv("KOLVA_LOG_DIR", folder_.path().c_str(), 1);
    QueryTrace::set_enabled(true);
  }
  ~QueryTraceLog() override {
    // The writer must end while the folder still exists; `folder_` is destroyed after this body.
    QueryTrace::shutdown();
    reset_diagnostics_config();
    ::unsetenv("KOLVA_LOG_DIR");
  }

  std::string contents(const std::string& name) {
    std::string text;
    kolva::platform::read_file(folder_ / name, 1 << 26, &text);
    return text;
  }

  kolva::platform::TestFolder folder_;
};

TEST(QueryTrace, ChoosesWhatToLog) {
  QueryTrace plain;
  plain.cache = true;
  // Copies of `plain`, cached like it, so the limit for cache misses plays no part in the table.
  QueryTrace late = plain;
  late.deadline = true;
  QueryTrace slow = plain;
  slow.total_us = 40000;
  const struct {
    DiagnosticTraceMode mode;
    bool plain, late, slow;
  } cases[] = {
      {DiagnosticTraceMode::off, false, false, false},
      {DiagnosticTraceMode::error, false, true, false},
      {DiagnosticTraceMode::normal, false, true, true},
      {DiagnosticTraceMode::verbose, true, true, true},
  };
  DiagnosticsConfig config;
  for (const auto& c : cases) {
    config.trace_mode = c.mode;
    set_diagnostics_config(config);
    EXPECT_EQ(plain.should_log(), c.plain);
    EXPECT_EQ(late.should_log(), c.late);
    EXPECT_EQ(slow.should_log(), c.slow);
  }
  config.trace_mode = DiagnosticTraceMode::normal;
  // A record whose numbers are all zero hashes to 0 and is picked by any rate above zero. That
  // `plain` was refused in `normal` mode thus relies on a default rate that samples nothing.
  config.normal_sample_rate = 1;
  set_diagnostics_config(config);
  EXPECT_TRUE(plain.should_log());
  // The settings would otherwise carry over into the tests that follow.
  reset_diagnostics_config();
}

TEST(QueryTrace, EscapesTheInput) {
  QueryTrace trace;
  // The line break and the byte E4 are dropped, while the quote and the backslash each gain a
  // backslash. The h is no hex digit, so it ends the \xE4 escape.
  std::strcpy(trace.input, "ni\"\\\n\xE4hao");
  char line[1024];
  const int length = trace.to_json(line, sizeof line);
  EXPECT_EQ(std::string(line).find("{\"q\":0,\"sid\":0,\"rev\":0,\"input\":\"ni\\\"\\\\hao\","),
            0u);
  EXPECT_EQ(static_cast<size_t>(length), std::strlen(line));
  // A buffer of exactly `length` bytes has no place for the NUL.
  EXPECT_EQ(trace.to_json(line, length), 0);

  // Fills all but the last byte, which stays NUL. Only 126 quotes fit once escaped, and no other
  // field contains a backslash.
  std::memset(trace.input, '"', 127);
  trace.to_json(line, sizeof line);
  EXPECT_EQ(std::count(line, line + std::strlen(line), '\\'), 126);
}

TEST_F(QueryTraceLog, EveryLineIsWrittenOrCounted) {
  const uint64_t dropped_before = QueryTrace::dropped_count();
  constexpr int kThreads = 4;
  constexpr int kLines = 500;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([] {
      // Skips `should_log`, so 4 threads with 500 lines each offer 2000 lines to the queue. How
      // many are dropped depends on timing, but written and dropped together must make up the
      // total.
      for (int line = 0; line < kLines; ++line) QueryTrace().log_unchecked();
    });
  }
  for (std::thread& thread : threads) thread.join();
  QueryTrace::shutdown();
  const std::string text = contents("server-trace.jsonl");
  const auto written = static_cast<uint64_t>(std::count(text.begin(), text.end(), '\n'));
  EXPECT_EQ(written + QueryTrace::dropped_count() - dropped_before, uint64_t{kThreads * kLines});
  // The sum alone would also hold if everything had been dropped.
  EXPECT_GT(written, 0u);
}

TEST_F(QueryTraceLog, RotatesByNumberAndStartsAgainAfterShutdown) {
  DiagnosticsConfig config;
  config.log_max_size = 1 << 20;
  config.log_max_files = 2;
  set_diagnostics_config(config);
  // Exactly at the limit of 1 MiB, so the next line forces a rotation: this file moves to .1,
  // "one" moves to .2, and "two" falls out because two old files are kept.
  kolva::platform::append_file(folder_ / "server-trace.jsonl", std::string(1 << 20, 'l'));
  kolva::platform::append_file(folder_ / "server-trace.jsonl.1", "one");
  kolva::platform::append_file(folder_ / "server-trace.jsonl.2", "two");
  enqueue_server_trace_json("{}", 2);
  QueryTrace::shutdown();
  // Falls between shutdown and the next start, so it must not show up in the file.
  enqueue_server_trace_json("lost", 4);
  QueryTrace::set_enabled(true);
  enqueue_server_trace_json("[]", 2);
  QueryTrace::shutdown();
  // The second start appends to the file that the first one began.
  EXPECT_EQ(contents("server-trace.jsonl"), "{}\n[]\n");
  EXPECT_EQ(contents("server-trace.jsonl.1").size(), 1u << 20);
  EXPECT_EQ(contents("server-trace.jsonl.2"), "one");
}

}  // namespace
}  // namespace mivora
