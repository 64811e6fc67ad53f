/*
 * Keeps the one set of diagnostic settings that the process shares, and fills such sets from JSON.
 * A load goes from the text through the parser into read_section, which writes into a
 * configuration the caller owns; the shared copy changes only when a set is passed to
 * set_diagnostics_config. Both of these functions clamp, so a value out of range moves to the
 * nearest bound and is not refused. Readers get a copy made under the mutex. The log folder is
 * worked out apart from these settings.
 */
#include "platform/diagnostics.h"

#include <algorithm>
#include <limits>
#include <mutex>

#include "platform/ascii.h"
#include "platform/data_folders.h"
#include "platform/directories.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

constexpr uint64_t kLargestSettingsFile = 64 << 20;

struct SharedConfig {
  std::mutex mutex;
  DiagnosticsConfig config;
};

SharedConfig& shared() {
  static SharedConfig& all = *new SharedConfig;  // the trace writer may still ask at exit
  return all;
}

// The time thresholds have a floor but no ceiling: 5 in slow_ipc_us becomes 100, while 2147483647
// stays as it is.
void clamp(DiagnosticsConfig* config) {
  config->log_max_size = std::clamp<uint64_t>(config->log_max_size, 1 << 20, 128 << 20);
  config->log_max_files = std::clamp(config->log_max_files, 1, 16);
  for (int32_t* rate : {&config->normal_sample_rate, &config->truncated_sample_rate}) {
    *rate = std::clamp(*rate, 0, 100000);
  }
  for (int32_t* time :
       {&config->slow_query_us, &config->cache_miss_slow_us, &config->slow_total_us}) {
    *time = std::max(*time, 1000);
  }
  for (int32_t* time : {&config->slow_ipc_us, &config->slow_window_us}) {
    *time = std::max(*time, 100);
  }
}

// A missing key, or a value such as 2.5 or "x", leaves what `value` held. The parser stores
// non-negative integers as unsigned, and these are compared as such before narrowing: 99999999999
// ends as 2147483647.
void read_integer(const nlohmann::json& object, const char* key, int32_t* value) {
  const auto found = object.find(key);
  if (found == object.end() || !found->is_number_integer()) return;
  constexpr int64_t kLeast = std::numeric_limits<int32_t>::min();
  constexpr int64_t kMost = std::numeric_limits<int32_t>::max();
  // A large number means "as much as there is", not its lowest 32 bits.
  *value = static_cast<int32_t>(found->is_number_unsigned()
                                    ? std::min<uint64_t>(found->get<uint64_t>(), kMost)
                                    : std::clamp(found->get<int64_t>(), kLeast, kMost));
}

void read_section(const nlohmann::json& section, DiagnosticsConfig* config) {
  const auto mode = section.find("trace_mode");
  if (mode != section.end() && mode->is_string()) {
    // A string that names no mode gives `off`, whereas a value that is no string keeps the mode
    // that stood.
    config->trace_mode = parse_diagnostic_trace_mode(mode->get_ref<const std::string&>());
  }
  const auto size = section.find("log_max_size");
  // The parser holds a negative number as signed, so -5 is skipped here and never turns into a
  // huge size.
  if (size != section.end() && size->is_number_unsigned()) {
    config->log_max_size = size->get<uint64_t>();
  }
  read_integer(section, "log_max_files", &config->log_max_files);
  read_integer(section, "normal_sample_rate", &config->normal_sample_rate);
  read_integer(section, "truncated_sample_rate", &config->truncated_sample_rate);
  read_integer(section, "slow_query_us", &config->slow_query_us);
  read_integer(section, "cache_miss_slow_us", &config->cache_miss_slow_us);
  read_integer(section, "slow_ipc_us", &config->slow_ipc_us);
  read_integer(section, "slow_window_us", &config->slow_window_us);
  read_integer(section, "slow_total_us", &config->slow_total_us);
  // Covers the whole configuration, also the fields that the section did not name.
  clamp(config);
}

}  // namespace

const char* diagnostic_trace_mode_name(DiagnosticTraceMode mode) {
  switch (mode) {
    case DiagnosticTraceMode::error:
      return "error";
    case DiagnosticTraceMode::normal:
      return "normal";
    case DiagnosticTraceMode::verbose:
      return "verbose";
    case DiagnosticTraceMode::off:
      break;
  }
  // Reached for `off` and for a number outside the enumeration. With no default case above,
  // compilers can warn when a new mode lacks its name.
  return "off";
}

DiagnosticTraceMode parse_diagnostic_trace_mode(std::string_view text) {
  const std::string mode = kolva::platform::ascii_lower(std::string(text));
  if (mode == "error" || mode == "errors") return DiagnosticTraceMode::error;
  if (mode == "normal") return DiagnosticTraceMode::normal;
  if (mode == "verbose") return DiagnosticTraceMode::verbose;
  return DiagnosticTraceMode::off;
}

DiagnosticsConfig diagnostics_config() {
  std::lock_guard lock(shared().mutex);
  return shared().config;
}

void set_diagnostics_config(const DiagnosticsConfig& config) {
  DiagnosticsConfig clamped = config;
  // Done on a copy before the lock is taken, so no reader sees a value out of range.
  clamp(&clamped);
  std::lock_guard lock(shared().mutex);
  shared().config = clamped;
}

void reset_diagnostics_config() { set_diagnostics_config({}); }

bool load_diagnostics_config(const std::string& path, DiagnosticsConfig* config) {
  std::string text;
  // The order matters: a null `config` ends the chain before the file is opened, and `text` is
  // parsed only after a successful read.
  return config && read_text_file_utf8(path, &text, kLargestSettingsFile) &&
         load_diagnostics_config_json(text, config);
}

bool load_diagnostics_config_json(std::string_view text, DiagnosticsConfig* config) {
  if (!config || text.empty()) return false;
  // The last argument turns exceptions off; broken text gives a discarded value instead.
  const nlohmann::json document = nlohmann::json::parse(text, nullptr, false);
  if (document.is_discarded()) return false;
  if (document.is_object()) {
    const auto section = document.find("diagnostics");
    if (section != document.end() && section->is_object()) read_section(*section, config);
  }
  // Valid JSON without a "diagnostics" object is a success that changes nothing.
  return true;
}

std::wstring diagnostic_log_directory() {
  std::string folder = internal::user_data_dir_override();
  if (!folder.empty()) {
    // Appended as it stands, so the override has to end in "/" already. Only this last folder is
    // created, not its parents.
    folder += "logs";
    if (!kolva::platform::create_directory(folder)) return L"";
  } else {
    folder = kolva::platform::directory(kolva::platform::Directory::Log);
    while (!folder.empty() && folder.back() == '/') folder.pop_back();
  }
  return kolva::platform::utf8_to_wide(folder);
}

bool diagnostic_log_directory_is_packaged() { return false; }

}  // namespace mivora
