#pragma once

// Who this program is, as the Info.plist of its application folder says.

#include <optional>
#include <string>
#include <variant>

#include "formats/info_plist.h"

namespace kolva {

// An application folder, "KolvaIME.app".
struct Bundle {
  std::string path;  // ends in "/"
  mivora::InfoPlist info;

  // The one that the running program lies in; without an Info.plist its `info` is
  // empty.
  static Bundle main();
};

struct IdentityError {
  std::string missingKey;

  std::string description() const { return "Info.plist key " + missingKey + " is missing"; }
};

struct ProductIdentity {
  std::string bundleIdentifier;
  std::string connectionName;
  std::string appSupportDirectory;  // the name of the user data folder
  std::string dataSubdirectory;     // the name of the read-only data folder
  std::string displayName;
  std::optional<std::string> controlChannel = {};
  std::string version = {};

  static std::variant<ProductIdentity, IdentityError> load(const Bundle& bundle = Bundle::main());

  // The read-only data folder; ends in "/".
  std::string bundledDataDirectory(const Bundle& bundle = Bundle::main()) const;
};

using LoadedIdentity = std::variant<ProductIdentity, IdentityError>;

}  // namespace kolva
