#pragma once

// The two roads to the input method: settings, and requests about the user's data.
// SocketBackend is the real one, FakeBackend works without an input method. Main
// thread only.

#include <functional>
#include <optional>
#include <stop_token>
#include <string>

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

// One JSON request, one JSON answer.
class ControlRequester {
 public:
  virtual ~ControlRequester() = default;
  // Without a time-out the requester's own applies. A stop gives `timedOut`.
  virtual Task<Result<JSONValue>> requestJSON(ControlRequestKind kind, JSONValue request,
                                              std::optional<double> timeout = {},
                                              std::stop_token stop = {}) = 0;
};

}  // namespace kolva::settings
