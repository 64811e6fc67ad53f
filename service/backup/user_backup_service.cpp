/*
 * Answers backup requests from the control channel. A request is decoded, its path is checked, and
 * then an inspect, an export or an import runs; the errno value it yields is turned into a wire
 * number for the answer. An export gathers entries in memory from the settings, the plain user
 * files, the word lists and the phrases, and writes the archive last, so a failed snapshot writes
 * none. An import goes the other way: it reads the archive, narrows the request to what is held,
 * checks it, submits the settings and then merges the rest.
 */
#include "service/backup/user_backup_service.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "engine/config/config.h"
#include "formats/json_nesting.h"
#include "platform/data_folders.h"
#include "platform/encodings.h"
#include "platform/json.h"
#include "platform/volumes.h"
#include "platform/wire_errno.h"
#include "service/backup/word_list_backup.h"
#include "service/phrase_service.h"
#include "service/word_list_store.h"

namespace mivora {
namespace {

using nlohmann::json;
namespace fs = std::filesystem;

// Counted on the raw text before it is parsed. Later steps such as merge_patch and dump recurse
// once per level, so very deep input could exhaust the stack.
constexpr int kDeepestSettings = 64;
// In bytes, so 1 MiB. It only decides whether a failed import reports ENOSPC or EIO.
constexpr uint64_t kFullDisk = 1 << 20;  // less than this is as good as nothing
// Top-level members of the settings. Export splits along this list and import filters by it, so
// both sides change together.
constexpr const char* kDeviceMembers[] = {"diagnostics", "privacy"};
constexpr const char* kSettingsPath = "config/settings.json";
constexpr const char* kDevicePath = "config/device.json";
constexpr const char* kWordListsPath = "wordlists/wordlists.json";
constexpr const char* kPhrasesPath = "phrases/phrases.ini";

// Moves what belongs to this machine out of the settings.
json take_device_settings(json* settings) {
  json device = json::object();
  for (const char* name : kDeviceMembers) {
    // A missing member is skipped, so the result may be an empty object, but it is an object in
    // any case.
    if (!settings->contains(name)) continue;
    device[name] = std::move((*settings)[name]);
    // The moved-from value would stay behind as null, and merge_patch reads null as an order to
    // delete.
    settings->erase(name);
  }
  return device;
}

// Our own files are no place for a backup, whatever they are called.
bool is_users_own_file(const std::string& path) {
  std::error_code error;
  const fs::path target = fs::weakly_canonical(fs::absolute(path, error), error);
  // A path that cannot be resolved counts as the user's own, so the export is refused.
  if (error || target.empty()) return true;
  const fs::path folder = fs::weakly_canonical(user_data_dir(), error);
  // A target that does not exist yet is allowed even inside the folder, since nothing gets
  // overwritten.
  if (error || !fs::exists(target, error)) return false;
  const fs::path below = target.lexically_relative(folder);
  // With the folder /u/data, the target /u/data/phrases/a.ini becomes phrases/a.ini and is
  // refused, while /u/other.zip becomes ../other.zip and is allowed.
  return !below.empty() && *below.begin() != "..";
}

bool parse_settings(const UserBackupArchive& archive, const char* path, json* settings) {
  const UserBackupEntry* entry = find_backup_entry(archive, path);
  if (!entry || json_nesting(entry->data) > kDeepestSettings) return false;
  *settings = json::parse(entry->data, nullptr, false);
  // A failed parse gives a discarded value instead of an exception, and that is no object either.
  return settings->is_object();
}

// Builds one patch out of the chosen settings entries and tries it out. False means that an entry
// is missing, malformed or not accepted as configuration.
bool make_config_patch(const UserBackupArchive& archive, uint32_t components, json* patch) {
  *patch = json::object();
  json settings;
  if ((components & kBackupSettings) != 0) {
    if (!parse_settings(archive, kSettingsPath, &settings)) return false;
    // The result is dropped on purpose: device members found in settings.json must not slip in
    // when only the settings were asked for.
    take_device_settings(&settings);
    patch->merge_patch(settings);
  }
  if ((components & kBackupDeviceSettings) != 0) {
    if (!parse_settings(archive, kDevicePath, &settings)) return false;
    // The reverse filter: only the device members are taken, and anything else in device.json is
    // ignored.
    patch->merge_patch(take_device_settings(&settings));
  }
  // A trial on a throwaway Config, over the defaults; the live settings are not touched here.
  Config config;
  return config.load(data_path("default.json")) && config.load_user_json(patch->dump());
}

// The pointer reaches into the archive and is valid only as long as that lives. Null means not
// asked for or not there.
const std::string* data_of(const UserBackupArchive& archive, uint32_t components,
                           UserBackupComponent component, const char* path) {
  const UserBackupEntry* entry = find_backup_entry(archive, path);
  return (components & component) != 0 && entry ? &entry->data : nullptr;
}

}  // namespace

bool UserBackupService::handle_request(const std::string& request, std::string* answer) {
  UserBackupControlRequest read;
  if (!answer || !decode_user_backup_request(request, &read)) return false;
  UserBackupControlResult result;
  result.operation = read.operation;
  std::wstring unused;
  // Stays in place when the path fails the check below, so such a request still gets an answer.
  int error = EILSEQ;
  // A NUL inside the path would cut it short in C calls, and another file than the checked one
  // would be opened.
  if (kolva::platform::utf8_to_wide_strict(read.path, &unused) &&
      read.path.find('\0') == std::string::npos) {
    if (read.operation == UserBackupOperation::inspect) {
      UserBackupArchive archive;
      error = read_user_backup_archive(read.path, &archive);
      result.summary = archive.summary;
    } else if (read.operation == UserBackupOperation::export_) {
      error = is_users_own_file(read.path)
                  ? EACCES
                  : export_backup(read.path, read.components, &result.summary);
    } else {
      error = import_backup(read, &result);
    }
  }
  result.succeeded = error == 0;
  result.error_code = static_cast<uint32_t>(kolva::platform::wire_errno(error));
  return encode_user_backup_result(result, answer);
}

int UserBackupService::export_backup(const std::string& path, uint32_t components,
                                     UserBackupSummary* summary) {
  std::vector<UserBackupEntry> entries;
  if ((components & (kBackupSettings | kBackupDeviceSettings)) != 0) {
    std::string text;
    uint64_t error = 0;
    if (!settings_.snapshot_user_config(&text, &error)) {
      // A failure may come without a code; passing on 0 would report success.
      return error == 0 ? EILSEQ : static_cast<int>(error);
    }
    json settings = json::parse(text, nullptr, false);
    if (!settings.is_object()) return EILSEQ;
    const json device = take_device_settings(&settings);
    // Invalid UTF-8 is replaced while dumping, because the default handler would throw.
    const auto add = [&](UserBackupComponent component, const char* place, const json& value) {
      if ((components & component) != 0) {
        entries.push_back(
            {component, place, value.dump(4, ' ', false, json::error_handler_t::replace) + "\n"});
      }
    };
    add(kBackupSettings, kSettingsPath, settings);
    add(kBackupDeviceSettings, kDevicePath, device);
  }

  // The names are collected first so that one snapshot call covers all the files.
  std::vector<std::string> names;
  for (const UserBackupPlace& place : user_backup_places()) {
    if (place.file && (components & place.component) != 0) names.emplace_back(place.file);
  }
  UserData::Files files;
  if (!names.empty() && !user_data_.snapshot_user_data(names, &files)) return EIO;
  for (const UserBackupPlace& place : user_backup_places()) {
    if (!place.file || (components & place.component) == 0) continue;
    const auto file = files.find(place.file);
    if (file == files.end()) return EILSEQ;
    // An empty file that is not optional still gets its entry.
    if (!place.optional || !file->second.empty()) {
      entries.push_back({place.component, place.path, std::move(file->second)});
    }
  }
  // True also when the component was not asked for or has no text; only a failed snapshot is
  // false. The archive can therefore lack lists or phrases that were requested.
  const auto add_text = [&](UserBackupComponent component, const char* place, auto snapshot) {
    if ((components & component) == 0) return true;
    std::string text;
    if (!snapshot(&text)) return false;
    if (!text.empty()) entries.push_back({component, place, std::move(text)});
    return true;
  };
  if (!add_text(kBackupWordLists, kWordListsPath, snapshot_word_lists) ||
      !add_text(kBackupPhrases, kPhrasesPath, snapshot_custom_phrases)) {
    return EIO;
  }
  return write_user_backup_archive(path, entries, summary);
}

int UserBackupService::import_backup(const UserBackupControlRequest& request,
                                     UserBackupControlResult* result) {
  UserBackupArchive archive;
  if (const int error = read_user_backup_archive(request.path, &archive)) return error;
  result->summary = archive.summary;
  const uint32_t held = archive.summary.components;
  // Lists and phrases that the archive lacks are dropped silently, anything else missing is an
  // error. With 0x5F held, a request for 0xDF becomes 0x5F and goes on, while 0x20 stays 0x20 and
  // ends in ENOENT.
  const uint32_t components = request.components & (held | ~(kBackupWordLists | kBackupPhrases));
  if ((components & ~held) != 0) return ENOENT;

  // All is checked before anything changes.
  UserData::Files files;
  // Places without an entry are passed over, as export leaves out optional files that are empty.
  for (const UserBackupPlace& place : user_backup_places()) {
    const UserBackupEntry* entry = find_backup_entry(archive, place.path);
    if (place.file && (components & place.component) != 0 && entry) {
      files[place.file] = entry->data;
    }
  }
  const std::string* lists = data_of(archive, components, kBackupWordLists, kWordListsPath);
  const std::string* phrases = data_of(archive, components, kBackupPhrases, kPhrasesPath);
  json patch;
  if (!make_config_patch(archive, components, &patch) || !user_data_.validate_user_data(files) ||
      (lists && !validate_word_lists_backup(*lists)) ||
      (phrases && !validate_custom_phrases_backup(*phrases))) {
    return EILSEQ;
  }

  // The settings go first: if they are refused, no user data has been changed yet. The patch is
  // empty when no settings component was chosen.
  if (!patch.empty()) {
    uint64_t error = 0;
    std::string unused;
    if (!settings_.submit(UserConfigMutationKind::Patch, patch.dump(), &unused, &error)) {
      return error == 0 ? EILSEQ : static_cast<int>(error);
    }
    // Counts top-level members, so {"page_size":7,"privacy":{}} adds 2.
    result->imported_count += patch.size();
  }
  // From here on a failure does not stop the import. The merge calls stand left of the && so that
  // they run even after an earlier part failed.
  bool written = true;
  if (!files.empty()) {
    uint64_t added = 0;
    written = user_data_.merge_user_data(files, &added, &result->skipped_count);
    result->imported_count += added;
  }
  if (lists) {
    written = merge_word_lists_backup(user_data_, *lists, &result->imported_count,
                                      &result->skipped_count) &&
              written;
  }
  if (phrases) {
    uint32_t added = 0;
    written = merge_custom_phrases_backup(*phrases, &added) && written;
    result->imported_count += added;
  }
  if (written) return 0;
  // The merges only say that something failed, so the free space has to tell the likely reason.
  return kolva::platform::free_bytes(user_data_dir()) < kFullDisk ? ENOSPC : EIO;
}

}  // namespace mivora
