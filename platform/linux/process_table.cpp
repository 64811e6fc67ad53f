/*
 * Reads what /proc tells about processes: the program from the "exe" link, the parent from "stat".
 * belongs_to_child combines the two, climbing from parent to parent until it meets this process.
 */
#include "platform/linux/process_table.h"

#include <limits.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace kolva::platform {

std::string process_executable_path(const std::string& process) {
  // The kernel adds this to the link's target once the file is gone.
  constexpr std::string_view kRemoved = " (deleted)";
  std::array<char, PATH_MAX> buffer;
  // readlink writes no closing zero, so the string is built from the length.
  const ssize_t length =
      ::readlink(("/proc/" + process + "/exe").c_str(), buffer.data(), buffer.size());
  if (length <= 0) return "";
  std::string path(buffer.data(), static_cast<size_t>(length));
  if (path.ends_with(kRemoved)) path.resize(path.size() - kRemoved.size());
  return path;
}

int process_parent(const std::string& process) {
  std::FILE* file = std::fopen(("/proc/" + process + "/stat").c_str(), "re");
  if (!file) return -1;
  std::array<char, 1024> buffer;
  const size_t length = std::fread(buffer.data(), 1, buffer.size() - 1, file);
  std::fclose(file);
  buffer[length] = '\0';

  // "PID (name) state PPID ...": the name may hold blanks and brackets.
  const size_t name_end = std::string_view(buffer.data(), length).rfind(')');
  int parent = 0;
  if (name_end == std::string_view::npos ||
      std::sscanf(buffer.data() + name_end, ") %*c %d", &parent) != 1) {
    return -1;
  }
  return parent;
}

bool belongs_to_child(int pid, const std::string& program) {
  const int self = ::getpid();
  while (pid > 0 && pid != self) {
    const std::string process = std::to_string(pid);
    const int parent = process_parent(process);
    if (parent < 0) return true;
    // The program compared is that of our direct child, not of `pid`. If 30 was started by 20 and
    // 20 by us, it is 20 that must run `program`.
    if (parent == self) return !program.empty() && process_executable_path(process) == program;
    pid = parent;
  }
  return false;
}

}  // namespace kolva::platform
