#pragma once

// How much the diagnostic logs record, where they lie, and how large they may
// grow. Any thread may call everything here.

#include <cstdint>
#include <string>
#include <string_view>

namespace mivora {

enum class DiagnosticTraceMode : int32_t { off = 0, error = 1, normal = 2, verbose = 3 };

// A sample rate of N logs one query in N; 0 logs none. Times in microseconds.
struct DiagnosticsConfig {
  DiagnosticTraceMode trace_mode = DiagnosticTraceMode::off;
  uint64_t log_max_size = 8 << 20;  // bytes in one log file
  int32_t log_max_files = 4;        // rotated copies beside it
  int32_t normal_sample_rate = 0;
  int32_t truncated_sample_rate = 100;
  int32_t slow_query_us = 30000;
  int32_t cache_miss_slow_us = 10000;
  int32_t slow_ipc_us = 2000;
  int32_t slow_window_us = 5000;
  int32_t slow_total_us = 10000;

  bool operator==(const DiagnosticsConfig&) const = default;
};

const char* diagnostic_trace_mode_name(DiagnosticTraceMode mode);
DiagnosticTraceMode parse_diagnostic_trace_mode(std::string_view text);

// The settings that the whole process uses. Values out of range are clamped.
DiagnosticsConfig diagnostics_config();
void set_diagnostics_config(const DiagnosticsConfig& config);
void reset_diagnostics_config();

// Apply the "diagnostics" object of a settings document over what `config`
// holds. False, with `config` unchanged, for what is not JSON.
bool load_diagnostics_config(const std::string& path, DiagnosticsConfig* config);
bool load_diagnostics_config_json(std::string_view text, DiagnosticsConfig* config);

// Without a final "/"; created, and empty when that fails.
std::wstring diagnostic_log_directory();
bool diagnostic_log_directory_is_packaged();
bool is_diagnostic_log_filename(std::wstring_view name);

// Times in units of 100 ns since the Unix epoch, sizes in bytes; 0 switches a
// rule off.
struct DiagnosticLogCleanupOptions {
  bool purge_all = false;
  uint64_t max_age_ticks = 0;
  uint64_t trigger_bytes = 0;  // above this, the oldest files go ...
  uint64_t target_bytes = 0;   // ... until no more than this is left
  uint64_t min_interval_ticks = 0;
};

struct DiagnosticLogCleanupResult {
  bool directory_found = false;
  bool ran = false;
  bool skipped_recent = false;
  bool busy = false;  // another process is at it
  uint32_t candidates = 0;
  uint32_t deleted = 0;
  uint32_t failed = 0;
  uint64_t bytes_deleted = 0;
  int32_t error = 0;  // the first errno value met
};

DiagnosticLogCleanupOptions diagnostic_log_retention_options(const DiagnosticsConfig& config);
DiagnosticLogCleanupOptions diagnostic_log_purge_options();

// Deletes diagnostic logs directly inside the folder and nothing else.
DiagnosticLogCleanupResult cleanup_diagnostic_log_directory(
    const std::wstring& folder, const DiagnosticLogCleanupOptions& options);

}  // namespace mivora
