/*
 * Packs a user's files into a zip archive with a JSON manifest, and reads such an archive back.
 * One table of known places decides on both sides which paths may occur, to which component each
 * belongs and what a component has to bring. Writing checks the entries, then builds manifest and
 * zip in memory before the file is written. Reading unpacks everything, compares it with the
 * manifest by size and hash, and hands over the result only if all of it fits. Both return 0 or an
 * errno value.
 */
#include "service/backup/user_backup_archive.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <map>
#include <set>

#include "formats/json_nesting.h"
#include "formats/zip.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/sha256.h"
#include "platform/system_facts.h"

namespace mivora {
namespace {

using nlohmann::json;

constexpr const char* kManifest = "manifest.json";
constexpr const char* kFormat = "kolva-user-backup";
constexpr const char* kAppVersion = "1.8.3";
constexpr uint32_t kFormatVersion = 1;
// Without the manifest, and just as many as `user_backup_places()` lists. One more place needs a
// higher limit here, or an archive that holds them all is refused.
constexpr size_t kMostEntries = 16;
constexpr uint64_t kLargestManifest = 65536;
constexpr uint64_t kLargestEntry = 64 << 20;
// Holds for the zip file itself as well as for the sum of the unpacked sizes. Two entries of 45
// MiB pass the limit for one entry, but not this one.
constexpr uint64_t kLargestArchive = 80 << 20;
constexpr size_t kLongestText = 128;
constexpr int kDeepest = 64;

// Names and bits are both stored in the manifest, so changing either makes existing archives
// unreadable.
constexpr std::pair<uint32_t, const char*> kComponentNames[] = {
    {kBackupSettings, "settings"},
    {kBackupUserLexicon, "user_lexicon"},
    {kBackupCandidateOrder, "candidate_order"},
    {kBackupLearning, "learning"},
    {kBackupDisabledEntries, "disabled_system_lexicon"},
    {kBackupDeviceSettings, "device_settings"},
    {kBackupWordLists, "word_lists"},
    {kBackupPhrases, "phrases"},
};

// Takes a single bit. A combination of bits equals no row and gives an empty name, as an unknown
// bit does.
std::string component_name(uint32_t component) {
  for (const auto& [bit, name] : kComponentNames) {
    if (bit == component) return name;
  }
  return "";
}

// Paths have to match exactly, so a path with other letter case or with "../" in it is unknown.
// The pointer leads into a static table and stays valid.
const UserBackupPlace* find_place(std::string_view path) {
  const auto& places = user_backup_places();
  const auto found =
      std::find_if(places.begin(), places.end(),
                   [path](const UserBackupPlace& place) { return place.path == path; });
  return found == places.end() ? nullptr : &*found;
}

// Whether each component brings all that belongs to it.
bool is_complete(uint32_t components, const std::set<std::string>& paths) {
  const auto& places = user_backup_places();
  // With the user lexicon chosen, both the pinyin and the wubi file have to be there: an archive
  // with one of them is refused, not half restored. Places of components that were not chosen do
  // not matter.
  return std::all_of(places.begin(), places.end(), [&](const UserBackupPlace& place) {
    return (components & place.component) == 0 || place.optional || place.retired ||
           paths.contains(place.path);
  });
}

// Adds to `summary`, which has to start empty, and leaves it half filled on failure. Retired
// places may still be read from an archive but are not written any more.
bool check_entries(const std::vector<UserBackupEntry>& entries, UserBackupSummary* summary) {
  if (entries.empty() || entries.size() > kMostEntries) return false;
  std::set<std::string> paths;
  for (const UserBackupEntry& entry : entries) {
    const UserBackupPlace* place = find_place(entry.path);
    summary->total_size += entry.data.size();
    summary->components |= entry.component;
    // The null check has to come first, as the next conditions use the place. A path given twice
    // fails at the insertion into `paths`.
    if (!place || place->retired || place->component != entry.component ||
        entry.data.size() > kLargestEntry || summary->total_size > kLargestArchive ||
        !paths.insert(entry.path).second) {
      return false;
    }
  }
  summary->entry_count = entries.size();
  return is_complete(summary->components, paths);
}

std::string utc_now() {
  // Nanoseconds become whole seconds. The text takes 20 characters and the closing zero, so it
  // fits.
  const std::tm now =
      kolva::platform::utc_time(static_cast<int64_t>(kolva::platform::unix_time_ns() / 1000000000));
  char text[32];
  std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &now);
  return text;
}

// Expects entries that passed `check_entries`: their paths are then plain ones from the table,
// which matters because `dump` throws on invalid UTF-8. Hash and size are those of the data before
// packing.
std::string manifest_text(const UserBackupSummary& summary,
                          const std::vector<UserBackupEntry>& entries) {
  json files = json::array();
  for (const UserBackupEntry& entry : entries) {
    files.push_back({{"component", component_name(entry.component)},
                     {"path", entry.path},
                     {"sha256", kolva::platform::sha256_hex(entry.data)},
                     {"size", entry.data.size()}});
  }
  // Here the components are one number with all bits, while each file carries the name of its own.
  // The reader checks both.
  const json manifest = {{"app_version", summary.app_version},
                         {"components", summary.components},
                         {"created_at_utc", summary.created_at_utc},
                         {"files", std::move(files)},
                         {"format", kFormat},
                         {"format_version", kFormatVersion}};
  return manifest.dump(2) + "\n";
}

using Files = std::map<std::string, std::string>;

// Every entry of the zip file, each one known and whole.
bool unpack(const std::string& bytes, Files* files) {
  ZipReader zip;
  // One more than the limit, for the manifest.
  if (!zip.open(bytes) || zip.entry_count() == 0 || zip.entry_count() > kMostEntries + 1) {
    return false;
  }
  uint64_t total = 0;
  for (const ZipRecord& record : zip.records()) {
    const bool is_manifest = record.name == kManifest;
    total += record.size;
    // The sizes stated in the records are checked before the entry is unpacked. A repeated name
    // has to be refused here, since the pieces below are appended and would run two entries
    // together.
    if ((!is_manifest && !find_place(record.name)) || record.is_folder() ||
        record.size > (is_manifest ? kLargestManifest : kLargestEntry) || total > kLargestArchive ||
        files->contains(record.name) || !zip.headers_match(record)) {
      return false;
    }
    std::string& data = (*files)[record.name];
    if (!zip.extract(record, [&data](const char* piece, size_t size) {
          data.append(piece, size);
          return true;
        })) {
      return false;
    }
  }
  return true;
}

// A value that is missing, not a string or longer than 128 bytes gives an empty text. Callers
// treat that as a mismatch, so a value that is too long is refused, not cut.
std::string short_text(const json& object, const char* key) {
  const auto found = object.find(key);
  if (found == object.end() || !found->is_string()) return "";
  const auto& text = found->get_ref<const std::string&>();
  return text.size() <= kLongestText ? text : "";
}

// Accepts one item of the list if the zip file holds its path, the path was not listed before, and
// component, size and hash agree.
bool read_listed_file(const json& item, Files* files, std::set<std::string>* paths,
                      UserBackupArchive* archive) {
  if (!item.is_object()) return false;
  const std::string path = short_text(item, "path");
  const UserBackupPlace* place = find_place(path);
  const auto file = files->find(path);
  // `contains` has to precede `item["size"]`, because reading a missing key of a constant JSON
  // object is undefined.
  if (!place || file == files->end() || !paths->insert(path).second ||
      short_text(item, "component") != component_name(place->component) || !item.contains("size") ||
      item["size"] != file->second.size() ||
      short_text(item, "sha256") != kolva::platform::sha256_hex(file->second)) {
    return false;
  }
  archive->summary.components |= place->component;
  // A retired file has to be intact like the others and its component still counts, but its data
  // is dropped. So there may be fewer entries than files in the list.
  if (place->retired) return true;
  archive->summary.total_size += file->second.size();
  // Moves the data out of the map, after size and hash were taken from it. The path cannot be used
  // again, as it now stands in `paths`.
  archive->entries.push_back({place->component, path, std::move(file->second)});
  return true;
}

// Takes the files by value because their data is moved into the archive. They have to include the
// manifest, since the lookup below would otherwise add an empty one.
bool read_manifest(Files files, UserBackupArchive* archive) {
  const std::string& text = files[kManifest];
  // The depth is measured on the raw text, before a JSON tree is built from it.
  if (json_nesting(text) > kDeepest) return false;
  // With exceptions off, broken JSON gives a discarded value, which is no object and so fails the
  // next check.
  const json manifest = json::parse(text, nullptr, false);
  // The count closes the gap that the single items leave: with three files and the manifest in the
  // zip, the list needs three items. As each one names a different file that exists, no file in
  // the zip can go unlisted.
  if (!manifest.is_object() || short_text(manifest, "format") != kFormat ||
      !manifest.contains("format_version") || manifest["format_version"] != kFormatVersion ||
      !manifest.contains("files") || !manifest["files"].is_array() ||
      manifest["files"].size() != files.size() - 1) {
    return false;
  }
  UserBackupSummary& summary = archive->summary;
  summary.format_version = kFormatVersion;
  summary.app_version = short_text(manifest, "app_version");
  summary.created_at_utc = short_text(manifest, "created_at_utc");
  std::set<std::string> paths;
  for (const json& item : manifest["files"]) {
    if (!read_listed_file(item, &files, &paths, archive)) return false;
  }
  summary.entry_count = archive->entries.size();
  // The stated bits have to equal those gathered from the files; a missing number counts as 0.
  const json components = manifest.value("components", json(0));
  return !summary.app_version.empty() && !summary.created_at_utc.empty() &&
         components == summary.components && is_complete(summary.components, paths);
}

}  // namespace

// Built at the first call and kept until the program ends, so pointers into it stay valid. The
// paths are part of the format: an archive with a path that is removed here is refused as a whole,
// so a place that is given up has to stay, marked as retired.
const std::vector<UserBackupPlace>& user_backup_places() {
  static const std::vector<UserBackupPlace> places = {
      {"config/settings.json", kBackupSettings},
      {"config/device.json", kBackupDeviceSettings},
      {"lexicon/user_pinyin.tsv", kBackupUserLexicon, "user_pinyin.tsv"},
      {"lexicon/user_wubi.tsv", kBackupUserLexicon, "user_wubi.tsv"},
      {"ranking/candidate_order_pinyin.tsv", kBackupCandidateOrder, "candidate_order_pinyin.tsv"},
      {"ranking/candidate_order_wubi.tsv", kBackupCandidateOrder, "candidate_order_wubi.tsv"},
      {"learning/learning_pinyin.tsv", kBackupLearning, "learning_pinyin.tsv"},
      {"learning/learning_wubi.tsv", kBackupLearning, "learning_wubi.tsv"},
      {"learning/learning_composition.tsv", kBackupLearning, nullptr, false, true},
      {"learning/learning_english.json", kBackupLearning, "learning_english.json"},
      {"learning/learning_fuzzy.txt", kBackupLearning, "learning_fuzzy.txt", true},
      {"learning/learning_typo.txt", kBackupLearning, "learning_typo.txt", true},
      {"disabled/disabled_pinyin.tsv", kBackupDisabledEntries, "disabled_pinyin.tsv"},
      {"disabled/disabled_wubi.tsv", kBackupDisabledEntries, "disabled_wubi.tsv"},
      {"wordlists/wordlists.json", kBackupWordLists},
      {"phrases/phrases.ini", kBackupPhrases},
  };
  return places;
}

// The pointer leads into `archive` and is valid only as long as its entries are not changed. Null
// if the path is absent.
const UserBackupEntry* find_backup_entry(const UserBackupArchive& archive, std::string_view path) {
  const auto found =
      std::find_if(archive.entries.begin(), archive.entries.end(),
                   [path](const UserBackupEntry& entry) { return entry.path == path; });
  return found == archive.entries.end() ? nullptr : &*found;
}

// Gives EILSEQ for an empty path or entries that do not fit the table, and otherwise EFBIG or the
// error of writing. `summary` may be null and is set only on success.
int write_user_backup_archive(const std::string& path, const std::vector<UserBackupEntry>& entries,
                              UserBackupSummary* summary) {
  UserBackupSummary written;
  if (path.empty() || !check_entries(entries, &written)) return EILSEQ;
  written.format_version = kFormatVersion;
  written.app_version = kAppVersion;
  written.created_at_utc = utc_now();
  ZipWriter zip;
  zip.add(kManifest, manifest_text(written, entries));
  for (const UserBackupEntry& entry : entries) zip.add(entry.path, entry.data);
  const std::string bytes = zip.finish();
  // The check of the entries did not count the manifest and the zip headers. A larger file could
  // be written but not read again, because the reader has the same limit.
  if (bytes.size() > kLargestArchive) return EFBIG;
  int error = 0;
  if (!kolva::platform::write_file_atomically(path, bytes, &error)) return error;
  if (summary) *summary = written;
  return 0;
}

// EINVAL means wrong arguments, EILSEQ contents that do not pass; errors of reading the file are
// handed on. The result is gathered in a local, so `archive` keeps its old contents on failure.
int read_user_backup_archive(const std::string& path, UserBackupArchive* archive) {
  if (path.empty() || !archive) return EINVAL;
  std::string bytes;
  int error = 0;
  if (!kolva::platform::read_file(path, kLargestArchive, &bytes, &error)) return error;
  Files files;
  UserBackupArchive read;
  // The order matters: unpacking fills `files`, and the manifest has to be found there before
  // `read_manifest` takes the map over.
  if (!unpack(bytes, &files) || !files.contains(kManifest) ||
      !read_manifest(std::move(files), &read)) {
    return EILSEQ;
  }
  *archive = std::move(read);
  return 0;
}

}  // namespace mivora
