#pragma once

// Where the input method keeps the user's data, and moving it: only the input method
// knows, and only it moves it.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "KolvaSettings/logic/settings/settings_error.h"
#include "KolvaSettings/logic/state/json_value.h"
#include "KolvaSettings/logic/state/task.h"
#include "KolvaSettings/logic/texts/error_messages.h"

namespace kolva::settings {

class DataFolderTransport {
 public:
  virtual ~DataFolderTransport() = default;
  // A request and its answer, as bytes.
  virtual Task<Result<std::string>> dataFolderRequest(std::string payload, double timeout,
                                                      std::stop_token stop = {}) = 0;
};

enum class DataFolderMode { copy, useExisting, replace };

struct DataFolderMoveStatus {
  enum class State {
    none,
    scheduled,
    stopping,
    copying,
    starting,
    deletingOld,
    done,
    failed,
    unknown,
  };
  uint64_t id = 0;  // 0 when there was none
  State state = State::none;
  std::string mode;
  std::string from;
  std::string to;
  std::string error;
  uint64_t totalBytes = 0;
  uint64_t copiedBytes = 0;
  uint64_t left = 0;  // what could not be deleted

  bool isOver() const {
    return state == State::none || state == State::done || state == State::failed;
  }
  // Files may vanish or appear: leave the folder alone. Also when the state is unknown.
  bool isUnsettled() const { return !isOver() && state != State::deletingOld; }
  bool operator==(const DataFolderMoveStatus&) const = default;
};

struct DataFolderInfo {
  std::string path;
  std::string defaultPath;
  bool isDefault = false;
  bool movable = false;
  std::string pointedPath;  // that the user chose; not in use when it is unavailable
  bool pointerUnavailable = false;
  uint64_t sizeBytes = 0;
  DataFolderMoveStatus lastMove;
  bool operator==(const DataFolderInfo&) const = default;
};

struct DataFolderCheck {
  bool ok = false;
  std::string error;   // the word with which it was refused
  std::string target;  // as the input method would use it
  bool same = false;
  bool existing = false;
  bool toDefault = false;
  uint64_t sizeBytes = 0;
  uint64_t freeBytes = 0;
  uint64_t neededBytes = 0;
  bool operator==(const DataFolderCheck&) const = default;
};

struct DataFolderMoveAnswer {
  bool accepted = false;
  std::string error;
  uint64_t moveID = 0;
  std::string target;
  bool switchedOnly = false;
  bool operator==(const DataFolderMoveAnswer&) const = default;
};

// A folder that is absent stands for the default one.
class DataFolderClient {
 public:
  explicit DataFolderClient(std::shared_ptr<DataFolderTransport> transport, double timeout = 30)
      : transport_(std::move(transport)), timeout_(timeout) {}

  Task<Result<DataFolderInfo>> query(std::stop_token stop = {}) const;
  Task<Result<DataFolderCheck>> check(std::optional<std::string> folder) const;
  Task<Result<DataFolderMoveAnswer>> move(std::optional<std::string> folder,
                                          DataFolderMode mode) const;

  // Follows a move to its end, through the time in which the input method is away.
  // `progress` hears nullptr then.
  Task<Result<DataFolderInfo>> waitForMove(
      uint64_t id, std::function<void(const DataFolderMoveStatus*)> progress = {},
      std::stop_token stop = {}, double interval = 0.25, double deadline = 900) const;

  // The input method can't be reached for the moment.
  static bool isAway(const SettingsError& error);

 private:
  std::shared_ptr<DataFolderTransport> transport_;
  double timeout_;
};

namespace DataFolderText {
std::string megabytes(uint64_t bytes);
ErrorMessage refusal(const std::string& code, const DataFolderCheck& check);
ErrorMessage failure();
ErrorMessage progress(const DataFolderMoveStatus* status);
ErrorMessage confirmation(const DataFolderCheck& check, const std::string& current,
                          DataFolderMode mode);
}  // namespace DataFolderText

namespace DataFolderMeasure {
// How far a copy into the folder has come; absent when none is under way. Walks the
// folder: not for the main thread.
std::optional<uint64_t> copied(const std::string& folder);
}  // namespace DataFolderMeasure

}  // namespace kolva::settings
