#pragma once

#include <string>

namespace kolva::resources {

// Writes dictionary_manifest.json for the dictionary and spellings files of the
// folder, which must all be there but for the spellings of shuangpin layouts.
bool write_dictionary_manifest(const std::string& folder, std::string* error);

}  // namespace kolva::resources
