#include "KolvaIME/selftest/temporary_folder.h"

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "platform/directories.h"
#include "platform/files.h"

namespace kolva {

TemporaryFolder::TemporaryFolder(const std::string& prefix) {
  std::string name = platform::directory_location(platform::Directory::Temp) + prefix + "-XXXXXX";
  if (::mkdtemp(name.data())) {
    path_ = name;
  } else {
    error_ = name + ": " + platform::error_text(errno);
  }
}

TemporaryFolder::~TemporaryFolder() {
  std::error_code ignored;
  if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
}

}  // namespace kolva
