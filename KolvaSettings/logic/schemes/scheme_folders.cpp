// What the user's data say of schemes when the scheme tool doesn't answer.

#include <sys/stat.h>

#include "KolvaSettings/logic/schemes/scheme_catalog.h"
#include "formats/scheme_ref.h"
#include "formats/visible_text.h"
#include "platform/directories.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

// Upper limit for reading a manifest, 256 KiB.
constexpr uint64_t kMostBytes = 262144;
constexpr size_t kLongestName = 40;

// Not through a link.
bool isPlain(const std::string& path, mode_t type) {
  // lstat looks at the link itself, so a symbolic link matches neither S_IFDIR nor S_IFREG. This
  // concerns the last part of the path only.
  struct stat status;
  return ::lstat(path.c_str(), &status) == 0 && (status.st_mode & S_IFMT) == type;
}

// Folder and manifest must both be plain before anything is read. Whatever doesn't fit gives no
// scheme, without a reason.
std::optional<ImportedScheme> read(SchemeKind kind, const std::string& id,
                                   const std::string& folder) {
  const std::string manifest = folder + "/scheme.json";
  std::string bytes;
  if (!isPlain(folder, S_IFDIR) || !isPlain(manifest, S_IFREG) ||
      !platform::read_file(manifest, kMostBytes, &bytes)) {
    return {};
  }
  const auto value = JSONValue::parsed(bytes);
  if (!value) return {};
  const JSONValue* version = value->member("schema_version");
  const JSONValue* own = value->member("id");
  // The kind must match the folder it lies in. An id may be missing, but one that is there must
  // equal the folder's name: "bar" inside the folder "foo" is refused.
  if (!version || version->intValue() != 1 || value->text("kind") != folderName(kind) ||
      (own && value->text("id") != id)) {
    return {};
  }
  // A table of shape codes without chars.tsv is still returned, with hasData false. For a layout
  // the manifest is enough.
  ImportedScheme scheme{id, value->text("name"), value->text("name_en"),
                        kind == SchemeKind::shuangpin || isPlain(folder + "/chars.tsv", S_IFREG)};
  const size_t length = mivora::utf8_length(scheme.name);
  if (length < 1 || length > kLongestName) return {};
  return scheme;
}

}  // namespace

// The result of list_directory isn't looked at: if it yields no entries, the list is empty and no
// error is raised.
std::vector<ImportedScheme> importedSchemes(SchemeKind kind, const std::string& dataFolder) {
  const std::string folder =
      platform::with_slash(dataFolder) + "schemes/" + std::string(folderName(kind));
  std::vector<platform::DirectoryEntry> entries;
  platform::list_directory(folder, &entries);
  std::vector<ImportedScheme> schemes;
  for (const platform::DirectoryEntry& entry : entries) {
    // Checked before the name becomes part of a path and the scheme's id.
    if (!mivora::valid_scheme_id(entry.name)) continue;
    if (auto scheme = read(kind, entry.name, folder + "/" + entry.name)) {
      schemes.push_back(std::move(*scheme));
    }
  }
  return schemes;
}

// Goes by the names in the schema, not by what the folder holds, and a name counts only if both of
// its files exist.
std::set<std::string> builtInAuxTables(const std::string& folder) {
  std::set<std::string> names;
  const std::string start = platform::with_slash(folder);
  for (const std::string& name : ConfigSchema::auxSchemes()) {
    if (platform::file_exists(start + name + ".scheme.json") &&
        platform::file_exists(start + name + ".chars.tsv")) {
      names.insert(name);
    }
  }
  return names;
}

}  // namespace kolva::settings
