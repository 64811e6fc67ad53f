/*
 * Carries backups between the user's files and the staging area, and leads the user through an
 * import with prompts. An export flushes the settings, has the archive written into a staging slot
 * and delivers it to the chosen path. An import stages a copy, has it inspected and keeps it in
 * pending_ until restore takes it or it is discarded. While isBusy_ is set, further exports and
 * imports are turned away. Each task holds a shared_ptr to the controller, so it stays alive
 * across the waits.
 */
#include "KolvaSettings/logic/data/backup_controller.h"

#include <sys/stat.h>

#include <ctime>
#include <filesystem>

#include "KolvaSettings/logic/settings/config_schema.h"
#include "KolvaSettings/logic/texts/user_file_messages.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

using Prompt = BackupController::Prompt;
using Kind = Prompt::Kind;

std::string folderOf(const std::string& path) { return std::filesystem::path(path).parent_path(); }

// Device and inode identify the file itself, so a hard link or a symbolic link to it gives the
// same pair. A path that can't be looked up gives nothing.
std::optional<std::pair<dev_t, ino_t>> identify(const std::string& path) {
  struct stat info {};
  if (::stat(path.c_str(), &info) != 0) return {};
  return std::pair(info.st_dev, info.st_ino);
}

Prompt failed(LocalText text) { return {Kind::failed, std::move(text), {}}; }

}  // namespace

void BackupController::show(std::optional<Prompt> prompt) {
  prompt_ = std::move(prompt);
  changed();
}

void BackupController::setBusy(bool isBusy) {
  isBusy_ = isBusy;
  changed();
}

void BackupController::dismiss() { show({}); }

std::string BackupController::startFolder() const {
  const std::string last = parts_.folders->lastBackupFolder();
  // The remembered folder may have been removed since.
  return platform::directory_exists(last) ? last : parts_.defaultFolder;
}

std::string BackupController::proposedName(const std::string& prefix,
                                           const std::string& folder) const {
  return BackupNaming::name(prefix, std::time(nullptr), [&](const std::string& name) {
    return platform::file_exists(folder + "/" + name);
  });
}

Task<void> BackupController::exportTo(std::string path) {
  const auto self = shared_from_this();
  // Checked before the flag is set, so a call that is turned away doesn't clear the flag of the
  // task that is running.
  if (isBusy_) co_return;
  setBusy(true);
  auto writing = write(path);
  const auto failure = co_await writing;
  if (failure) {
    show(failed(*failure));
  } else {
    show(Prompt{Kind::exported,
                LocalText::key("backup.exported", {}, {{"path", LocalText::literal(path)}}), path});
  }
  setBusy(false);
}

// No text means success. The callers set isBusy_ and show the failure.
Task<std::optional<LocalText>> BackupController::write(std::string path) {
  const auto self = shared_from_this();
  // The archive holds the settings as the input method has them.
  const int failedSaves = parts_.model->failedSaves();
  auto saving = parts_.model->flush();
  co_await saving;
  // Only a rise during this flush counts: from 2 to 3 stops the export, while 2 before and after
  // goes on despite the older failures.
  if (parts_.model->failedSaves() > failedSaves) {
    co_return LocalText::key("mac.backup.export_unsaved");
  }
  parts_.folders->setLastBackupFolder(folderOf(path));
  // The worker gets its own shared_ptr and copies of the values, so it doesn't touch the
  // controller from another thread.
  const auto staging = parts_.staging;
  auto preparing = on_worker([staging] { return staging->slot(StagingArea::exportSlotName); });
  const auto slot = co_await preparing;
  if (!slot) co_return UserFileMessages::exportFailure(slot.error());
  auto exporting = parts_.requester->exportBackup(slot->path);
  const auto summary = co_await exporting;
  if (!summary) {
    // A failed export or delivery has to give the slot back; after a successful delivery there is
    // nothing left to discard.
    staging->discard(*slot);
    co_return UserFileMessages::exportFailure(summary.error());
  }
  auto delivering =
      on_worker([staging, item = *slot, path] { return staging->deliver(item, path); });
  const auto delivered = co_await delivering;
  if (!delivered) {
    staging->discard(*slot);
    co_return UserFileMessages::exportFailure(delivered.error());
  }
  co_return std::nullopt;
}

Task<void> BackupController::beginImport(std::string path) {
  const auto self = shared_from_this();
  if (isBusy_) co_return;
  setBusy(true);
  // A copy from an earlier import that was never finished goes first, since pending_ holds just
  // one.
  discardPending();
  parts_.folders->setLastBackupFolder(folderOf(path));
  const auto staging = parts_.staging;
  auto copying = on_worker([staging, path] { return staging->stage(path, largestBackup); });
  const auto copy = co_await copying;
  if (!copy) {
    // A file above largestBackup, 83,886,080 bytes, is told as an invalid backup, not as a failure
    // to copy.
    const bool isTooLarge =
        copy.error().kind == SettingsError::Kind::errnoCode && copy.error().code == wire::TooLarge;
    show(failed(isTooLarge ? LocalText::key("backup.import_invalid")
                           : LocalText::failure(copy.error())));
    setBusy(false);
    co_return;
  }
  auto inspecting = parts_.requester->inspectBackup(copy->path);
  const auto summary = co_await inspecting;
  if (!summary) {
    staging->discard(*copy);
    show(failed(UserFileMessages::inspectFailure(summary.error())));
  } else {
    pending_ = *copy;
    // This is the user's file, not our copy: backUpFirst compares its target with it.
    picked_ = identify(path);
    show(Prompt{
        Kind::confirmImport,
        LocalText::key("backup.import_confirm", {},
                       {{"version", LocalText::literal(summary->appVersion)},
                        {"time", LocalText::literal(BackupText::localTime(summary->createdAtUTC))},
                        {"size", LocalText::literal(BackupText::size(summary->totalSize))}}),
        {}});
  }
  setBusy(false);
}

// Nothing is imported yet; this only moves on to the question about a backup. Without a pending
// copy the prompt just closes.
void BackupController::confirmImport() {
  show(pending_
           ? std::optional(Prompt{Kind::backupFirst, LocalText::key("backup.backup_first"), {}})
           : std::nullopt);
}

void BackupController::cancelImport() {
  discardPending();
  dismiss();
}

Task<void> BackupController::importWithoutBackup() {
  const auto self = shared_from_this();
  // restore dereferences pending_ unchecked, so its callers have to make sure that there is a
  // copy.
  if (isBusy_ || !pending_) co_return;
  setBusy(true);
  dismiss();
  auto importing = restore();
  co_await importing;
  setBusy(false);
}

// The import goes ahead only when the backup has been written. After a failure the copy is
// dropped, and the user starts again by picking the file.
Task<void> BackupController::backUpFirst(std::string path) {
  const auto self = shared_from_this();
  if (isBusy_ || !pending_) co_return;
  setBusy(true);
  dismiss();
  std::optional<LocalText> failure;
  // Onto the backup that is being imported: it would be gone.
  if (picked_ && identify(path) == picked_) {
    failure = LocalText::key("backup.export_failed");
  } else {
    auto writing = write(path);
    failure = co_await writing;
  }
  if (failure) {
    discardPending();
    show(failed(*failure));
  } else {
    auto importing = restore();
    co_await importing;
  }
  setBusy(false);
}

Task<void> BackupController::restore() {
  const auto self = shared_from_this();
  // Taken out before the first wait, so this task alone owns the copy and discards it at the end,
  // whatever the result.
  const StagingArea::Item item = *std::exchange(pending_, {});
  auto importing = parts_.requester->importBackup(item.path);
  const auto result = co_await importing;
  if (result) {
    // The import changed the settings behind the model's back, so they are loaded again before
    // success is told.
    auto reloading = parts_.model->reload();
    co_await reloading;
    show(Prompt{Kind::imported, LocalText::key("backup.imported"), {}});
  } else {
    show(failed(UserFileMessages::importFailure(result.error())));
  }
  parts_.staging->discard(item);
}

void BackupController::discardPending() {
  // The exchange empties pending_, so a second call does nothing.
  if (const auto item = std::exchange(pending_, {})) parts_.staging->discard(*item);
}

Task<void> BackupController::askForMissingPacks() {
  const auto self = shared_from_this();
  // The pack controller is held weakly and may be gone; the lock keeps it alive while it looks.
  const auto packs = parts_.packs.lock();
  PackController::Pairs pairs;
  for (const char* source : {"zh", "en"}) {
    const std::string target = parts_.model->string(LearningKeys::target(source));
    if (!target.empty()) pairs.emplace_back(source, target);
  }
  if (!packs || pairs.empty()) co_return;
  auto looking = packs->notInstalled(pairs);
  const auto missing = co_await looking;
  // The wait leaves time for another prompt or task to begin, and this message would replace that
  // prompt.
  if (missing.empty() || prompt_ || isBusy_) co_return;
  std::vector<LocalText> names;
  for (const auto& [source, target] : missing) {
    names.push_back(LocalText::joined(
        {LocalText::key("lang." + source), LocalText::key("lang." + target)}, " → "));
  }
  show(Prompt{
      Kind::packsMissing,
      LocalText::key("backup.packs_missing", {}, {{"packs", LocalText::joined(names, "、")}}),
      {}});
}

}  // namespace kolva::settings
