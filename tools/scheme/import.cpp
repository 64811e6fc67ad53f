/*
 * Brings a scheme pack from a zip into the user's schemes in three steps, each run only when the
 * one before succeeded: unpack the known files into a staging folder, check them, and install them
 * in the folder for their kind. The steps share the manifest text, the id and the report through
 * one object that is used for a single import. A failing step leaves either an error key or
 * findings in the report. Installing builds the pack in a second staging folder first, so the
 * place where packs live changes only at the last call.
 */
#include "tools/scheme/import.h"

#include <algorithm>
#include <optional>

#include "engine/schemes/shuangpin_pack.h"
#include "formats/safe_zip.h"
#include "formats/scheme_ref.h"
#include "formats/visible_text.h"
#include "platform/files.h"
#include "platform/ordered_json.h"
#include "tools/shared/package_files.h"
#include "tools/shared/staging.h"

namespace mivora::settings::schemes {

using kolva::platform::OrderedJson;
using package_files::exists;

namespace {

// 68 MiB. It bounds the archive, the sum of its unpacked files, and each file copied on
// installing.
constexpr uint64_t kPackLimit = 71303168;  // bytes, packed and unpacked
constexpr int kHighestSuffix = 99;
constexpr size_t kLongestId = 64;
constexpr const char* kManifest = "scheme.json";
// Only these files are taken out of an archive.
constexpr const char* kPackFiles[] = {kManifest, "chars.tsv", "LICENSE.txt"};

ZipLimits pack_limits() {
  ZipLimits limits;
  limits.max_entries = 50;
  limits.max_total_size = limits.max_archive_size = kPackLimit;
  return limits;
}

// Also needed after an id was cut short: without it "abc-" and "-2" would join to "abc--2".
void trim_end(std::string* id) {
  while (!id->empty() && (id->back() == '-' || id->back() == '.')) id->pop_back();
}

// "Blue Keys.zip" is "blue-keys"; empty when no id can be made of the name.
std::string id_from_file_name(const std::string& zip) {
  const std::string name = package_files::file_name(zip);
  std::string id;
  // Without a dot rfind() gives npos and the whole name is used. Characters that do not fit are
  // dropped, not replaced, so "Köy (1).zip" becomes "ky-1".
  for (char c : name.substr(0, name.rfind('.'))) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + ('a' - 'A'));
    if (c == ' ') c = '-';
    if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '.' || c == '_') {
      id += c;
    }
  }
  trim_end(&id);
  return valid_scheme_id(id) ? id : "";
}

// Where the pack lies in the archive: at its top (""), or in its only folder. Absent when
// there is no scheme.json in that place.
std::optional<std::string> find_pack(const std::vector<ZipEntry>& files) {
  const auto has = [&](const std::string& name) {
    return std::any_of(files.begin(), files.end(),
                       [&](const ZipEntry& file) { return file.name == name; });
  };
  if (has(kManifest)) return "";
  if (files.empty()) return {};
  // With no slash in the first name, npos + 1 wraps to 0 and the folder is empty, which rules it
  // out below. For "keys/scheme.json" it is "keys/", and every other file must begin with that
  // too.
  const std::string folder = files[0].name.substr(0, files[0].name.find('/') + 1);
  const bool alone =
      !folder.empty() && std::all_of(files.begin(), files.end(), [&](const ZipEntry& file) {
        return file.name.starts_with(folder);
      });
  return alone && has(folder + kManifest) ? std::optional(folder) : std::nullopt;
}

// What else the archive might be.
const char* no_pack_key(const std::vector<ZipEntry>& files) {
  // Only noted for an offline pack, while skin.json returns at once, so a skin is recognised even
  // if one of the other names comes before it.
  const char* key = "scheme.err_not_package";
  for (const ZipEntry& file : files) {
    if (file.name == "skin.json") return "scheme.err_is_skin";
    if (file.name == "glossary.json" || file.name == "voice.json" || file.name == "manifest.json") {
      key = "scheme.err_is_offline_pack";
    }
  }
  return key;
}

// Cuts after `count` characters without splitting one. Bytes of the form 10xxxxxx continue a
// character and are not counted: with "中文abc" and 3, the fourth start is at byte 7, which leaves
// "中文a".
std::string first_characters(const std::string& text, size_t count) {
  size_t end = 0;
  for (; end < text.size(); ++end) {
    const bool starts = (static_cast<unsigned char>(text[end]) & 0xC0) != 0x80;
    if (starts && count-- == 0) break;
  }
  return text.substr(0, end);
}

// The description under another id, with the number of that id behind its names.
bool renamed_manifest(const std::string& text, const std::string& id, std::string* renamed) {
  OrderedJson manifest = OrderedJson::parse(text, nullptr, false);
  if (!manifest.is_object()) return false;
  // Relies on an id from free_id(), which ends in a dash and a number: "my-pack-2" gives " (2)".
  const std::string label = " (" + id.substr(id.rfind('-') + 1) + ")";
  manifest["id"] = id;
  const struct {
    const char* key;
    size_t limit;
  } names[] = {{"name", 40}, {"name_en", 80}};
  for (const auto& [key, limit] : names) {
    // The name is shortened to make room for the label. With " (2)" a "name" keeps at most 36 of
    // its own characters, 40 in all.
    const auto name = manifest.find(key);
    if (name == manifest.end() || !name->is_string()) continue;
    *name = first_characters(name->get<std::string>(), limit - utf8_length(label)) + label;
  }
  *renamed = kolva::platform::json_text(manifest, 2) + "\n";
  return true;
}

// Keeps references to the caller's strings, so it must not outlive the call it is made for.
class Import {
 public:
  Import(const std::string& zip, const std::string& user_schemes,
         const std::vector<std::string>& syllables)
      : zip_(zip), root_(user_schemes), syllables_(syllables), unpacked_(user_schemes) {}

  ImportResult run(Collision collision) {
    result_.ok = unpack() && check() && install(collision);
    // The result is moved out, so an object can run only once.
    return std::move(result_);
  }

 private:
  // Returns false so that a step can record its reason and end in one statement.
  bool fail(std::string key, std::vector<std::string> args = {}) {
    result_.error_key = std::move(key);
    result_.error_args = std::move(args);
    return false;
  }

  bool unpack();
  bool check();
  bool install(Collision collision);
  bool write_pack(const std::string& folder);

  const std::string& zip_;
  const std::string& root_;
  const std::vector<std::string>& syllables_;
  Staging unpacked_;
  std::string folder_id_;
  std::string manifest_text_;
  bool complete_ = false;  // all that can be checked was
  ImportResult result_;
};

bool Import::unpack() {
  if (root_.empty()) return fail("scheme.err_not_package");
  SafeZip zip;
  ZipError why;
  const auto fail_zip = [&] {
    return fail("scheme.err_zip", {why.zh.empty() ? why.en : why.zh, why.en});
  };
  if (!zip.open(zip_, pack_limits(), &why)) return fail_zip();
  uint64_t total = 0;
  // Each size is capped just above the limit before it is added. The sum of at most 50 entries
  // then cannot overflow, and one oversized entry still takes it over the limit.
  for (const ZipEntry& file : zip.files()) total += std::min(file.size, kPackLimit + 1);
  if (total > kPackLimit) {
    why = {"zip 解压后太大", "the zip is too large when extracted"};
    return fail_zip();
  }
  const std::optional<std::string> prefix = find_pack(zip.files());
  if (!prefix) return fail(no_pack_key(zip.files()));
  // "keys/" becomes "keys"; a pack at the top of the archive leaves this empty.
  folder_id_ = prefix->substr(0, prefix->find('/'));

  if (unpacked_.open() != Staging::Opened::yes) return fail("scheme.err_disk");
  zip.drop_execute_bits();
  for (const ZipEntry& file : zip.files()) {
    const std::string name = file.name.substr(std::min(prefix->size(), file.name.size()));
    if (std::find(std::begin(kPackFiles), std::end(kPackFiles), name) != std::end(kPackFiles)) {
      if (!zip.extract(file, unpacked_.folder(), *prefix, &why)) return fail_zip();
    } else if (name != ".report.json") {
      result_.ignored_files.push_back(name);
    }
  }
  // Makes the list independent of the order in the archive.
  std::sort(result_.ignored_files.begin(), result_.ignored_files.end());
  return true;
}

bool Import::check() {
  std::string error;
  if (!read_scheme_json(unpacked_.folder(), &manifest_text_, &error)) {
    SchemeReport reason;
    scheme_manager::add_read_error(error, &reason);
    // Relies on add_read_error() having put at least one issue into the report.
    return fail(reason.issues[0].code, reason.issues[0].args);
  }
  SchemeParseOptions options{SchemeOrigin::imported, folder_id_, id_from_file_name(zip_)};
  // An archive folder whose name cannot be an id is not passed on to the manifest parser.
  if (!valid_scheme_id(folder_id_)) options.folder_id.clear();
  SchemeManifest manifest;
  // No error key is set here: an empty key tells the caller to look in the report.
  if (!parse_scheme_manifest(manifest_text_, options, &manifest, &result_.report)) return false;
  result_.kind = manifest.kind;
  result_.id = manifest.id;
  return scheme_manager::check_contents(manifest, unpacked_.folder(), syllables_, &result_.report,
                                        &complete_);
}

bool Import::write_pack(const std::string& folder) {
  if (!kolva::platform::create_directory(folder)) return false;
  for (const std::string name : kPackFiles) {
    // chars.tsv is left behind for packs of another kind, even if the archive had one.
    const bool wanted = name != "chars.tsv" || result_.kind == SchemeKind::aux_code;
    if (name == kManifest) {
      // Written from memory and not copied, because a rename has changed the text since it was
      // unpacked.
      if (!kolva::platform::write_file_atomically(folder + "/" + name, manifest_text_)) {
        return false;
      }
    } else if (wanted && exists(unpacked_.folder() + "/" + name) &&
               !package_files::copy_file_beneath(unpacked_.folder(), folder, name, kPackLimit,
                                                 false)) {
      return false;
    }
  }
  // The report is stored only when every check could be made; an incomplete one is left out and
  // the pack is still installed.
  return !complete_ || scheme_manager::save_report(folder, result_.report);
}

bool Import::install(Collision collision) {
  const std::string packs = scheme_manager::kind_folder(root_, result_.kind);
  // A reference, so choosing another id below also changes the id that the caller gets.
  std::string& id = result_.id;
  Staging staging(packs);
  // Comes before the look for an existing pack, so that the answer holds for the folder after
  // settling.
  staging.settle_leftovers();
  bool taken = exists(packs + "/" + id);
  if (taken && collision == Collision::refuse) {
    result_.id_taken = true;
    return fail("scheme.import_exists", {id});
  }
  if (taken && collision == Collision::rename) {
    const std::string other = free_id(root_, result_.kind, id);
    // The same string is input and output. That works because the text is parsed in full before
    // the result is assigned.
    if (other.empty() || !renamed_manifest(manifest_text_, other, &manifest_text_)) {
      return fail("scheme.err_id_taken", {id});
    }
    id = other;
    result_.renamed = true;
    // The new id is free, so the install below must not replace anything.
    taken = false;
  }
  // The order matters: the pack is written in full inside the staging folder, and only then put in
  // its place under the id.
  if (staging.open() != Staging::Opened::yes || !write_pack(staging.folder() + "/" + id) ||
      staging.install(id, taken) != Staging::Installed::yes) {
    return fail("scheme.err_disk");
  }
  // Still true only when an existing pack was to be replaced.
  result_.replaced = taken;
  return true;
}

}  // namespace

ImportResult import_zip(const std::string& zip, const std::string& user_schemes,
                        const std::vector<std::string>& syllables, Collision collision) {
  return Import(zip, user_schemes, syllables).run(collision);
}

std::string free_id(const std::string& user_schemes, SchemeKind kind, const std::string& base) {
  const std::string packs = scheme_manager::kind_folder(user_schemes, kind);
  for (int number = 2; number <= kHighestSuffix; ++number) {
    const std::string suffix = "-" + std::to_string(number);
    // The base gives way to the suffix, so the id stays within 64 characters: a base of 64 keeps
    // 62 before "-2" and 61 before "-10".
    std::string id = base.substr(0, kLongestId - suffix.size());
    trim_end(&id);
    id += suffix;
    if (valid_scheme_id(id) && !exists(packs + "/" + id)) return id;
  }
  return "";
}

}  // namespace mivora::settings::schemes
