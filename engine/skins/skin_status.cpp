#include "engine/skins/skin_status.h"

#include "platform/files.h"
#include "platform/json.h"

namespace mivora {
namespace {

nlohmann::json list(const std::vector<SkinDiagnostic>& diagnostics) {
  nlohmann::json result = nlohmann::json::array();
  for (const SkinDiagnostic& d : diagnostics) {
    result.push_back({{"pointer", d.pointer}, {"zh", d.zh}, {"en", d.en}});
  }
  return result;
}

}  // namespace

std::string skin_status_json(const SkinStatus& status) {
  const nlohmann::json document = {{"id", status.id},
                                   {"ok", status.ok},
                                   {"using_last_good", status.using_last_good},
                                   {"images_disabled", status.images_disabled},
                                   {"time", status.time},
                                   {"errors", list(status.errors)},
                                   {"warnings", list(status.warnings)}};
  return document.dump(2, ' ', false, nlohmann::json::error_handler_t::replace);
}

bool write_skin_status(const std::string& path, const SkinStatus& status) {
  if (path.empty() || path.find('\0') != path.npos) return false;
  return kolva::platform::write_file_atomically(path, skin_status_json(status) + "\n");
}

}  // namespace mivora
