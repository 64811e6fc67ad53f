#pragma once

// The client's end of the control channel: single requests, and a connection that
// stays subscribed to the settings.

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "protocols/control_frame.h"
#include "protocols/control_socket.h"

namespace mivora {

struct ControlRequestLimits {
  int64_t connect_ms = 2000;  // how long to try while nobody listens
  int64_t answer_ms = 30000;
};

// One request on a connection of its own. Blocks; see control_socket.h for
// `wake_fd` and the result. `answer` is whatever frame came back: callers check
// its type.
int send_control_request(const std::string& socket_path, const ControlSocketOptions& options,
                         const ControlRequestLimits& limits, ControlMessageType type,
                         const std::string& payload, int wake_fd, ControlMessage* answer);

// What a ControlConnection tells and asks. All calls come from its thread, in the
// order in which things happened.
class ControlConnectionEvents {
 public:
  virtual ~ControlConnectionEvents() = default;

  virtual void connecting() {}
  virtual void connected() {}  // no snapshot yet
  // `healthy`: a snapshot arrived before the connection ended; an attempt that
  // failed never is. `error` is an errno value of this system.
  virtual void disconnected(int error, bool healthy) = 0;

  // False ends the connection, as after a frame that makes no sense.
  virtual bool snapshot(const ConfigGeneration& generation, const std::string& json,
                        bool first_of_connection) = 0;

  // Asked after the subscription, after each snapshot and answer, and after
  // `patches_waiting`, never while a patch is unanswered. The JSON text of the next
  // patch, or false for none now. A patch whose connection ended without an answer
  // is to be given again.
  virtual bool next_patch(std::string* json) = 0;
  // False ends the connection.
  virtual bool patch_answered(const ConfigGeneration& generation,
                              const ControlMutationResult& result) = 0;
};

// How long to pause after a connection or an attempt, and what to pass as `current`
// the next time.
struct ControlPause {
  int32_t wait_ms = 0;
  int32_t next_ms = 0;
};
ControlPause control_pause(int32_t current_ms, bool healthy, const ControlSocketOptions& options);

// Keeps a subscription alive on a thread of its own. An idle one sleeps.
class ControlConnection {
 public:
  ControlConnection();
  ~ControlConnection();  // stops
  ControlConnection(const ControlConnection&) = delete;
  ControlConnection& operator=(const ControlConnection&) = delete;

  // `events` outlives the connection or `stop`. False with errno: EALREADY, EMFILE,
  // EAGAIN, or what is wrong with the path.
  bool start(const std::string& socket_path, const ControlSocketOptions& options,
             ControlConnectionEvents* events);
  void stop();  // not from an event
  bool is_running() const { return running_; }

  void patches_waiting();
  void try_now();  // ends the pause between two attempts

 private:
  void run();
  int converse(int fd, bool* healthy);
  int take_frame(int fd, bool* healthy, bool* ask);
  int send_patch(int fd);

  std::mutex start_mutex_;
  std::thread thread_;
  std::atomic<bool> running_{false};
  control_socket::Wakeup stop_;
  control_socket::Wakeup patch_;
  control_socket::Wakeup retry_;

  // Set before the thread starts.
  std::string path_;
  ControlSocketOptions options_;
  ControlConnectionEvents* events_ = nullptr;

  bool in_flight_ = false;  // the thread's own
};

// A subscription for programs that only want the newest settings and to send a
// patch now and then. Patches go one at a time and in order; one that was refused
// is dropped, one without an answer is sent again on the next connection.
class ControlClient {
 public:
  using SnapshotCallback = std::function<void(const ConfigGeneration&, const std::string& json)>;

  ControlClient();
  ~ControlClient();  // stops

  // The callback runs on the client's thread. False with errno, as above.
  bool start(SnapshotCallback on_snapshot, const std::string& channel);
  bool start(SnapshotCallback on_snapshot, const std::string& socket_path,
             const ControlSocketOptions* options);
  void stop();
  bool is_running() const;

  // Drops a text that is empty or too long for a frame.
  void patch_user_config(const std::string& json);

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace mivora
