#pragma once

// Saves the user's data in one file, and gets it back from there. The input method reads
// and writes the archive; here files are carried to and fro, and the user is asked. Main
// thread only; made with std::make_shared.

#include <sys/types.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "KolvaSettings/logic/channel/staging_area.h"
#include "KolvaSettings/logic/data/backup_texts.h"
#include "KolvaSettings/logic/packs/pack_controller.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/task.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

class BackupController : public Observable, public std::enable_shared_from_this<BackupController> {
 public:
  static constexpr uint64_t largestBackup = 80 << 20;  // what the input method reads

  struct Parts {
    std::shared_ptr<ControlRequester> requester;
    std::shared_ptr<StagingArea> staging;
    std::shared_ptr<FolderMemory> folders;
    std::shared_ptr<ConfigModel> model;
    std::weak_ptr<PackController> packs;
    std::string defaultFolder;  // where dialogs begin the first time
  };
  explicit BackupController(Parts parts) : parts_(std::move(parts)) {}

  // A question or a message; open exactly while it is here.
  struct Prompt {
    enum class Kind { confirmImport, backupFirst, exported, imported, packsMissing, failed };
    Kind kind = Kind::failed;
    LocalText text;
    std::string path;  // of `exported`
    bool operator==(const Prompt&) const = default;
  };

  // What listeners are told of.
  const std::optional<Prompt>& prompt() const { return prompt_; }
  bool isBusy() const { return isBusy_; }

  std::string startFolder() const;
  std::string proposedName(const std::string& prefix, const std::string& folder) const;

  Task<void> exportTo(std::string path);

  // An import: pick a file, confirm, and choose whether to back up first.
  Task<void> beginImport(std::string path);
  void confirmImport();
  void cancelImport();
  Task<void> importWithoutBackup();
  Task<void> backUpFirst(std::string path);

  void dismiss();  // the prompt
  // Tells of glossaries that imported settings name and that aren't here.
  Task<void> askForMissingPacks();

 private:
  using File = std::pair<dev_t, ino_t>;

  void show(std::optional<Prompt> prompt);
  void setBusy(bool isBusy);
  // The text of what went wrong.
  Task<std::optional<LocalText>> write(std::string path);
  Task<void> restore();
  void discardPending();

  const Parts parts_;
  std::optional<Prompt> prompt_;
  bool isBusy_ = false;
  std::optional<StagingArea::Item> pending_;  // our copy of what is to be imported
  std::optional<File> picked_;                // the user's own file
};

}  // namespace kolva::settings
