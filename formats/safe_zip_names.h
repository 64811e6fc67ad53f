#pragma once

// Names of zip entries: what they are, and whether they are safe on any system.

#include <string>
#include <vector>

#include "formats/safe_zip.h"
#include "formats/zip.h"

namespace mivora {

// Old packers wrote names in the code page of their machine, without saying so. What the
// archive as a whole tells decides whether that was GBK.
bool zip_names_are_gbk(const std::vector<ZipRecord>& records);
std::string zip_entry_name(const ZipRecord& record, bool gbk);

// Turns "\" into "/" and takes the last "/" off, which marks a folder. False with the
// reason for a name that isn't safe.
bool make_zip_name_safe(std::string* name, bool* is_folder, const ZipLimits& limits,
                        ZipError* reason);

// Equal for names that some system takes for the same file.
std::string folded_zip_name(const std::string& name);

}  // namespace mivora
