#pragma once

// Entering folders that come from outside the program. No step follows a
// symbolic link, and no name leads out of the folder that was opened.
//
// Descriptors returned belong to the caller and close on exec; -1 means failure
// with errno set.

#include <cstdint>
#include <string>

namespace kolva::platform {

int open_folder(const std::string& path);
int open_folder_beneath(int folder, const std::string& relative, bool create);
int open_file_beneath(int folder, const std::string& relative);
bool read_regular_file(const std::string& path, uint64_t limit, std::string* out);

// Removes one entry of the folder with all that is in it. Goes on past failures
// and then answers false.
bool remove_beneath(int folder, const std::string& name);

}  // namespace kolva::platform
