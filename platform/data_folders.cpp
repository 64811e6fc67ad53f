/*
 * Decides which folders hold the engine's data, the user's files and the caches. A folder set by
 * the program comes first, then the environment, then the folder the user chose, then the
 * platform's default. The overrides and the preferences domain sit behind one mutex, while the
 * chosen folder is read from the preferences at each request, so a change or a vanished disk takes
 * effect at once.
 */
#include "platform/data_folders.h"

#include <cstdlib>
#include <mutex>

#include "platform/directories.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/preferences.h"

namespace mivora {
namespace {

using kolva::platform::Directory;
using kolva::platform::with_slash;

constexpr char kSharedDomain[] = "org.kolva.inputmethod.shared";
constexpr char kChosenFolderKey[] = "DataDirectory";

// Process-wide settings; `mutex` guards the three strings, which are reached through locked_copy()
// and replace(). An empty folder means that nothing is set.
struct Folders {
  std::mutex mutex;
  std::string data;
  std::string user_data;
  std::string domain = kSharedDomain;
};

Folders& folders() {
  static Folders& all = *new Folders;  // threads may still ask at exit
  return all;
}

// Returns a copy made under the lock, since a reference could change under the caller.
std::string locked_copy(const std::string Folders::*member) {
  std::lock_guard lock(folders().mutex);
  return folders().*member;
}

// After the swap `value` holds the old string, which is freed once the lock is released.
void replace(std::string Folders::*member, std::string value) {
  std::lock_guard lock(folders().mutex);
  (folders().*member).swap(value);
}

// A variable that is set but empty counts as not set.
bool is_set(const char* variable) {
  const char* value = std::getenv(variable);
  return value && *value;
}

// Callers learn where the folder belongs even when it cannot be made.
std::string created(Directory kind) {
  kolva::platform::directory(kind);
  return kolva::platform::directory_location(kind);
}

// `path` must end in "/", which is cut off for the creation alone.
std::string with_folder_created(std::string path) {
  kolva::platform::create_directory(path.substr(0, path.size() - 1));
  return path;
}

// Empty unless the choice is an absolute path to an existing folder in which "kolva" exists or can
// be made. "/disk" gives "/disk/kolva/".
std::string chosen_data_root() {
  const std::string chosen = chosen_data_folder();
  if (!chosen.starts_with('/') || !kolva::platform::directory_exists(chosen)) return "";
  const std::string root = with_slash(chosen) + "kolva";
  return kolva::platform::create_directory(root) ? root + "/" : "";
}

}  // namespace

void set_data_dir(const std::string& path) { replace(&Folders::data, with_slash(path)); }
void set_user_data_dir(const std::string& path) { replace(&Folders::user_data, with_slash(path)); }

std::string data_dir() {
  if (std::string path = locked_copy(&Folders::data); !path.empty()) return path;
  const std::string resources = kolva::platform::directory(Directory::Resource);
  return resources.empty() ? "" : resources + "data/";
}

std::string data_path(const char* name) { return data_dir() + name; }

std::string user_data_dir() {
  if (std::string path = locked_copy(&Folders::user_data); !path.empty()) return path;
  // With the variable set the chosen folder is skipped, and created() below finds the place.
  if (!is_set("KOLVA_USER_DATA_DIR")) {
    if (std::string root = chosen_data_root(); !root.empty()) return root;
  }
  return created(Directory::UserData);
}

std::string user_data_path(const std::string& name) { return user_data_dir() + name; }

std::string local_data_dir() {
  if (std::string path = locked_copy(&Folders::user_data); !path.empty()) {
    return with_folder_created(path + "local/");
  }
  // Either variable turns the chosen folder off here, so caches do not land in it while the user's
  // files are elsewhere.
  if (!is_set("KOLVA_USER_DATA_DIR") && !is_set("KOLVA_LOCAL_DATA_DIR")) {
    if (std::string root = chosen_data_root(); !root.empty()) {
      return with_folder_created(root + "local/");
    }
  }
  return created(Directory::LocalData);
}

std::string local_data_path(const std::string& name) { return local_data_dir() + name; }

// These two pass over set_user_data_dir() and the chosen folder.
std::string default_user_data_dir() { return kolva::platform::directory(Directory::UserData); }
std::string default_local_data_dir() { return kolva::platform::directory(Directory::LocalData); }

std::string chosen_data_folder() {
  std::string path;
  if (!kolva::platform::read_preference(shared_preferences_domain(), kChosenFolderKey, &path)) {
    return "";
  }
  while (path.size() > 1 && path.back() == '/') path.pop_back();
  return path;
}

bool set_chosen_data_folder(const std::string& path) {
  return kolva::platform::write_preference(shared_preferences_domain(), kChosenFolderKey, path);
}

// Asking may create the "kolva" folder, since chosen_data_root() does so.
bool chosen_data_folder_unavailable() {
  return !chosen_data_folder().empty() && chosen_data_root().empty();
}

std::string shared_preferences_domain() { return locked_copy(&Folders::domain); }

void set_data_folder_registry_key_for_test(const wchar_t* key) {
  std::string domain = key ? kolva::platform::wide_to_utf8(key) : "";
  // Both separators become dots: "Software\Kolva/Test" names the domain "Software.Kolva.Test".
  for (char& c : domain) {
    if (c == '\\' || c == '/') c = '.';
  }
  replace(&Folders::domain, domain.empty() ? kSharedDomain : domain);
}

std::string internal::user_data_dir_override() { return locked_copy(&Folders::user_data); }

}  // namespace mivora
