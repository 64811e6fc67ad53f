#pragma once

// Finds the settings application inside the input method's own folder, and opens it.

#include <string>
#include <variant>

#include "KolvaIME/app/product_identity.h"

namespace kolva {

enum class SettingsAppProblem { missing, outsideBundle, notAnApp, wrongIdentifier };
std::string description(SettingsAppProblem problem);

struct NestedSettingsApp {
  std::string path;  // of its folder, without links
  std::string executable;
  std::string bundleIdentifier;

  // Only reads. `bundlePath` is the input method's folder.
  static std::variant<NestedSettingsApp, SettingsAppProblem> locate(
      const std::string& bundlePath, const std::string& bundleIdentifier);
};

// The settings application itself raises the window of a copy that runs already.
// False when it cannot be started; the log says why.
bool openSettings(const ProductIdentity& identity, const Bundle& bundle = Bundle::main());

}  // namespace kolva
