#pragma once

// Installs a skin from a zip file, a folder or a skin.json among the user's own. It is
// checked first, and it is there whole or not at all.

#include <cstdint>
#include <string>
#include <vector>

#include "engine/skins/skin_load.h"
#include "tools/skin/output.h"

namespace mivora {

enum class SkinConflict : uint8_t { ask = 0, rename = 1, replace = 2 };

struct SkinImportOptions {
  std::string id;  // empty: made of the names of the zip file and its folder
  SkinConflict conflict = SkinConflict::ask;
};

struct SkinImportResult {
  bool ok = false;
  std::string id;
  std::string folder;  // ends in "/"
  bool replaced = false;
  bool id_taken = false;
  std::string suggested_id;
  std::vector<SkinDiagnostic> diagnostics;
  skin_tool::Problem problem;
  uint64_t ignored_files = 0;
};

SkinImportResult import_skin(const SkinRoots& roots, const std::string& source,
                             const SkinImportOptions& options);

}  // namespace mivora
