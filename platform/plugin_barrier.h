#pragma once

// Whether plugin programs can be started here, and which processes are theirs.

#include <cstdint>
#include <string>

namespace kolva::platform {

// Why plugins cannot start.
enum class PluginBarrier : int32_t {
  none = 0,
  disclaim_unavailable = 1,
  not_hardened = 2,
  guard_missing = 3,
};

// The program that starts plugins for us.
std::string plugin_guard_path();

// Worked out once; what is installed later counts from the next start.
PluginBarrier plugin_barrier();
const char* plugin_barrier_name(PluginBarrier barrier);

// True for a guard that this process started, for all that descends from it, and for
// a process that has ended: nobody can tell any more whose it was.
bool is_plugin_process(int32_t pid);

}  // namespace kolva::platform

namespace mivora {

inline const bool kPluginHostAvailable =
    kolva::platform::plugin_barrier() == kolva::platform::PluginBarrier::none;

}  // namespace mivora
