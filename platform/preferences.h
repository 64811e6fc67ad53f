#pragma once

// Small texts remembered for the user, by domain and key: one file each below
// the home folder, replaced atomically.

#include <string>

namespace kolva::platform {

// True with a value that is not empty.
bool read_preference(const std::string& domain, const std::string& key, std::string* value);

// An empty value removes the key.
bool write_preference(const std::string& domain, const std::string& key, const std::string& value);

}  // namespace kolva::platform
