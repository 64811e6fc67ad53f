#pragma once

// The two roads to the input method: settings, and requests about the user's data.
// SocketBackend is the real one, FakeBackend works without an input method. Main
// thread only.

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "KolvaSettings/logic/channel/backup_requests.h"
#include "KolvaSettings/logic/settings/settings_error.h"
#include "KolvaSettings/logic/state/json_value.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/result.h"
#include "KolvaSettings/logic/state/task.h"

namespace kolva::settings {

enum class SettingsAction { clearLearningData, deleteExperienceRecords };

// Of the input method that answers.
struct BackendInfo {
  std::string version;
  std::string build;
  bool operator==(const BackendInfo&) const = default;
};

class SettingsBackend {
 public:
  virtual ~SettingsBackend() = default;

  // Both give the whole settings document. A stop answers `timedOut`.
  virtual Task<Result<JSONValue>> loadConfig() = 0;
  virtual Task<Result<JSONValue>> applyPatch(JSONValue patch, std::stop_token stop = {}) = 0;

  virtual Task<Result<BackendInfo>> info() = 0;
  virtual Task<Result<void>> perform(SettingsAction action) = 0;

  // Whole documents, one for each change that didn't come from `applyPatch`.
  virtual Subscription changes(std::function<void(const JSONValue&)> listener) = 0;
};

enum class ControlRequestKind { lexicon, userBackup, wordList, plugin };

// channel/word_list_requests.h
struct WordListInfo;
struct WordListFailure;
struct GuessedReading;

// One JSON request, one JSON answer; and on top of that, typed requests. A typed request
// checks its arguments before it sends anything, and all of the answer.
class ControlRequester {
 public:
  virtual ~ControlRequester() = default;
  // Without a time-out the requester's own applies. A stop gives `timedOut`.
  virtual Task<Result<JSONValue>> requestJSON(ControlRequestKind kind, JSONValue request,
                                              std::optional<double> timeout = {},
                                              std::stop_token stop = {}) = 0;

  template <typename T>
  using WordListTask = Task<Result<T, WordListFailure>>;

  // Backups of the user's data. `components` is a set of bits.
  Task<Result<BackupSummary>> inspectBackup(std::string path, double timeout = BackupOps::timeout);
  Task<Result<BackupSummary>> exportBackup(std::string path,
                                           int64_t components = BackupOps::portableComponents,
                                           double timeout = BackupOps::timeout);
  Task<Result<BackupImportResult>> importBackup(std::string path,
                                                int64_t components = BackupOps::portableComponents,
                                                double timeout = BackupOps::timeout);

  // Word lists. Each change gives all lists as they are then.
  WordListTask<std::vector<WordListInfo>> wordLists();
  WordListTask<WordListInfo> previewWordList(std::string path);
  WordListTask<std::vector<WordListInfo>> importWordList(std::string path);
  WordListTask<std::vector<WordListInfo>> setWordList(std::string id, bool enabled);
  WordListTask<std::vector<WordListInfo>> removeWordList(std::string id);
  WordListTask<std::vector<GuessedReading>> guessedReadings(std::string id);
  // Any other request about words: the answer, when it is one and says yes.
  WordListTask<JSONValue> wordListRequest(JSONValue request);
};

}  // namespace kolva::settings
