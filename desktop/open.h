#pragma once

#include <string>
#include <vector>

namespace kolva::desktop {

// Opens a file, folder or address with the program that the person chose for it.
// False when nothing opens it.
bool openWithDesktop(const std::string& pathOrAddress);

// Shows a file among the others of its folder.
void showInFolder(const std::string& path);

// Starts a program that goes on without us, with the input method of other
// programs. False when it did not start.
bool startProgram(const std::string& path, const std::vector<std::string>& arguments = {});

}  // namespace kolva::desktop
