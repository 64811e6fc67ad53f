#pragma once

#include <string>

namespace kolva::platform {

// Moves a file or folder to the desktop's trash, from where its file manager can
// restore it. With KOLVA_HOME set the trash lies below that. What cannot be moved
// stays where it is: nothing is copied or deleted. `err` as in files.h. Any thread.
bool move_to_trash(const std::string& path, int* err = nullptr);

}  // namespace kolva::platform
