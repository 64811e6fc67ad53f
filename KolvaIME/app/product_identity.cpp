/*
 * Finds the folder around the running executable, parses its Info.plist and turns the entries into
 * a ProductIdentity, or into an IdentityError. Bundle::main reads the file once per process; load
 * just looks at the map it is given, so a Bundle made by hand works too.
 */
#include "KolvaIME/app/product_identity.h"

#include "platform/directories.h"
#include "platform/files.h"

namespace kolva {
namespace {

constexpr uint64_t infoPlistLimit = 1 << 20;

}  // namespace

Bundle Bundle::main() {
  static const Bundle bundle = [] {
    Bundle found;
    found.path = platform::executable_directory();
    constexpr std::string_view programs = "Contents/MacOS/";
    // "/x/K.app/Contents/MacOS/" becomes "/x/K.app/"; a directory with another ending stays whole.
    if (found.path.ends_with(programs)) found.path.resize(found.path.size() - programs.size());
    std::string xml;
    if (platform::read_file(found.path + "Contents/Info.plist", infoPlistLimit, &xml)) {
      found.info = mivora::parse_info_plist(xml);
    }
    return found;
  }();
  return bundle;
}

LoadedIdentity ProductIdentity::load(const Bundle& bundle) {
  const auto text = [&](std::string_view key) -> std::optional<std::string> {
    const auto found = bundle.info.find(key);
    // An empty value counts as a missing key.
    if (found == bundle.info.end() || found->second.empty()) return {};
    return found->second;
  };

  ProductIdentity identity;
  const std::pair<const char*, std::string ProductIdentity::*> required[] = {
      {"CFBundleIdentifier", &ProductIdentity::bundleIdentifier},
      {"InputMethodConnectionName", &ProductIdentity::connectionName},
      {"KolvaAppSupportDir", &ProductIdentity::appSupportDirectory},
      {"KolvaDataSubdir", &ProductIdentity::dataSubdirectory},
  };
  // The order of the table decides which of several missing keys is reported.
  for (auto [key, field] : required) {
    auto value = text(key);
    if (!value) return IdentityError{key};
    identity.*field = std::move(*value);
  }
  // The last resort is the identifier, which the loop above has filled by now.
  identity.displayName = text("CFBundleDisplayName")
                             .value_or(text("CFBundleName").value_or(identity.bundleIdentifier));
  identity.controlChannel = text("KolvaControlChannel");
  identity.version = text("CFBundleShortVersionString").value_or("");
  return identity;
}

std::string ProductIdentity::bundledDataDirectory(const Bundle& bundle) const {
  // Without a Resources folder the data is looked for directly under the bundle path.
  const std::string resources = bundle.path + "Contents/Resources/";
  return (platform::directory_exists(resources) ? resources : bundle.path) + dataSubdirectory + "/";
}

}  // namespace kolva
