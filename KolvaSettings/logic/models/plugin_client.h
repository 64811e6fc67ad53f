#pragma once

// Plugins, as the input method tells of them and manages them. Main thread only.

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "KolvaSettings/logic/settings/settings_backend.h"

namespace kolva::settings {

struct PluginError {
  std::string code;  // "busy", "not_found"; "failed" when there was none
  std::string detail;
  bool operator==(const PluginError&) const = default;
};

// The input method says no, or there is no proper answer at all.
struct PluginFailure {
  std::variant<SettingsError, PluginError> reason;

  const SettingsError* error() const { return std::get_if<SettingsError>(&reason); }
  const PluginError* refusal() const { return std::get_if<PluginError>(&reason); }
  bool operator==(const PluginFailure&) const = default;
};

// Also what a page shows before it has asked.
struct PluginService {
  bool available = true;
  std::string reason;
  JSONValue plugins = JSONValue::Object{};  // states by id
  bool operator==(const PluginService&) const = default;
};

struct PluginRow {
  std::string id;
  bool valid = false;
  std::string name;
  std::string version;
  std::string summary;
  std::set<std::string> declares;
  bool recorded = false;       // the user's consent
  bool voiceRecorded = false;  // the consent to listen
  bool voiceStream = false;
  std::optional<int64_t> voiceMaxSeconds;
  std::vector<std::string> translateSources;
  std::vector<std::string> translateTargets;
  std::string error;

  // Absent without an id.
  static std::optional<PluginRow> read(const JSONValue& value);
  bool operator==(const PluginRow&) const = default;
};

// What the user reads before they trust a plugin.
struct PluginDetails {
  std::string id;
  std::string name;
  std::string version;
  std::string summary;
  std::string command;
  std::vector<std::string> environment;  // "NAME=value", sorted
  std::string folder;
  int64_t files = 0;
  int64_t bytes = 0;
  std::string signatureState;
  std::string signer;
  std::string team;
  bool quarantined = false;
  bool granted = false;

  PluginDetails() = default;
  explicit PluginDetails(const JSONValue& value);
  bool operator==(const PluginDetails&) const = default;
};

struct PluginJob {
  std::string state;
  JSONValue result = JSONValue::Object{};
  std::optional<PluginError> error;
  int64_t doneBytes = 0;
  int64_t totalBytes = 0;
  bool operator==(const PluginJob&) const = default;
};

class PluginClient {
 public:
  template <typename T>
  using Answer = Result<T, PluginFailure>;

  explicit PluginClient(std::shared_ptr<ControlRequester> requester)
      : requester_(std::move(requester)) {}

  // The whole answer, when it says yes. For "reload", "import_commit" and
  // "import_cancel", which start no job.
  Task<Answer<JSONValue>> ask(std::string op, JSONValue::Object params = {}) const;
  // The number of the job that was started.
  Task<Answer<int64_t>> start(std::string op, JSONValue::Object params) const;

  Task<Answer<PluginService>> status() const;
  Task<Answer<std::vector<PluginRow>>> list() const;
  Task<Answer<PluginJob>> job(int64_t id) const;

 private:
  std::shared_ptr<ControlRequester> requester_;
};

}  // namespace kolva::settings
