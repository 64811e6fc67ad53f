#include "engine/skins/skin_marker.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "engine/skins/skin_file.h"
#include "platform/files.h"

namespace mivora {
namespace {

struct Guard {
  std::mutex mutex;
  std::vector<std::string> in_use;  // in the order in which they were entered
  std::string previous;             // left by a crash before the first of them
};

Guard& guard() {
  static Guard instance;
  return instance;
}

bool is_path(const std::string& path) { return !path.empty() && path.find('\0') == path.npos; }

// It need only outlive the process, so that nothing waits for the disk: this may happen
// while a person types. A failure is ignored: the guard then protects less.
void write(const std::string& path, const std::string& signature) {
  if (!is_path(path)) return;
  const int fd = ::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600);
  if (fd < 0) return;
  [[maybe_unused]] const ssize_t written = ::write(fd, signature.data(), signature.size());
  ::close(fd);
}

}  // namespace

void enter_skin_marker(const std::string& path, const std::string& signature) {
  if (path.empty() || signature.empty()) return;
  Guard& g = guard();
  const std::scoped_lock lock(g.mutex);
  if (g.in_use.empty()) g.previous = read_skin_loading_marker(path);
  g.in_use.push_back(signature);
  write(path, signature);
}

void leave_skin_marker(const std::string& path, const std::string& signature) {
  if (path.empty() || signature.empty()) return;
  Guard& g = guard();
  const std::scoped_lock lock(g.mutex);
  const auto entry = std::ranges::find(g.in_use, signature);
  if (entry == g.in_use.end()) return;
  g.in_use.erase(entry);
  // These pictures have now come through.
  if (g.previous == signature) g.previous.clear();
  const std::string& left = g.in_use.empty() ? g.previous : g.in_use.back();
  if (left.empty()) {
    remove_skin_loading_marker(path);
  } else {
    write(path, left);
  }
}

std::string read_skin_loading_marker(const std::string& path) { return read_small_file(path); }

void remove_skin_loading_marker(const std::string& path) {
  if (is_path(path)) kolva::platform::remove_file(path);
}

}  // namespace mivora
