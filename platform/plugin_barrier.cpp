/*
 * Finds out whether the guard program is in place and recognises the processes that belong to it.
 * Of the barriers in the enum, `plugin_barrier` gives just `none` or `guard_missing` here. The
 * guard's path is built relative to the folder of the running executable, and is empty when that
 * folder is unknown.
 */
#include "platform/plugin_barrier.h"

#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/directories.h"
#include "platform/linux/process_table.h"

namespace kolva::platform {
namespace {

bool is_program(const std::string& path) {
  struct stat status;
  // `lstat` does not follow a link, so a symbolic link in the guard's place counts as missing.
  return !path.empty() && ::lstat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
         ::access(path.c_str(), X_OK) == 0;
}

std::string resolved(const std::string& path) {
  // Removes the ".." and any links from the path, so that it can be compared with the path of a
  // running program. A path that does not exist gives an empty string.
  char* real = ::realpath(path.c_str(), nullptr);
  const std::string result = real ? real : "";
  ::free(real);
  return result;
}

}  // namespace

std::string plugin_guard_path() {
  const std::string folder = executable_directory();
  return folder.empty() ? "" : folder + "../Helpers/kolva-plugin-guard";
}

// A plugin is a plain process of its own here: there is nothing to disclaim, and
// no signature to ask for.
PluginBarrier plugin_barrier() {
  static const PluginBarrier barrier =
      is_program(plugin_guard_path()) ? PluginBarrier::none : PluginBarrier::guard_missing;
  return barrier;
}

const char* plugin_barrier_name(PluginBarrier barrier) {
  switch (barrier) {
    case PluginBarrier::disclaim_unavailable:
      return "disclaim_unavailable";
    case PluginBarrier::not_hardened:
      return "not_hardened";
    case PluginBarrier::guard_missing:
      return "guard_missing";
    // `none` and values outside the enum both end at the empty name.
    case PluginBarrier::none:
      break;
  }
  return "";
}

bool is_plugin_process(int32_t pid) {
  const std::string guard = plugin_guard_path();
  return !guard.empty() && belongs_to_child(pid, resolved(guard));
}

}  // namespace kolva::platform
