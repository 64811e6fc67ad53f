/*
 * Loads a shuangpin pack from its folder: finds the folder, reads scheme.json, parses the
 * manifest, compiles it and builds the resource set from the resulting bytes. A pack that fails at
 * any of these steps is replaced by the default one, with the first error kept. The pack key is a
 * text that changes with the file or the compiler version, so that two loads can be compared. The
 * helpers report failure by their return value and a message that starts with an error code.
 */
#include "engine/schemes/shuangpin_pack.h"

#include <sys/stat.h>

#include "engine/schemes/spellings_trie.h"
#include "platform/sha256.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

// The fallback of load_shuangpin_pack(). The text of scheme_load_failed_notice() names this layout
// too, so the two must change together.
constexpr char kDefaultId[] = "xiaohe_shuangpin";
constexpr char kNoReference[] = "scheme.err_field: not a scheme id";
constexpr uint64_t kSyllabaryLimit = 16777216;
// Raised whenever the compiler makes other spellings of the same pack.
constexpr char kCompilerVersion[] = "2";

// Facts of a path itself, not of what a link there points to.
struct FileStamp {
  bool is_dir = false;  // or a link to a folder
  bool is_link = false;
  uint64_t size = 0;
  int64_t mtime_ns = 0;
};

// Size and time are taken from lstat() before stat() overwrites info, so for a link they describe
// the link itself.
bool stamp_of(const std::string& path, FileStamp* stamp) {
  struct stat info;
  if (utf8_to_wide_path(path).empty() || ::lstat(path.c_str(), &info) != 0) return false;
  stamp->is_link = S_ISLNK(info.st_mode);
  stamp->size = static_cast<uint64_t>(info.st_size);
  // Seconds are widened to 64 bits before the multiplication, which would overflow a 32-bit type.
  stamp->mtime_ns = int64_t{info.st_mtim.tv_sec} * 1000000000 + info.st_mtim.tv_nsec;
  // A link whose target cannot be reached still gets a stamp; the zero mode just makes it no
  // folder.
  if (stamp->is_link && ::stat(path.c_str(), &info) != 0) info.st_mode = 0;
  stamp->is_dir = S_ISDIR(info.st_mode);
  return true;
}

// Fills the stamp of the file and returns true, or sets the error. Since is_dir also holds for a
// link to a folder, the link test comes after it and has its own message.
bool plain_file(const std::string& folder, const std::string& file, FileStamp* stamp,
                std::string* error) {
  const std::string code = "scheme.err_not_package: ";
  FileStamp folder_stamp;
  if (!stamp_of(folder, &folder_stamp) || !folder_stamp.is_dir) {
    *error = code + "no folder " + folder;
  } else if (folder_stamp.is_link) {
    *error = code + "the folder is a link";
  } else if (!stamp_of(file, stamp) || stamp->is_dir) {
    *error = code + "no scheme.json";
  } else if (stamp->is_link) {
    *error = code + "scheme.json is a link";
  } else {
    return true;
  }
  return false;
}

std::string scheme_json_path(const std::string& folder) {
  return folder + (folder.ends_with('/') ? "" : "/") + "scheme.json";
}

// Returns null with the error set when a step fails. `requested` is empty for a direct load, and
// holds the reference first asked for when this pack stands in for another.
std::shared_ptr<const PinyinResourceSet> load_one(const SchemeRef& ref, const SchemeRoots& roots,
                                                  const std::vector<std::string>& syllabary,
                                                  SpellingOrder order, const std::string& requested,
                                                  std::string* error) {
  const std::string folder = shuangpin_pack_folder(ref, roots);
  if (folder.empty()) {
    *error = kNoReference;
    return nullptr;
  }
  auto info = std::make_shared<ShuangpinPackInfo>();
  // Taken before the text is read: if the file changes in between, the stored key is the older one
  // and differs from a key made later.
  info->pack_key = shuangpin_pack_key(ref, roots);
  std::string text;
  if (!read_scheme_json(folder, &text, error)) return nullptr;

  // The origin decides how strict the compile is: an imported layout may miss syllables that a
  // built-in one must type.
  const SchemeOrigin origin = ref.imported ? SchemeOrigin::imported : SchemeOrigin::builtin;
  SchemeManifest manifest;
  SchemeReport report;
  if (!parse_scheme_manifest(text, {origin, ref.id, {}}, &manifest, &report)) {
    *error = report.summary();
    return nullptr;
  }
  // A manifest can be valid and still describe another kind of scheme, which has no shuangpin
  // layout to compile.
  if (manifest.kind != SchemeKind::shuangpin) {
    *error = "scheme.err_field: kind is not shuangpin";
    return nullptr;
  }
  ShuangpinCompiled compiled;
  if (!compile_shuangpin(manifest.shuangpin, syllabary, {origin, order}, &compiled, &report)) {
    *error = report.summary();
    return nullptr;
  }

  info->ref = ref;
  info->display_name = manifest.display_name(true);
  info->display_name_en = manifest.display_name(false);
  info->menu_name = manifest.menu_name(true);
  info->menu_name_en = manifest.menu_name(false);
  info->uses_semicolon = compiled.uses_semicolon;
  info->single_key_codes = compiled.single_key_codes;
  info->erhua_key = compiled.erhua_key;
  info->requested = requested;
  auto set = PinyinResourceSet::create_from_bytes(
      scheme_ref_string(ref), PinyinSchemeKind::shuangpin, std::move(compiled.spellings), info);
  if (!set) *error = "scheme.err_load_failed: the compiled table does not load";
  return set;
}

}  // namespace

ShuangpinLoadResult load_shuangpin_pack(std::string_view reference, const SchemeRoots& roots,
                                        const std::vector<std::string>& syllabary,
                                        SpellingOrder order) {
  ShuangpinLoadResult result;
  result.requested = reference;
  SchemeRef ref;
  if (parse_scheme_ref(reference, &ref)) {
    result.resources = load_one(ref, roots, syllabary, order, "", &result.error);
    if (result.resources) return result;
  } else {
    result.error = kNoReference;
  }
  const SchemeRef fallback{false, kDefaultId};
  // When the default pack itself has just failed, a second try would only repeat the error.
  if (ref == fallback) return result;
  std::string error;
  // The separate error text keeps the first failure in result.error, even when the fallback loads.
  // If both fail, the result reads "first; default: second".
  result.resources = load_one(fallback, roots, syllabary, order, result.requested, &error);
  result.fell_back = result.resources != nullptr;
  if (!result.resources) result.error += "; default: " + error;
  return result;
}

// Empty when the folder or its scheme.json cannot be read. The key covers the pack and the
// compiler version, but not the syllabary or the spelling order, which a caller has to track
// separately.
std::string shuangpin_pack_key(const SchemeRef& ref, const SchemeRoots& roots) {
  const std::string folder = shuangpin_pack_folder(ref, roots);
  FileStamp stamp;
  std::string text, ignored;
  if (folder.empty() || !plain_file(folder, scheme_json_path(folder), &stamp, &ignored) ||
      !read_scheme_json(folder, &text, &ignored)) {
    return {};
  }
  // The hash catches an edit that leaves size and time as they were. With version "2" the key ends
  // in "|c2".
  return scheme_ref_string(ref) + "|" + folder + "|" + std::to_string(stamp.size) + "|" +
         std::to_string(stamp.mtime_ns) + "|" + kolva::platform::sha256_hex(text) + "|c" +
         kCompilerVersion;
}

// The text is cleared first, so a failed check leaves it empty and not with an earlier content.
bool read_scheme_json(const std::string& folder, std::string* text, std::string* error) {
  text->clear();
  const std::string path = scheme_json_path(folder);
  FileStamp stamp;
  if (!plain_file(folder, path, &stamp, error)) return false;
  // A file of exactly kSchemeJsonLimit bytes still passes.
  if (stamp.size > kSchemeJsonLimit) {
    *error = "scheme.err_too_big: scheme.json " + std::to_string(stamp.size) + " bytes";
    return false;
  }
  // The limit is given again because the file may have grown since its stamp was taken.
  if (read_text_file_utf8(path, text, kSchemeJsonLimit)) return true;
  *error = "scheme.err_not_package: cannot read scheme.json";
  return false;
}

// False if either the reading or the parsing fails; an unreadable file leaves the list empty.
bool read_syllabary_file(const std::string& path, std::vector<std::string>* syllables) {
  syllables->clear();
  std::string bytes;
  return read_text_file_utf8(path, &bytes, kSyllabaryLimit) &&
         read_spellings_syllables(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(),
                                  syllables);
}

// Only the shuangpin text announces a replacement layout; the one for aux codes reports just the
// failure.
std::string scheme_load_failed_notice(bool chinese, bool aux) {
  if (aux) return chinese ? "辅助码方案读取失败" : "Aux-code scheme failed to load";
  return chinese ? "双拼方案读取失败，暂用小鹤" : "Scheme failed to load; using Xiaohe";
}

}  // namespace mivora
