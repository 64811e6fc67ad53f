#pragma once

// Programs that we start, talk to through pipes, and never leave behind.
//
// A child gets the descriptors named here and no others, default signals, and a
// process group of its own, which ends with it: what it started itself goes too,
// unless it has left the group. Any thread.

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace kolva::platform {

class CancelSignal;

// Both ends are closed in programs that we start, and never one of 0, 1 and 2.
class Pipe {
 public:
  Pipe();
  ~Pipe();
  Pipe(const Pipe&) = delete;
  Pipe& operator=(const Pipe&) = delete;

  bool ok() const { return read_fd_ >= 0 && write_fd_ >= 0; }
  int read_fd() const { return read_fd_; }
  int write_fd() const { return write_fd_; }
  void close_read() { close(&read_fd_); }
  void close_write() { close(&write_fd_); }

 private:
  static void close(int* fd);
  int read_fd_ = -1;
  int write_fd_ = -1;
};

struct ChildOptions {
  std::string program;  // a path; PATH is not searched
  std::vector<std::string> arguments;

  // Without ours it is PATH with the system's folders, HOME, TMPDIR, USER, LOGNAME,
  // LANG, LC_ALL and LC_CTYPE.
  bool inherit_environment = false;
  std::vector<std::string> environment;  // "NAME=value", added at the end

  // Our ends stay open: close them after the start. -1 is /dev/null.
  int input = -1;
  int output = -1;
  int errors = -1;

  bool low_priority = false;

  // The system kills it as soon as the thread that started it has ended, even when our
  // process crashed.
  bool ends_with_thread = false;

  // Nothing is started any more once this is cancelled; then the answer is ECANCELED.
  const CancelSignal* cancel = nullptr;
};

class ChildProcess {
 public:
  ChildProcess() = default;
  ~ChildProcess() { stop(); }
  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;

  // 0, or the errno value. Stops the child that this object still has.
  int start(const ChildOptions& options);

  bool running();
  int pid();  // 0 when it doesn't run

  // Gives the child that many seconds to end by itself, then kills it. Returns when
  // it is gone.
  void stop(double grace = 0);
  void kill_now();   // without waiting for it
  void terminate();  // asks politely

  // Until the child has ended or the seconds are up; true when it has ended.
  bool wait(double seconds);

  // Of a child that ended: its status, or absent when a signal ended it.
  std::optional<int> exit_status();
  int end_signal();  // 0 when none did

  // Whether a connection that we made on the loopback interface, from `client_port` to
  // `server_port`, reaches this child and not another program.
  enum class Peer {
    child,
    foreign,  // the child isn't even listening on that port
    not_yet,  // it listens, but hasn't accepted the connection
  };
  Peer peer(uint16_t server_port, uint16_t client_port);

 private:
  void reap();  // with the mutex held

  std::mutex mutex_;
  int pid_ = 0;
  std::optional<int> status_;
  int signal_ = 0;
};

struct ProgramOutput {
  int status = 0;
  std::string output;  // both are cut at the limit
  std::string errors;

  // Why it did not end well.
  int start_error = 0;  // an errno value
  int signal = 0;       // that ended it
  bool took_too_long = false;
};

// Runs a program to its end, with nothing to read, and keeps what it writes. False when
// it can't be started, takes longer than the seconds, is ended by a signal, or writes
// more than `most_bytes`; what it wrote until then is kept all the same. One that takes
// too long is asked to end, and killed two seconds later. `input`, `output` and `errors`
// of the options are not used.
bool run_program(ChildOptions options, double seconds, size_t most_bytes, ProgramOutput* result);

}  // namespace kolva::platform
