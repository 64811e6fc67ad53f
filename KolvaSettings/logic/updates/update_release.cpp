/*
 * Reads an announced release out of JSON, remembers skipped and pending versions in a small state
 * file, and keeps the download folder in order. `parse` returns a release only when its fields
 * agree with each other; the names it compares with come from `fileName`, `tag` and `path`, so
 * those three define what an announcement must look like. `prepare` runs before a download and
 * uses `clean` to drop other versions, while `cleanInstalled` goes by version number.
 */
#include "KolvaSettings/logic/updates/update_release.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "KolvaSettings/logic/packs/pack_files.h"
#include "KolvaSettings/logic/packs/release_version.h"
#include "KolvaSettings/logic/state/json_value.h"
#include "platform/directories.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

constexpr std::string_view packageEnding = ".deb";
constexpr std::string_view partEnding = ".part";
constexpr size_t largestState = 65'536;

// Of its own: a link isn't.
bool isPlainFile(const std::string& path) {
  // `lstat` looks at the link itself where `stat` would follow it. A path that doesn't exist fails
  // the call and counts as not plain.
  struct stat info {};
  return ::lstat(path.c_str(), &info) == 0 && S_ISREG(info.st_mode);
}

void removePlainFile(const std::string& path) {
  if (isPlainFile(path)) ::unlink(path.c_str());
}

}  // namespace

std::string UpdateRelease::fileName(const std::string& product, const std::string& version) {
  return product + "-v" + version + std::string(packageEnding);
}

std::string UpdateRelease::tag() const { return "linux-v" + version; }
std::string UpdateRelease::path() const { return tag() + "/" + file; }

std::optional<UpdateRelease> UpdateRelease::parse(std::string_view bytes, const std::string& base,
                                                  const std::string& product) {
  const auto document = JSONValue::parsed(bytes);
  if (!document) return {};
  UpdateRelease release;
  release.version = document->text("version");
  release.file = document->text("file");
  release.sha256 = document->text("sha256");
  release.published = document->text("published");
  const JSONValue* size = document->member("size");
  // 0 and 7.0 are both refused. The lower bound comes before the cast, which would turn a negative
  // number into a huge size.
  if (!size || !size->isInt() || *size->intValue() < 1) return {};
  release.size = static_cast<uint64_t>(*size->intValue());
  if (const JSONValue* notes = document->member("notes"); notes && notes->isObject()) {
    for (const auto& [language, text] : *notes->objectValue()) {
      // A note that isn't text is dropped without refusing the release.
      if (text.stringValue()) release.notes.emplace(language, *text.stringValue());
    }
  }
  // The file name and address are rebuilt and compared: version 2.1.0 of Kolva needs `base` +
  // "linux-v2.1.0/Kolva-v2.1.0.deb". Nothing is put between the two, so `base` must end in a
  // slash.
  if (!ReleaseVersion::isRelease(release.version) || !PackManifests::isSafeName(product) ||
      release.file != fileName(product, release.version) ||
      !PackManifests::isSafeName(release.file) || !PackManifests::isDigest(release.sha256) ||
      document->text("url") != base + release.path()) {
    return {};
  }
  return release;
}

std::string UpdateRelease::notesFor(const std::string& language) const {
  for (const std::string& wanted : {language, std::string("en-US")}) {
    const auto found = notes.find(wanted);
    if (found != notes.end() && !found->second.empty()) return found->second;
  }
  // The map is sorted, so this takes the first language by code that has a text.
  const auto any = std::find_if(notes.begin(), notes.end(),
                                [](const auto& entry) { return !entry.second.empty(); });
  return any == notes.end() ? "" : any->second;
}

std::optional<UpdateFolders> UpdateFolders::standard(const std::string& bundleIdentifier) {
  const std::string home = platform::home_directory();
  if (home.empty() || !PackManifests::isSafeName(bundleIdentifier)) return {};
  return UpdateFolders{
      home + "Library/Application Support/" + bundleIdentifier + "/update-state.json",
      home + "Library/Caches/" + bundleIdentifier + "/updates"};
}

UpdateState UpdateFolders::readState() const {
  const auto bytes = PackFiles::readSmall(stateFile, largestState);
  const auto state = bytes && *bytes ? JSONValue::parsed(**bytes) : std::nullopt;
  if (!state) return {};
  return {state->text("skipped_version"), state->text("pending_version")};
}

bool UpdateFolders::writeState(const UpdateState& state) const {
  JSONValue::Object members;
  // Empty versions are left out, so an empty state is written as "{}". The whole file is replaced:
  // a caller that changes one version must pass the other along.
  if (!state.skipped.empty()) members["skipped_version"] = state.skipped;
  if (!state.pending.empty()) members["pending_version"] = state.pending;
  return platform::create_directories(std::filesystem::path(stateFile).parent_path()) &&
         PackFiles::writeAtomically(JSONValue(std::move(members)).serialized(), stateFile);
}

PackResult<std::string> UpdateFolders::prepare(const UpdateRelease& release,
                                               const std::string& product,
                                               std::stop_token stop) const {
  // Set beforehand, so that a failure that leaves `errno` alone isn't reported with an older,
  // unrelated error.
  errno = EIO;
  if (!platform::create_directories(downloads)) return PackError::lastDisk();
  clean(product, release.file);
  const std::string package = downloads + "/" + release.file;
  if (isPlainFile(package)) {
    const auto isWhole = PackFiles::matches(package, release.packFile(), std::move(stop));
    // A check that couldn't be finished is passed on and leaves the file; only a definite mismatch
    // removes it.
    if (!isWhole) return isWhole.error();
    if (!*isWhole) (void)PackFiles::remove(package);
  } else {
    (void)PackFiles::remove(package);
  }
  const std::string part = package + std::string(partEnding);
  // A plain part file stays, so that a broken download can go on from it.
  if (!isPlainFile(part)) (void)PackFiles::remove(part);
  return package;
}

void UpdateFolders::clean(const std::string& product, const std::string& keeping) const {
  for (const std::string& name : PackFiles::names(downloads)) {
    const bool isKept =
        !keeping.empty() && (name == keeping || name == keeping + std::string(partEnding));
    // The ending isn't looked at, so "Kolva-vx.deb" goes as well.
    if (name.starts_with(product + "-v") && !isKept) removePlainFile(downloads + "/" + name);
  }
}

void UpdateFolders::cleanInstalled(const std::string& product, const std::string& current) const {
  const std::string start = product + "-v";
  for (const std::string& name : PackFiles::names(downloads)) {
    std::string_view version = name;
    if (version.ends_with(partEnding)) version.remove_suffix(partEnding.size());
    // The length check skips "Kolva-v.deb", which has no version between start and ending.
    if (!version.starts_with(start) || !version.ends_with(packageEnding) ||
        version.size() <= start.size() + packageEnding.size()) {
      continue;
    }
    version.remove_prefix(start.size());
    version.remove_suffix(packageEnding.size());
    // A version that can't be compared counts as newer and stays; an equal one gives 0 and goes.
    if (ReleaseVersion::compare(version, current).value_or(1) <= 0) {
      removePlainFile(downloads + "/" + name);
    }
  }
}

}  // namespace kolva::settings
