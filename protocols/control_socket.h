#pragma once

// The control channel's socket: where it lies, who may use it, and whole frames
// read and written under a deadline.
//
// The functions return an errno value of this system, 0 for success; `wire_errno`
// turns it into what peers and people are told. They block, at most until their
// deadline or until there is input on `wake_fd` (the read end of a Wakeup; -1 for
// none), which gives ECANCELED. Any thread; one thread at a time for a descriptor.

#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "protocols/control_frame.h"

namespace mivora {

// The folder that holds the sockets of this user's channels, without a final "/":
// $KOLVA_HOME/run when that is set, else $XDG_RUNTIME_DIR, else one in /tmp.
std::string control_socket_folder();
// The same, made when it is missing, for its owner only. Servers call this.
std::string make_control_socket_folder();

// Empty for a channel whose name isn't 1 to 32 of "a-z0-9-", and for a folder that
// is relative or too long.
std::string control_socket_path(const std::string& channel);
std::string control_socket_path(const std::string& channel, const std::string& folder);

struct ControlSocketOptions {
  int64_t directory_uid = -1;  // who must own the folder; negative: this process's user
  int64_t peer_uid = -1;       // who may be at the other end; the same
  int32_t io_timeout_ms = 2000;
  int32_t idle_timeout_ms = 30000;  // how long a connection without a subscription may be silent
  uint64_t max_clients = 64;
  int32_t reconnect_min_ms = 100;
  int32_t reconnect_max_ms = 2000;
  std::function<bool(int32_t process_id)> refuse_peer;
};

namespace control_socket {

struct Deadline {
  bool infinite = true;
  std::chrono::steady_clock::time_point end{};

  static Deadline after_ms(int64_t ms);  // negative: never
  bool passed() const { return !infinite && std::chrono::steady_clock::now() >= end; }
  int poll_timeout_ms() const;
};

// Owns a descriptor.
class Fd {
 public:
  Fd() = default;
  explicit Fd(int fd) : fd_(fd) {}
  ~Fd() { reset(); }
  Fd(Fd&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  Fd& operator=(Fd&& other) noexcept {
    if (this != &other) reset(std::exchange(other.fd_, -1));
    return *this;
  }
  void reset(int fd = -1);
  int get() const { return fd_; }
  explicit operator bool() const { return fd_ >= 0; }

 private:
  int fd_ = -1;
};

// Ends waits of other threads: a signal stays until it is drained.
class Wakeup {
 public:
  Wakeup();
  bool ok() const { return static_cast<bool>(read_end_); }
  int read_fd() const { return read_end_.get(); }
  void signal();
  void drain();

 private:
  Fd read_end_;
  Fd write_end_;
};

struct Listener {
  Fd fd;
  Fd lock_fd;
  std::string path;
  uint64_t device = 0;  // of the socket file as bound
  uint64_t inode = 0;
  bool bound = false;
};

int split_socket_path(const std::string& path, std::string* folder, std::string* name);

// The folder must be no link, belong to `uid`, and be closed to everybody else.
int check_directory(const std::string& path, uid_t uid);

int wait_fd(int fd, short events, int wake_fd, const Deadline& deadline);
// Exactly that many bytes.
int read_exact(int fd, int wake_fd, const Deadline& deadline, void* bytes, size_t size);
int write_exact(int fd, int wake_fd, const Deadline& deadline, const void* bytes, size_t size);
int read_frame(int fd, int wake_fd, const Deadline& deadline, std::vector<uint8_t>* packet);
int read_frame(int fd, int wake_fd, const Deadline& deadline, ControlMessage* message);
int write_frame(int fd, int wake_fd, const Deadline& deadline, const std::vector<uint8_t>& packet);

// With `retry` it tries again every 10 ms while nobody listens.
int connect_socket(const std::string& path, const ControlSocketOptions& options,
                   const Deadline& deadline, int wake_fd, Fd* connected, bool retry = true);

// One listener a path: a lock file beside the socket tells a living server from
// what a killed one left behind.
int open_listener(const std::string& path, const ControlSocketOptions& options, Listener* listener);
void close_listener(Listener* listener);

// The next client, or -1 with the reason in errno: EAGAIN when nobody waits, EACCES
// for another user and for a refused process.
int accept_client(int listening_fd, const ControlSocketOptions& options);

}  // namespace control_socket
}  // namespace mivora
