// Keeps the folder of the diagnostic logs small.

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <vector>

#include "platform/ascii.h"
#include "platform/diagnostics.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/system_facts.h"

namespace mivora {
namespace {

using kolva::platform::DirectoryEntry;
using kolva::platform::FileInfo;

// Its lock keeps cleanups apart; its time says when the last one ended.
constexpr char kMaintenanceFilename[] = ".kolva-log-maintenance";

constexpr uint64_t kTicksPerSecond = 10'000'000;
constexpr int64_t kNsPerTick = 100;

struct LogFile {
  std::string path;
  uint64_t size = 0;
  uint64_t ticks = 0;  // when it was last written
  bool attempted = false;
};

uint64_t ticks_from_ns(int64_t ns) { return ns > 0 ? static_cast<uint64_t>(ns / kNsPerTick) : 0; }

bool all_of(std::wstring_view text, bool (*accepts)(wchar_t)) {
  return !text.empty() && std::all_of(text.begin(), text.end(), accepts);
}

bool is_digit(wchar_t c) { return c >= L'0' && c <= L'9'; }

bool is_host_letter(wchar_t c) {
  return (c >= L'a' && c <= L'z') || is_digit(c) || c == L'_' || c == L'-';
}

// What follows the name of a live log: nothing, or the number of a rotated one.
bool is_rotation(std::wstring_view rest) {
  return rest.empty() || (rest[0] == L'.' && all_of(rest.substr(1), is_digit));
}

void delete_log_file(LogFile* file, DiagnosticLogCleanupResult* result) {
  file->attempted = true;
  if (::unlink(file->path.c_str()) == 0) {
    ++result->deleted;
    result->bytes_deleted += file->size;
    file->size = 0;
    return;
  }
  ++result->failed;
  if (result->error == 0) result->error = errno;
}

std::vector<LogFile> log_files(const std::string& folder,
                               const std::vector<DirectoryEntry>& entries) {
  std::vector<LogFile> files;
  for (const DirectoryEntry& entry : entries) {
    if (!entry.info.is_regular_file) continue;
    if (!is_diagnostic_log_filename(kolva::platform::utf8_to_wide(entry.name))) continue;
    files.push_back({folder + "/" + entry.name, static_cast<uint64_t>(entry.info.size),
                     ticks_from_ns(entry.info.mtime_ns), false});
  }
  return files;
}

void delete_old(std::vector<LogFile>* files, uint64_t now, uint64_t max_age,
                DiagnosticLogCleanupResult* result) {
  for (LogFile& file : *files) {
    if (file.ticks <= now && now - file.ticks > max_age) delete_log_file(&file, result);
  }
}

// Oldest first, until the rest fits.
void delete_surplus(std::vector<LogFile>* files, uint64_t trigger, uint64_t target,
                    DiagnosticLogCleanupResult* result) {
  uint64_t total = 0;
  for (const LogFile& file : *files) total += file.size;
  if (total <= trigger) return;
  std::sort(files->begin(), files->end(),
            [](const LogFile& a, const LogFile& b) { return a.ticks < b.ticks; });
  for (LogFile& file : *files) {
    if (total <= target) return;
    if (file.attempted) continue;
    const uint64_t size = file.size;
    delete_log_file(&file, result);
    total -= size - file.size;
  }
}

}  // namespace

bool is_diagnostic_log_filename(std::wstring_view name) {
  const std::wstring lower = kolva::platform::ascii_lower(std::wstring(name));
  const std::wstring_view text = lower;
  const auto after = [&](std::wstring_view start) { return text.substr(start.size()); };

  for (const std::wstring_view log : {L"server-trace.jsonl", L"problems.log"}) {
    if (text.starts_with(log)) return is_rotation(after(log));
  }
  if (text.starts_with(L"tsf-")) {
    constexpr std::wstring_view kEnd = L"-trace.jsonl";
    const std::wstring_view rest = after(L"tsf-");
    const size_t end = rest.find(kEnd);
    return end != rest.npos && all_of(rest.substr(0, end), is_digit) &&
           is_rotation(rest.substr(end + kEnd.size()));
  }
  if (text.starts_with(L"host-")) {
    constexpr std::wstring_view kEnd = L".jsonl";
    const std::wstring_view rest = after(L"host-");
    const size_t end = rest.rfind(kEnd);
    if (end == rest.npos || !all_of(rest.substr(0, end), is_host_letter)) return false;
    const std::wstring_view rotation = rest.substr(end + kEnd.size());
    return rotation.empty() || rotation == L".1";
  }
  return false;
}

DiagnosticLogCleanupOptions diagnostic_log_retention_options(const DiagnosticsConfig& config) {
  const uint64_t one_log = config.log_max_size * (static_cast<uint64_t>(config.log_max_files) + 1);
  DiagnosticLogCleanupOptions options;
  options.max_age_ticks = 7 * 24 * 3600 * kTicksPerSecond;
  options.trigger_bytes = 2 * one_log;
  options.target_bytes = 3 * one_log / 2;
  options.min_interval_ticks = 6 * 3600 * kTicksPerSecond;
  return options;
}

DiagnosticLogCleanupOptions diagnostic_log_purge_options() {
  DiagnosticLogCleanupOptions options;
  options.purge_all = true;
  return options;
}

DiagnosticLogCleanupResult cleanup_diagnostic_log_directory(
    const std::wstring& folder, const DiagnosticLogCleanupOptions& options) {
  DiagnosticLogCleanupResult result;
  const std::string path = kolva::platform::wide_to_utf8(folder);
  FileInfo info;
  if (path.empty()) {
    result.error = EINVAL;
  } else if (kolva::platform::get_file_info(path, &info, &result.error) && !info.is_directory) {
    result.error = ENOTDIR;
  }
  if (result.error != 0) return result;
  result.directory_found = true;

  const std::string lock_path = path + "/" + kMaintenanceFilename;
  const bool had_run = kolva::platform::get_file_info(lock_path, &info);
  kolva::platform::FileLock lock;
  if (!lock.try_lock(lock_path, &result.error)) {
    result.busy = result.error == EWOULDBLOCK;
    return result;
  }

  const uint64_t now = ticks_from_ns(static_cast<int64_t>(kolva::platform::unix_time_ns()));
  if (!had_run) {
    kolva::platform::set_modification_time(lock_path, 0);
  } else if (!options.purge_all && options.min_interval_ticks != 0) {
    const uint64_t last = ticks_from_ns(info.mtime_ns);
    if (last <= now && now - last < options.min_interval_ticks) {
      result.skipped_recent = true;
      return result;
    }
  }

  std::vector<DirectoryEntry> entries;
  if (!kolva::platform::list_directory(path, &entries, &result.error)) return result;
  std::vector<LogFile> files = log_files(path, entries);
  result.candidates = static_cast<uint32_t>(files.size());
  result.ran = true;

  if (options.purge_all) {
    for (LogFile& file : files) delete_log_file(&file, &result);
    return result;
  }
  if (options.max_age_ticks != 0) delete_old(&files, now, options.max_age_ticks, &result);
  if (options.trigger_bytes != 0) {
    delete_surplus(&files, options.trigger_bytes, options.target_bytes, &result);
  }
  kolva::platform::set_modification_time(lock_path,
                                         static_cast<int64_t>(kolva::platform::unix_time_ns()));
  return result;
}

}  // namespace mivora
