/*
 * Packs an installed scheme into a zip. The files are read one by one within their size limits and
 * gathered in memory, and the target is written only at the end, so a failure before that leaves
 * an existing file alone.
 */
#include "formats/scheme_ref.h"
#include "formats/zip.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/folder_walk.h"
#include "tools/scheme/import.h"

namespace mivora::settings::schemes {

bool export_zip(const scheme_manager::Entry& entry, const std::string& zip,
                std::string* error_key) {
  struct File {
    std::string name;
    uint64_t limit;
    bool needed;
  };
  const bool codes = entry.kind == SchemeKind::aux_code;
  std::vector<File> files = {{"scheme.json", kSchemeJsonLimit, true}};
  if (codes) files.push_back({"chars.tsv", 64 << 20, true});
  files.push_back({"LICENSE.txt", 1 << 20, false});
  *error_key = "scheme.err_nothing_to_export";
  // Both early refusals, and a missing needed file further down, return with the key set just
  // above.
  if (!entry.exportable || entry.folder.empty()) return false;
  ZipWriter archive;
  for (const auto& [name, limit, needed] : files) {
    // Built-in code packs have file names made from their id; inside the zip they get the plain
    // names again.
    const bool flat = entry.builtin && codes;
    const std::string path = kolva::platform::with_slash(entry.folder) +
                             (flat ? flat_scheme_file_name(entry.id, name) : name);
    if (!kolva::platform::file_exists(path)) {
      if (needed) return false;
      continue;
    }
    std::string data;
    if (!kolva::platform::read_regular_file(path, limit, &data)) {
      *error_key = "scheme.err_export_write";
      return false;
    }
    // One folder named after the id, a layout that find_pack() accepts on import.
    archive.add(entry.id + "/" + name, data);
  }
  if (!kolva::platform::write_file_atomically(zip, archive.finish())) {
    *error_key = "scheme.err_export_write";
    return false;
  }
  error_key->clear();
  return true;
}

}  // namespace mivora::settings::schemes
