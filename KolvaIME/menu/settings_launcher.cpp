/*
 * Finds the settings program inside the input method's own bundle and starts it. locate checks the
 * folder, the resolved path, the property list, the executable and last the identifier, and
 * returns the first problem it meets. openSettings logs that problem or a failed start and returns
 * false.
 */
#include "KolvaIME/menu/settings_launcher.h"

#include <unistd.h>

#include <filesystem>

#include "KolvaIME/app/log.h"
#include "desktop/open.h"
#include "formats/info_plist.h"
#include "platform/files.h"

namespace kolva {
namespace fs = std::filesystem;

namespace {

constexpr uint64_t largestInfoPlist = 1 << 20;

}  // namespace

std::string description(SettingsAppProblem problem) {
  switch (problem) {
    case SettingsAppProblem::missing:
      return "missing";
    case SettingsAppProblem::outsideBundle:
      return "outside the bundle";
    case SettingsAppProblem::notAnApp:
      return "not an application";
    case SettingsAppProblem::wrongIdentifier:
      return "wrong bundle identifier";
  }
  return {};
}

std::variant<NestedSettingsApp, SettingsAppProblem> NestedSettingsApp::locate(
    const std::string& bundlePath, const std::string& bundleIdentifier) {
  using enum SettingsAppProblem;
  std::error_code error;
  const fs::path candidate = fs::path(bundlePath) / "Contents/Helpers/KolvaSettings.app";
  // With an empty identifier the name expected below would shrink to ".settings".
  if (bundleIdentifier.empty() || !fs::is_directory(candidate, error)) return missing;

  // A link must not lead to a program that did not come with us.
  const fs::path root = fs::canonical(bundlePath, error);
  if (error) return missing;
  const fs::path target = fs::canonical(candidate, error);
  if (error) return missing;
  // The slash matters: without it KolvaIME.app.other would count as inside KolvaIME.app. Both
  // paths are canonical, so a link on the way to the bundle itself does no harm.
  if (!target.string().starts_with(root.string() + "/")) return outsideBundle;

  std::string xml;
  if (!platform::read_file(target / "Contents/Info.plist", largestInfoPlist, &xml)) return notAnApp;
  const mivora::InfoPlist info = mivora::parse_info_plist(xml);
  const auto value = [&](const char* key) {
    const auto found = info.find(key);
    // A missing key reads as empty, which fails the comparisons below.
    return found == info.end() ? std::string() : found->second;
  };
  const std::string name = value("CFBundleExecutable");
  // The name has to be a plain file name; one like "../x" would point out of the MacOS folder.
  if (value("CFBundlePackageType") != "APPL" || name.empty() || name.find('/') != name.npos) {
    return notAnApp;
  }
  const fs::path executable = target / "Contents/MacOS" / name;
  // Being a file is not enough, this user must also be allowed to execute it.
  if (!fs::is_regular_file(executable, error) || ::access(executable.c_str(), X_OK) != 0) {
    return notAnApp;
  }
  // For org.kolva the program must call itself org.kolva.settings.
  const std::string expected = bundleIdentifier + ".settings";
  if (value("CFBundleIdentifier") != expected) return wrongIdentifier;
  return NestedSettingsApp{target, executable, expected};
}

bool openSettings(const ProductIdentity& identity, const Bundle& bundle) {
  const auto located = NestedSettingsApp::locate(bundle.path, identity.bundleIdentifier);
  if (const auto* problem = std::get_if<SettingsAppProblem>(&located)) {
    Log::error("the settings program cannot be opened", description(*problem));
    return false;
  }
  if (desktop::startProgram(std::get<NestedSettingsApp>(located).executable)) return true;
  Log::error("the settings program did not open");
  return false;
}

}  // namespace kolva
