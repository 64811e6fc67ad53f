#pragma once

// Skin folders as their authors work on them.

#include <cstdint>
#include <string>
#include <vector>

#include "engine/skins/skin_load.h"

namespace mivora::skin_tool {

// The folder that a command line names: by its path, or by the id of an installed skin.
std::string skin_folder_of(const std::string& argument);

// Reads the skin as the input method does, and decodes each of its pictures.
SkinLoadResult load_checked(const std::string& folder);

// The files of a skin folder, hidden ones left out, its description last. False with the
// reason when there are links, or more than belongs to a skin.
bool list_files(const std::string& folder, std::vector<std::string>* files, std::string* error);

// Replaces files of the same names.
bool copy_files(const std::string& from, const std::string& to,
                const std::vector<std::string>& files, std::string* error);

inline constexpr uint64_t kSkinFolderLimit = 64 << 20;  // bytes

}  // namespace mivora::skin_tool
