#pragma once

// The input method's end of the control channel: sends each new state of the
// settings to all who subscribed, and hands changes and requests to the service.
// It knows nothing of settings itself.
//
// Each client has a thread of its own, on which the handlers run: several at once.
// A client that misbehaves or doesn't read only loses its connection.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "engine/config/config_store.h"
#include "protocols/control_frame.h"
#include "protocols/control_socket.h"

namespace mivora {

class ControlServer {
 public:
  // The newest settings as JSON. Calls never overlap, so of two changes that meet the
  // later one is published last.
  using Snapshot = std::function<std::string()>;

  // True when the change is made and `Snapshot` tells it. `error` is an errno value.
  using MutationHandler =
      std::function<bool(UserConfigMutationKind kind, const std::string& json, uint64_t* error)>;

  // The answer to a JSON request, 1 to 65,536 bytes. `answer_type` comes with the
  // right value. False ends the connection without an answer.
  using RequestHandler = std::function<bool(ControlMessageType type, const std::string& json,
                                            ControlMessageType* answer_type, std::string* answer)>;

  ControlServer();
  ~ControlServer();  // stops

  // False with errno.
  bool start(Snapshot snapshot, MutationHandler mutation_handler, RequestHandler request_handler,
             const std::string& socket_path, const ControlSocketOptions& options = {});
  // Waits for handlers that are at work. Not from a handler.
  void stop();

  // Sends the newest settings to the subscribers if they have changed. False, with
  // the old ones kept, when they don't fit into a frame.
  bool publish_snapshot(ConfigGeneration* generation = nullptr);

  ConfigGeneration generation() const;
  size_t subscriber_count() const;

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace mivora
