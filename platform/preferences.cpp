#include "platform/preferences.h"

#include "platform/directories.h"
#include "platform/files.h"

namespace kolva::platform {
namespace {

constexpr uint64_t kLargestValue = 1 << 20;

std::string preferences_folder() {
  const std::string home = home_directory();
  return home.empty() ? "" : home + "Library/Preferences/";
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
  if (value.empty()) return remove_file(path);
  return create_directories(folder) && write_file_atomically(path, value);
}

}  // namespace kolva::platform
