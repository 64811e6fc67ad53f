#pragma once

// What the kernel tells about a process. `process` is its id, or "self".

#include <string>

namespace kolva::platform {

// The program it runs, also after that file was replaced or removed. Empty when
// it cannot be read.
std::string process_executable_path(const std::string& process);

// -1 when it cannot be read, 0 when there is none.
int process_parent(const std::string& process);

// True for a child of this process that runs `program` (a resolved path), for what
// descends from it, and for a process that cannot be read: it may have ended on
// purpose.
bool belongs_to_child(int pid, const std::string& program);

}  // namespace kolva::platform
