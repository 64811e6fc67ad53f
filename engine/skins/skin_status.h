#pragma once

// What became of the chosen skin, for the settings application and authors of
// skins: the file skin_status.json in the local data folder.

#include <string>
#include <vector>

#include "engine/skins/skin_package.h"

namespace mivora {

inline constexpr const char* kSkinStatusName = "skin_status.json";

struct SkinStatus {
  std::string id;                // empty: no skin is chosen
  bool ok = false;               // nothing went wrong
  bool using_last_good = false;  // the version loaded before stays in use
  bool images_disabled = false;
  std::string time;  // local, "2026-12-23T18:00:00"
  std::vector<SkinDiagnostic> errors;
  std::vector<SkinDiagnostic> warnings;
};

std::string skin_status_json(const SkinStatus& status);
bool write_skin_status(const std::string& path, const SkinStatus& status);

// `status` is changed only on success.
bool parse_skin_status_json(const std::string& text, SkinStatus* status);
bool read_skin_status(const std::string& path, SkinStatus* status);

}  // namespace mivora
