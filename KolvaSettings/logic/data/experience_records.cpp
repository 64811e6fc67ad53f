/*
 * Finds the data folders that may hold experience records, deletes the records in them, and makes
 * the log folder on request. The two tasks ask the client for the current folder first and do the
 * disk work on a worker. folders() puts the folder in use at the front, an order that remove()
 * relies on. Deleting goes on past errors and reports the first one at the end.
 */
#include "KolvaSettings/logic/data/experience_records.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/files.h"

namespace kolva::settings::ExperienceRecords {
namespace {

constexpr const char* kLogFolder = "/logs";

// stat() follows links, so a link to a folder passes.
Result<void> requireFolder(const std::string& path) {
  struct stat info {};
  if (::stat(path.c_str(), &info) != 0) return SettingsError::systemErrno(errno, path);
  if (!S_ISDIR(info.st_mode)) return SettingsError::errnoCode(wire::NotFolder, path);
  return {};
}

Result<std::string> makeLogFolder(const DataFolderInfo& info) {
  const auto data = normalized(info.path);
  if (!data) return SettingsError::malformedReply("no data folder");
  if (const auto there = requireFolder(*data); !there) return there.error();
  const std::string logs = *data + kLogFolder;
  // EEXIST also comes up when a plain file has the name, which is why the result is checked again
  // below.
  if (::mkdir(logs.c_str(), 0700) != 0 && errno != EEXIST) {
    return SettingsError::systemErrno(errno, logs);
  }
  if (const auto there = requireFolder(logs); !there) return there.error();
  return logs;
}

}  // namespace

// Gives paths one form so that they can be compared: "/a//" becomes "/a". Relative paths, the
// empty one and the root give nothing.
std::optional<std::string> normalized(std::string path) {
  if (!path.starts_with('/')) return {};
  while (path.size() > 1 && path.ends_with('/')) path.pop_back();
  if (path == "/") return {};
  return path;
}

bool isInputLog(std::string_view fileName) {
  constexpr std::string_view kPrefix = "input-", kSuffix = ".jsonl";
  return fileName.size() >= kPrefix.size() + kSuffix.size() && fileName.starts_with(kPrefix) &&
         fileName.ends_with(kSuffix);
}

Result<Folders> folders(const DataFolderInfo& of) {
  // Files may still be on their way between folders; deleting the old folder does not count as
  // unsettled.
  if (of.lastMove.isUnsettled()) return SettingsError::errnoCode(wire::Busy, of.path);
  const auto current = normalized(of.path);
  if (!current) return SettingsError::malformedReply("no data folder");
  Folders found = {{*current}, {}};
  // Returns the path just when it is valid, new and not there; a duplicate is dropped silently.
  const auto add = [&](const std::string& path) -> std::optional<std::string> {
    const auto folder = normalized(path);
    const auto& known = found.dataFolders;
    if (!folder || std::find(known.begin(), known.end(), *folder) != known.end()) return {};
    if (!platform::directory_exists(*folder)) return folder;
    found.dataFolders.push_back(*folder);
    return {};
  };
  // The result is ignored: a missing default folder is no error, unlike a missing pointed one.
  add(of.defaultPath);
  found.unreachable = add(of.pointedPath);
  return found;
}

Result<void> removeInLogFolder(const std::string& folder) {
  std::optional<SettingsError> first;
  const auto removeOne = [&](const std::string& name) {
    const std::string path = folder + "/" + name;
    struct stat info {};
    // lstat() looks at the link itself, so a link to a folder is unlinked and a real folder is
    // skipped.
    if (::lstat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode)) return;
    // A file that is already gone counts as removed; after the first error later ones are dropped,
    // but the deleting goes on.
    if (::unlink(path.c_str()) == 0 || errno == ENOENT || first) return;
    first = SettingsError::systemErrno(errno, path);
  };
  removeOne("experience.jsonl");
  removeOne("experience.1.jsonl");
  std::vector<platform::DirectoryEntry> entries;
  int error = 0;
  // No log folder means no records, hence ENOENT is fine.
  if (!platform::list_directory(folder, &entries, &error) && error != ENOENT && !first) {
    first = SettingsError::systemErrno(error, folder);
  }
  for (const auto& entry : entries) {
    if (isInputLog(entry.name)) removeOne(entry.name);
  }
  if (first) return *first;
  return {};
}

Result<void> remove(const Folders& in) {
  std::optional<SettingsError> first;
  for (const std::string& folder : in.dataFolders) {
    // The folder in use must exist; one of the others may have vanished since folders() looked.
    auto removed = &folder == &in.dataFolders.front() ? requireFolder(folder) : Result<void>();
    if (removed) removed = removeInLogFolder(folder + kLogFolder);
    if (!removed && !first) first = removed.error();
  }
  if (first) return *first;
  // Comes last, so the reachable folders are emptied first and a real deletion error takes
  // precedence.
  if (in.unreachable) return SettingsError::recordsUnreachable(*in.unreachable);
  return {};
}

Task<Result<void>> remove(DataFolderClient asking) {
  auto query = asking.query();
  const auto info = co_await query;
  if (!info) co_return info.error();
  const auto found = folders(*info);
  if (!found) co_return found.error();
  // The worker gets its own copy of the folders.
  auto removing = on_worker([in = *found] { return remove(in); });
  const Result<void> removed = co_await removing;
  co_return removed;
}

Task<Result<std::string>> logFolder(DataFolderClient asking) {
  auto query = asking.query();
  const auto info = co_await query;
  if (!info) co_return info.error();
  auto making = on_worker([of = *info] { return makeLogFolder(of); });
  const Result<std::string> made = co_await making;
  co_return made;
}

}  // namespace kolva::settings::ExperienceRecords
