#include "engine/dict/dictionary_monitor.h"

#include <algorithm>
#include <filesystem>
#include <system_error>
#include <utility>

#include "platform/files.h"

namespace mivora {
namespace {

// All zero for a file that is not there, and for a folder.
kolva::platform::FileInfo look_at(const std::string& path) {
  kolva::platform::FileInfo info;
  if (!kolva::platform::get_file_info(path, &info) || info.is_directory) return {};
  return info;
}

bool same(const kolva::platform::FileInfo& a, const kolva::platform::FileInfo& b) {
  return a.size == b.size && a.mtime_ns == b.mtime_ns && a.device == b.device && a.inode == b.inode;
}

std::string normal_path(const std::string& path) {
  std::error_code error;
  const std::filesystem::path absolute = std::filesystem::absolute(path, error);
  return (error ? std::filesystem::path(path) : absolute).lexically_normal();
}

}  // namespace

struct DictionaryMonitor::WatchedFile {
  std::string path;
  kolva::platform::FileInfo info;

  // True when it was another file, or had other contents, at the last look.
  bool look() {
    const kolva::platform::FileInfo before = std::exchange(info, look_at(path));
    return !same(before, info);
  }

  static bool look(std::vector<WatchedFile>* files) {
    bool changed = false;
    for (WatchedFile& file : *files) changed = file.look() || changed;
    return changed;
  }
};

bool DictionaryMonitor::start(const std::vector<std::string>& paths, Callback callback,
                              const DictionaryMonitorOptions& options) {
  if (running_) return true;
  if (paths.empty() || !callback) return false;

  std::vector<WatchedFile> files;
  for (const std::string& path : paths) {
    const std::string normal = path.empty() ? "" : normal_path(path);
    const bool known = std::any_of(files.begin(), files.end(),
                                   [&](const WatchedFile& file) { return file.path == normal; });
    if (!normal.empty() && !known) files.push_back({normal, look_at(normal)});
  }
  callback_ = std::move(callback);
  options_ = options;
  stop_requested_ = false;
  try {
    thread_ = std::thread([this, files = std::move(files)]() mutable { watch(std::move(files)); });
  } catch (const std::system_error&) {
    return false;
  }
  running_ = true;
  return true;
}

void DictionaryMonitor::stop() {
  if (!thread_.joinable()) return;
  {
    std::lock_guard lock(mutex_);
    stop_requested_ = true;
  }
  stopping_.notify_one();
  thread_.join();
  running_ = false;
}

bool DictionaryMonitor::stopped_within(uint32_t ms) {
  std::unique_lock lock(mutex_);
  return stopping_.wait_for(lock, std::chrono::milliseconds(ms),
                            [this] { return stop_requested_; });
}

void DictionaryMonitor::watch(std::vector<WatchedFile> files) {
  bool retry = false;
  uint32_t retries_left = 0;
  while (!stopped_within(retry ? options_.retry_poll_ms : options_.poll_ms)) {
    if (WatchedFile::look(&files)) {
      if (stopped_within(options_.settle_ms)) return;
      WatchedFile::look(&files);
      retries_left = options_.retry_count;
    } else if (!retry) {
      continue;
    }
    retry = retries_left > 0;
    if (callback_()) {
      WatchedFile::look(&files);  // what the callback wrote is no news
      retry = false;
    } else if (retry) {
      --retries_left;
    }
  }
}

}  // namespace mivora
