#pragma once

// Skins on disk: folders that hold a skin.json, the user's own and those that came
// with the program. Nothing here throws; what is wrong with a skin is told in
// diagnostics for its author.

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/skins/skin_package.h"

namespace mivora {

// Each ends in "/", or is empty when there is none.
struct SkinRoots {
  std::string user;  // hides a built-in skin of the same id
  std::string builtin;
};

struct SkinLoadOptions {
  // Empty: the system is asked.
  std::function<bool(const std::string& family)> font_installed = {};
  // Checks the whole of each picture, else only its header.
  bool check_picture_contents = false;
};

struct SkinLoadResult {
  std::shared_ptr<const SkinPackage> package;  // null after an error
  std::vector<SkinDiagnostic> diagnostics;
};

SkinRoots default_skin_roots();
// Ends in "/"; empty when there is no such skin.
std::string find_skin_folder(const SkinRoots& roots, const std::string& id);
SkinLoadResult load_skin_folder(const std::string& folder, const SkinLoadOptions& options = {});
SkinLoadResult load_skin(const SkinRoots& roots, const std::string& id,
                         const SkinLoadOptions& options = {});
// In byte order, each once.
std::vector<std::string> list_skin_ids(const SkinRoots& roots);

}  // namespace mivora
