/*
 * Gets this program's path by asking the process table about "self".
 */
#include "platform/directories.h"
#include "platform/linux/process_table.h"

namespace kolva::platform {

std::string executable_path() { return process_executable_path("self"); }

}  // namespace kolva::platform
