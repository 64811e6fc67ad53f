#pragma once

// What the kernel tells about a process. `process` is its id, or "self".

#include <string>

namespace kolva::platform {

// The program it runs, also after that file was replaced or removed. Empty when
// it cannot be read.
std::string process_executable_path(const std::string& process);

// 0 when it cannot be read.
int process_parent(const std::string& process);

// True for a child of this process that runs `program` (a resolved path), and for
// what descends from it, up to 32 processes in a row.
bool belongs_to_child(int pid, const std::string& program);

}  // namespace kolva::platform
