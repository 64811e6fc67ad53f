/*
 * Turns the status of a skin into indented JSON and back, and keeps it in a file. Writing and
 * reading a file are thin layers over the two conversions, so the text form can be used without a
 * file. Errors and warnings stand in separate arrays; the error flag of a diagnostic is therefore
 * not written but set again from the array it is read from.
 */
#include "engine/skins/skin_status.h"

#include "engine/skins/skin_file.h"
#include "formats/json_nesting.h"
#include "platform/files.h"
#include "platform/json.h"

namespace mivora {
namespace {

constexpr int deepest_nesting = 32;

nlohmann::json list(const std::vector<SkinDiagnostic>& diagnostics) {
  nlohmann::json result = nlohmann::json::array();
  for (const SkinDiagnostic& d : diagnostics) {
    result.push_back({{"pointer", d.pointer}, {"zh", d.zh}, {"en", d.en}});
  }
  return result;
}

std::vector<SkinDiagnostic> read_list(const nlohmann::json& document, const char* key,
                                      bool errors) {
  std::vector<SkinDiagnostic> result;
  const auto list = document.find(key);
  if (list == document.end() || !list->is_array()) return result;
  for (const auto& entry : *list) {
    // Entries that are no objects are skipped, since value() throws on them.
    if (!entry.is_object()) continue;
    // A missing member becomes an empty string. One of another type throws, and the handler in
    // parse_skin_status_json then refuses the whole text.
    result.push_back(
        {errors, entry.value("pointer", ""), entry.value("zh", ""), entry.value("en", "")});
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
  // Invalid UTF-8 is written as replacement characters; with the default handler dump() would
  // throw.
  return document.dump(2, ' ', false, nlohmann::json::error_handler_t::replace);
}

bool write_skin_status(const std::string& path, const SkinStatus& status) {
  // A path with a null byte inside would end early wherever it is taken as a C string, and so name
  // another file.
  if (path.empty() || path.find('\0') != path.npos) return false;
  return kolva::platform::write_file_atomically(path, skin_status_json(status) + "\n");
}

bool parse_skin_status_json(const std::string& text, SkinStatus* status) {
  // Nesting is measured on the text before it is parsed, so a document that is too deep is refused
  // before a tree is built from it.
  if (!status || json_nesting(text) > deepest_nesting) return false;
  // The new status is built completely before it is assigned. A field of the wrong type throws
  // during that, so *status keeps its old content.
  try {
    const auto document = nlohmann::json::parse(text);
    if (!document.is_object()) return false;
    *status = {.id = document.value("id", ""),
               .ok = document.value("ok", false),
               .using_last_good = document.value("using_last_good", false),
               .images_disabled = document.value("images_disabled", false),
               .time = document.value("time", ""),
               .errors = read_list(document, "errors", true),
               .warnings = read_list(document, "warnings", false)};
    return true;
  } catch (const nlohmann::json::exception&) {
    return false;
  }
}

bool read_skin_status(const std::string& path, SkinStatus* status) {
  return parse_skin_status_json(read_small_file(path), status);
}

}  // namespace mivora
