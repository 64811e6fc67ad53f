#pragma once

// The application folder that a command-line tool lies in, and the folders that the
// input method in it reads and writes. Called once, before the tool does anything else.

#include <string>

namespace mivora::mac_helper {

// What is not known is empty.
struct Application {
  std::string bundle_path;        // ends in ".app/"
  std::string bundle_identifier;  // also the domain of its preferences
  std::string app_support_name;   // of the folder with the user's data
  std::string data_subdir;        // below Contents/Resources/
  std::string control_channel;
};

Application read_application();
Application application_around(const std::string& program_folder);  // ends in "/"

// Where the input method keeps the user's data: the user may have moved it.
std::string user_data_folder(const Application& application);

// Makes the engine's code find the same folders as the input method. The texts are those
// that the user gave on the command line, or empty.
void set_directories(const Application& application, std::string data_dir,
                     std::string user_data_dir);

}  // namespace mivora::mac_helper
