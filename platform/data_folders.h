#pragma once

// Where the engine reads its own data, keeps the user's files, and puts caches
// that need no backup. Folders end in "/"; callers append file names.

#include <string>

namespace mivora {

// The service and the tools fix these at their start; an empty path goes back
// to the environment, the folder that the user chose, and the defaults.
void set_data_dir(const std::string& path);
void set_user_data_dir(const std::string& path);

std::string data_dir();
std::string data_path(const char* name);
std::string user_data_dir();
std::string user_data_path(const std::string& name);
std::string local_data_dir();
std::string local_data_path(const std::string& name);

std::string default_user_data_dir();
std::string default_local_data_dir();

// The folder that the user chose for the data, without a final "/"; empty when
// none was chosen. A chosen folder that has gone away is never created anew.
std::string chosen_data_folder();
bool set_chosen_data_folder(const std::string& path);
bool chosen_data_folder_unavailable();

// The domain that holds our preferences.
std::string shared_preferences_domain();

// Keeps a test's chosen folder apart from the user's; null goes back.
void set_data_folder_registry_key_for_test(const wchar_t* key);

namespace internal {
std::string user_data_dir_override();
}

}  // namespace mivora
