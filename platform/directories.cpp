/*
 * Works out where the program keeps its files. directory_location asks the override first, then
 * the environment variable of that kind, then a default under the home folder, the bundle or the
 * temporary folder; directory() does the same and creates the result. Overrides are the only state
 * kept here and are guarded by one mutex. Empty strings mean "not known" or "not set" throughout,
 * which is why each step tests for them before it goes on.
 */
#include "platform/directories.h"

#include <pwd.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <mutex>
#include <string_view>

#include "platform/files.h"

namespace kolva::platform {
namespace {

constexpr std::string_view kApplicationFolder = "KolvaIME/";

struct KindOfFolder {
  const char* variable;
  // Null for the two kinds that directory_location answers before it would use this field.
  const char* below_home;
};
// Indexed by the value of Directory, so the rows must keep the order of that enumeration.
constexpr std::array<KindOfFolder, 5> kKinds{{
    {"KOLVA_USER_DATA_DIR", "Library/Application Support/"},
    {"KOLVA_LOCAL_DATA_DIR", "Library/Caches/"},
    {"KOLVA_LOG_DIR", "Library/Logs/"},
    {"KOLVA_RESOURCE_DIR", nullptr},
    {"KOLVA_TEMP_DIR", nullptr},
}};

struct Overrides {
  std::mutex mutex;
  // Each path is stored with its final "/"; an empty one means no override.
  std::array<std::string, kKinds.size()> paths;
};

Overrides& overrides() {
  static Overrides& all = *new Overrides;  // threads may still ask at exit
  return all;
}

std::string environment(const char* name) {
  // An unset variable and an empty one look the same to the callers, and both lead to the next
  // choice.
  const char* value = std::getenv(name);
  return value ? value : "";
}

std::string home_from_password_database() {
  std::array<char, 16384> buffer;
  passwd entry;
  passwd* found = nullptr;
  // A result of 0 with `found` null means that the user has no entry. The strings of the entry lie
  // in `buffer`, so the path has to be copied out before returning.
  if (::getpwuid_r(::getuid(), &entry, buffer.data(), buffer.size(), &found) != 0 || !found) {
    return "";
  }
  return found->pw_dir ? found->pw_dir : "";
}

std::string resource_folder() {
  constexpr std::string_view kBundle = ".app/Contents/MacOS/";
  std::string folder = executable_directory();
  if (folder.size() > kBundle.size() && folder.ends_with(kBundle)) {
    // Swaps only the last part: "/A/B.app/Contents/MacOS/" becomes "/A/B.app/Contents/Resources/".
    // A program outside a bundle gets its own folder.
    folder.replace(folder.size() - std::string_view("MacOS/").size(), std::string::npos,
                   "Resources/");
  }
  return folder;
}

}  // namespace

std::string with_slash(std::string path) {
  // An empty path must not become "/", which would turn "unknown" into the root folder.
  if (!path.empty() && path.back() != '/') path += '/';
  return path;
}

void set_directory_override(Directory kind, const std::string& path) {
  std::string folder = with_slash(path);
  std::lock_guard lock(overrides().mutex);
  // The old path moves into `folder`, which is destroyed after the lock is released.
  overrides().paths[static_cast<size_t>(kind)].swap(folder);
}

std::string directory_location(Directory kind) {
  {
    std::lock_guard lock(overrides().mutex);
    const std::string& path = overrides().paths[static_cast<size_t>(kind)];
    if (!path.empty()) return path;
  }
  const KindOfFolder& facts = kKinds[static_cast<size_t>(kind)];
  // Taken as the complete folder; neither this nor an override gets the application's name
  // appended.
  if (std::string path = environment(facts.variable); !path.empty()) return with_slash(path);

  if (kind == Directory::Resource) return resource_folder();
  if (kind == Directory::Temp) {
    const std::string path = environment("TMPDIR");
    return with_slash(path.empty() ? "/tmp" : path);
  }
  const std::string home = home_directory();
  return home.empty() ? "" : home + facts.below_home + std::string(kApplicationFolder);
}

std::string directory(Directory kind) {
  const std::string location = directory_location(kind);
  // Cutting the final "/" below would leave nothing of "/", and create_directories refuses an
  // empty path.
  if (kind == Directory::Resource || location.size() <= 1) return location;
  return create_directories(location.substr(0, location.size() - 1)) ? location : "";
}

std::string home_directory() {
  for (const char* variable : {"KOLVA_HOME", "HOME"}) {
    if (std::string path = environment(variable); !path.empty()) return with_slash(path);
  }
  return with_slash(home_from_password_database());
}

std::string executable_directory() {
  const std::string path = executable_path();
  // Without any "/", rfind gives npos, and npos + 1 wraps to 0: the folder is then empty, and
  // process_name returns the whole path.
  return path.substr(0, path.rfind('/') + 1);
}

std::string process_name() {
  const std::string path = executable_path();
  return path.substr(path.rfind('/') + 1);
}

}  // namespace kolva::platform
