/*
 * Works out from the path of the running program which application bundle it lies in, and from the
 * bundle's Info.plist which folders the input method uses. read_application gives an Application,
 * which set_directories turns into the engine's settings, asking user_data_folder when the user
 * named no folder. What cannot be found stays empty, and the steps after it then leave the
 * engine's own choice alone.
 */
#include "tools/shared/application.h"

#include <unistd.h>

#include <cstdlib>
#include <string_view>

#include "formats/info_plist.h"
#include "platform/data_folders.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/preferences.h"

namespace mivora::mac_helper {
namespace {

constexpr uint64_t kInfoLimit = 1 << 20;
// In bytes. A longer value counts as not there; it is not cut.
constexpr size_t kLongestValue = 1023;

// The text, when it names something directly in a folder.
std::string component(const std::string& text) {
  const bool leads_elsewhere = text == "." || text == ".." || text.find('/') != text.npos;
  return leads_elsewhere ? "" : text;
}

// Creating a file in a folder takes the right to write and the right to enter, so both are asked
// for.
bool usable_folder(const std::string& path) {
  return path.starts_with('/') && kolva::platform::directory_exists(path) &&
         ::access(path.c_str(), W_OK | X_OK) == 0;
}

}  // namespace

Application read_application() {
  return application_around(kolva::platform::executable_directory());
}

Application application_around(const std::string& program_folder) {
  Application application;
  for (const std::string_view place : {".app/Contents/Helpers/", ".app/Contents/MacOS/"}) {
    // The length must be greater, so that something stands before ".app":
    // "/A/K.app/Contents/Helpers/" gives "/A/K.app/".
    if (program_folder.size() <= place.size() || !program_folder.ends_with(place)) continue;
    application.bundle_path =
        program_folder.substr(0, program_folder.size() - place.size()) + ".app/";
  }
  std::string xml;
  if (application.bundle_path.empty() ||
      !kolva::platform::read_file(application.bundle_path + "Contents/Info.plist", kInfoLimit,
                                  &xml)) {
    return application;
  }
  const InfoPlist info = parse_info_plist(xml);
  const auto text = [&](std::string_view key) {
    const auto found = info.find(key);
    return found == info.end() || found->second.size() > kLongestValue ? "" : found->second;
  };
  application.bundle_identifier = text("CFBundleIdentifier");
  application.app_support_name = component(text("KolvaAppSupportDir"));
  application.data_subdir = component(text("KolvaDataSubdir"));
  application.control_channel = text("KolvaControlChannel");
  return application;
}

std::string user_data_folder(const Application& application) {
  const std::string& name = application.app_support_name;
  if (name.empty() || application.bundle_identifier.empty()) return "";
  // Earlier versions kept it in the shared domain.
  for (const std::string& domain : {application.bundle_identifier, shared_preferences_domain()}) {
    std::string moved_to;
    if (!kolva::platform::read_preference(domain, "UserDataFolder." + name, &moved_to)) continue;
    if (usable_folder(moved_to)) return moved_to;
    // The first domain that has an entry decides. If its folder is unusable, the usual place is
    // taken, not the entry of the next domain.
    break;
  }
  const std::string home = kolva::platform::home_directory();
  // A home of "" or "/" is no user's home, so no folder is made up from it.
  return home.size() <= 1 ? "" : home + "Library/Application Support/" + name;
}

void set_directories(const Application& application, std::string data_dir,
                     std::string user_data_dir) {
  if (data_dir.empty() && !application.bundle_path.empty() && !application.data_subdir.empty()) {
    data_dir = application.bundle_path + "Contents/Resources/" + application.data_subdir;
  }
  if (!data_dir.empty()) set_data_dir(data_dir);

  // A value in the environment ranks below the command line and above the preferences. It is not
  // passed on here; set_user_data_dir is just not called.
  const char* from_environment = std::getenv("KOLVA_USER_DATA_DIR");
  if (user_data_dir.empty() && (!from_environment || !*from_environment)) {
    user_data_dir = user_data_folder(application);
  }
  if (!user_data_dir.empty()) set_user_data_dir(user_data_dir);
}

}  // namespace mivora::mac_helper
