/*
 * Stores a preference as the file "domain.key" in the preferences folder. Without a home folder,
 * reading and writing both return false. A missing file and an empty one read alike, which is why
 * writing an empty value can simply delete the file.
 */
#include "platform/preferences.h"

#include <fcntl.h>
#include <unistd.h>

#include "platform/directories.h"
#include "platform/files.h"

namespace kolva::platform {
namespace {

// 1 MiB, passed as the limit for reading one value.
constexpr uint64_t kLargestValue = 1 << 20;

std::string preferences_folder() {
  const std::string home = home_directory();
  // Joined without a separator, so the home folder has to end in a slash.
  return home.empty() ? "" : home + "Library/Preferences/";
}

// A removed value must not come back with a power cut.
void flush_folder(const std::string& folder) {
  // Syncing the folder makes the removal of its entry durable. If it cannot be opened, the removal
  // still stands, only unsynced.
  const int fd = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (fd < 0) return;
  ::fsync(fd);
  ::close(fd);
}

}  // namespace

bool read_preference(const std::string& domain, const std::string& key, std::string* value) {
  value->clear();
  const std::string folder = preferences_folder();
  return !folder.empty() && read_file(folder + domain + "." + key, kLargestValue, value) &&
         !value->empty();
}

bool write_preference(const std::string& domain, const std::string& key, const std::string& value) {
  const std::string folder = preferences_folder();
  if (folder.empty()) return false;
  const std::string path = folder + domain + "." + key;
  if (value.empty()) {
    // Has to be asked before the removal; with no file there, the folder has not changed and needs
    // no sync.
    const bool stood = file_exists(path);
    if (!remove_file(path)) return false;
    if (stood) flush_folder(folder);
    return true;
  }
  return create_directories(folder) && write_file_atomically(path, value);
}

}  // namespace kolva::platform
