/*
 * Lists the dictionary and spellings files of a folder with their SHA-256 and size, and writes
 * that list as JSON. The roles fix which files are looked for and in what order; their hashes,
 * joined in that order, are hashed again into the generation. It has to run when the other files
 * are finished, since it reads them as they are on disk.
 */
#include "resources/make/manifest_writer.h"

#include "engine/spelling/pinyin_schemes.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/sha256.h"

namespace kolva::resources {

namespace {

struct Role {
  std::string name;
  std::string file;
  bool optional = false;
};

// The order counts: it is the order in the manifest and of the joined hashes, so moving a role
// changes the generation though no file has changed.
std::vector<Role> roles() {
  std::vector<Role> all = {{"pinyin_dict", "pinyin.dict.bin"},
                           {"pinyin_idx", "pinyin.dict.idx"},
                           {"pinyin_topn", "pinyin.topn.bin"},
                           {"wubi_dict", "wubi86.dict.bin"},
                           {"wubi_prefix_index", "wubi86.prefix.bin"}};
  for (const mivora::PinyinSchemeDescriptor& scheme : mivora::built_in_pinyin_schemes()) {
    all.push_back({std::string(scheme.manifest_role), std::string(scheme.spellings_file),
                   scheme.kind == mivora::PinyinSchemeKind::shuangpin});
  }
  return all;
}

}  // namespace

bool write_dictionary_manifest(const std::string& folder, std::string* error) {
  // The ordered kind of JSON keeps keys as they were put in, where the plain kind would sort them.
  nlohmann::ordered_json files = nlohmann::ordered_json::array();
  std::string all_hashes;
  for (const Role& role : roles()) {
    const std::string path = folder + "/" + role.file;
    platform::FileInfo info;
    if (!platform::get_file_info(path, &info)) {
      // An optional file that is absent leaves no trace in the list or in the generation; adding
      // it later changes both.
      if (role.optional) continue;
      *error = "missing: " + path;
      return false;
    }
    std::string hash;
    if (!platform::sha256_file_hex(path, &hash, error)) return false;
    // Contents alone go in, not names, roles or sizes.
    all_hashes += hash;
    files.push_back(
        {{"role", role.name}, {"path", role.file}, {"sha256", hash}, {"size", info.size}});
  }
  // Equal files make an equal generation.
  const nlohmann::ordered_json manifest = {
      {"schema", 1},
      {"generation", platform::sha256_hex(all_hashes).substr(0, 16)},
      {"files", files}};
  const std::string path = folder + "/dictionary_manifest.json";
  if (platform::write_file_atomically(path, manifest.dump(2) + "\n")) return true;
  *error = "cannot write " + path;
  return false;
}

}  // namespace kolva::resources
