#pragma once

// What one candidate query did and how long it took. The code that runs a query
// fills the record as it goes and asks it at the end to log itself; the line is
// written by a thread of its own, and lost rather than waited for.

#include <cstdint>
#include <string>

namespace mivora {

struct DiagnosticsConfig;

struct QueryTrace {
  uint64_t query = 0;
  uint32_t session = 0;
  uint64_t revision = 0;
  char input[128] = {};  // NUL-terminated; empty while the input is private
  int32_t page = 0;
  int32_t page_size = 0;
  int32_t paths = 0;
  int32_t live = 0;
  int32_t candidates = 0;
  int32_t known_candidates = 0;
  uint32_t candidate_extent = 0;
  uint32_t candidate_extent_complete = 0;
  uint32_t navigation = 0;
  uint32_t continuation_effort = 0;
  uint32_t composition_paths = 0;
  uint32_t composition_repeat_paths = 0;
  uint32_t span_queries = 0;
  uint32_t span_scans = 0;
  uint32_t composition_states = 0;
  uint32_t composed_candidates = 0;
  bool composition_truncated = false;
  uint32_t exact_scan = 0;
  uint32_t prefix_scan = 0;
  uint32_t other_scan = 0;  // counted, not written
  uint32_t user_scan = 0;
  uint32_t mixed_scan = 0;
  uint32_t mixed_bucket = 0;
  bool mixed_hit = false;
  bool cache = false;
  bool deadline = false;
  bool cancelled = false;
  bool truncated = false;
  bool scan_trunc = false;
  bool topk_trunc = false;
  bool page_trunc = false;
  int64_t proc_us = 0;
  int64_t trans_us = 0;
  int64_t lookup_us = 0;
  int64_t composition_us = 0;
  int64_t merge_us = 0;
  int64_t total_us = 0;

  // The length of the line, or 0 when it does not fit with its final NUL.
  int to_json(char* buffer, int size) const;
  bool should_log() const;
  void log() const;
  void log_unchecked() const;

  // One query in `rate`, the same ones on every run.
  static bool should_sample(uint32_t session, uint64_t query, uint64_t revision, int32_t rate);

  static void set_enabled(bool enabled);
  static void shutdown();  // writes what is queued and ends the writer
  static uint64_t dropped_count();
};

// One finished line. Never blocks on the file; any thread.
void enqueue_server_trace_json(const char* text, int length);
std::string get_trace_path();

}  // namespace mivora
