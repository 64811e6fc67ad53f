#pragma once

// The running input method, reached through its control socket.
//
// One connection stays subscribed to the settings and carries patches, one at a time;
// every other request has a connection of its own. Nothing here blocks the main thread,
// to which all results come back in the order in which they were read. Main thread only.

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/data/data_folder_client.h"
#include "KolvaSettings/logic/settings/settings_backend.h"
#include "protocols/control_socket.h"

namespace kolva::settings {

// In seconds.
struct SocketBackendOptions {
  double loadTimeout = 2;      // until the first snapshot
  double connectTimeout = 2;   // of a request; how long a patch may wait to be sent
  double patchTimeout = 10;    // until a patch shows in a snapshot
  double requestTimeout = 30;  // until an answer, unless the caller says otherwise
  mivora::ControlSocketOptions socket;
};

struct SocketBackendStatus {
  enum class State {
    unavailable,  // with the errno value of the last attempt
    stopped,
    connecting,
    subscribed,  // no settings yet
    live,
  };
  State state = State::stopped;
  int error = 0;
  bool operator==(const SocketBackendStatus&) const = default;
};

class SocketBackend : public SettingsBackend, public ControlRequester, public DataFolderTransport {
 public:
  // Without a path every request fails. `info` stands for an input method that doesn't
  // tell its own.
  SocketBackend(std::optional<std::string> socketPath, BackendInfo info,
                SocketBackendOptions options = {});
  ~SocketBackend() override;  // stops

  // Connects. Loading, patching and listening do it themselves.
  void start();
  // For good. Who waits hears that there is no server.
  void stop();

  Task<Result<JSONValue>> loadConfig() override;
  Task<Result<JSONValue>> applyPatch(JSONValue patch, std::stop_token stop = {}) override;
  Task<Result<BackendInfo>> info() override;
  Task<Result<void>> perform(SettingsAction action) override;
  Subscription changes(std::function<void(const JSONValue&)> listener) override;

  Task<Result<JSONValue>> requestJSON(ControlRequestKind kind, JSONValue request,
                                      std::optional<double> timeout = {},
                                      std::stop_token stop = {}) override;
  Task<Result<std::string>> dataFolderRequest(std::string payload, double timeout,
                                              std::stop_token stop = {}) override;

  SocketBackendStatus status() const;
  int connectionCount() const;
  const std::optional<std::string>& socketPath() const { return socketPath_; }

  static Result<void> checkSucceeded(const JSONValue& answer);
  // Of an errno value of this system.
  static SettingsError connectionError(int error);

 private:
  class Channel;

  Task<Result<std::string>> request(mivora::ControlMessageType type, std::string payload,
                                    double timeout, std::stop_token stop) const;

  const std::optional<std::string> socketPath_;
  const BackendInfo info_;
  const SocketBackendOptions options_;
  const std::shared_ptr<Channel> channel_;
};

namespace ControlChannelConfig {
inline constexpr const char* infoKey = "KolvaControlChannel";

// From "--control-socket PATH", "--channel NAME", or the Info.plist. Absent when what
// was asked for can't be.
std::optional<std::string> socketPath(
    const std::vector<std::string>& arguments,
    const std::map<std::string, std::string, std::less<>>& infoDictionary,
    const std::string& folder = mivora::control_socket_folder());
}  // namespace ControlChannelConfig

}  // namespace kolva::settings
