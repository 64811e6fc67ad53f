#pragma once

#include <string>

namespace kolva::platform {

// Moves a file or folder to the desktop's trash, from where its file manager can
// restore it. With KOLVA_HOME set the trash lies below that. What cannot be moved
// stays where it is: nothing is copied or deleted. Refused are relative paths, the home
// folder and what lies at the top of the file system. `restore_to`: where the file manager
// puts it back, on the same disk; empty for where it was. `err` as in files.h. Any thread.
bool move_to_trash(const std::string& path, int* err = nullptr, const std::string& restore_to = "");

}  // namespace kolva::platform
