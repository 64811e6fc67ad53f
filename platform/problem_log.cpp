/*
 * Appends timestamped lines to problems.log in a folder. `log_problem` obeys the switch for the
 * whole process and picks the usual folder, while `log_problem_to` writes wherever it is told,
 * switch or not. A write asks for the lock, then rotates, then appends.
 */
#include "platform/problem_log.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <ctime>

#include "platform/diagnostics.h"
#include "platform/directories.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/system_facts.h"

namespace mivora {
namespace {

constexpr int64_t kRotationSize = 256 << 10;
constexpr uint32_t kLongestWaitMs = 2000;

std::atomic<bool> disabled{false};

std::string local_time_text() {
  const std::tm now = kolva::platform::local_time(std::time(nullptr));
  std::array<char, 64> text;
  // `strftime` returns the number of characters written, which becomes the length of the string.
  return {text.data(), std::strftime(text.data(), text.size(), "%Y-%m-%d %H:%M:%S", &now)};
}

}  // namespace

void log_problem(const char* tag, const std::string& text) {
  if (!disabled) log_problem_to(diagnostic_log_directory(), tag, text);
}

void log_problem_to(const std::wstring& folder, const char* tag, const std::string& text) {
  if (folder.empty()) return;
  const std::string start = kolva::platform::wide_to_utf8(folder) + "/";
  const std::string path = start + "problems.log";

  // A line without the lock is better than none.
  kolva::platform::FileLock lock;
  // Taken before the size is read: two processes that both saw a full file would otherwise both
  // rename, and the second would replace the old log with the fresh one.
  lock.lock(start + ".kolva-problem-log.lock", kLongestWaitMs);
  kolva::platform::FileInfo info;
  // Checked before the append, so a file may pass 256 KiB by its last line. One older file is
  // kept; the rename replaces the one before.
  if (kolva::platform::get_file_info(path, &info) && info.size >= kRotationSize) {
    std::rename(path.c_str(), (path + ".1").c_str());
  }
  // Cuts line breaks at the end: for "full\r\n" the last other character is at 3, so 4 are kept.
  // With nothing but line breaks, npos + 1 wraps to 0 and the report is empty.
  const std::string report = text.substr(0, text.find_last_not_of("\r\n") + 1);
  kolva::platform::append_file(path, local_time_text() + " " + kolva::platform::process_name() +
                                         " [" + tag + "] " + report + "\n");
}

void disable_problem_log() { disabled = true; }

std::string windows_error_text(unsigned long code) {
  return kolva::platform::error_text(static_cast<int>(code));
}

}  // namespace mivora
