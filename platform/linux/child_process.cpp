/*
 * Starts programs as children, each in a process group of its own, waits for them, ends them and
 * collects what they write. start prepares arguments, environment and descriptors and spawns. reap
 * is where the end of a child is noticed and its status kept; the queries and the signalling
 * methods call it first, under `mutex_`, so that no signal goes to a number that is free again.
 * stop hands a child that will not die to the stragglers, which the next start reaps. run_program
 * ties this together with two pipes and one poll loop.
 */
#include "platform/child_process.h"

#include <dirent.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <set>
#include <thread>

#include "platform/cancel_signal.h"

namespace kolva::platform {
namespace {

using Clock = std::chrono::steady_clock;

// A killed child may hang in the kernel; nobody waits longer for it.
constexpr double kLongestKill = 5;

// The clamp keeps the cast from overflowing on a huge number of seconds and turns a negative one
// into now.
Clock::time_point after(double seconds) {
  constexpr double kLongest = 1e6;
  return Clock::now() + std::chrono::duration_cast<Clock::duration>(
                            std::chrono::duration<double>(std::clamp(seconds, 0.0, kLongest)));
}

// Rounds up, so 0.3 ms left gives 1 and a result of 0 means that the end is reached. Long waits
// are cut to 1,000 seconds; callers loop and ask again.
int poll_time(Clock::time_point end) {
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
  return static_cast<int>(std::clamp<int64_t>(left, 0, 1'000'000));
}

// The C library declares its own for C only.
int pidfd_open(int pid) { return static_cast<int>(::syscall(SYS_pidfd_open, pid, 0)); }

// Becomes the program that it is given, so that the child has its number.
constexpr const char* kSetpriv = "/usr/bin/setpriv";

// Killed children that were given up, reaped when the next one starts.
struct Stragglers {
  std::mutex mutex;
  std::vector<int> pids;

  void add(int pid) {
    std::lock_guard lock(mutex);
    pids.push_back(pid);
  }
  void reap() {
    std::lock_guard lock(mutex);
    // waitpid answers 0 while the child still runs, which keeps it in the list. Its number (now
    // reaped) or -1 (no longer our child) drops it.
    std::erase_if(pids, [](int pid) { return ::waitpid(pid, nullptr, WNOHANG) != 0; });
  }
};
Stragglers& stragglers() {
  // Never destroyed, so it can still be used while other static objects are torn down.
  static Stragglers& list = *new Stragglers;
  return list;
}

std::vector<std::string> environment_of(const ChildOptions& options) {
  std::vector<std::string> entries;
  if (options.inherit_environment) {
    for (char** entry = environ; *entry; ++entry) entries.emplace_back(*entry);
  } else {
    entries.emplace_back("PATH=/usr/bin:/bin:/usr/sbin:/sbin");
    for (const char* name : {"HOME", "TMPDIR", "USER", "LOGNAME", "LANG", "LC_ALL", "LC_CTYPE"}) {
      const char* value = std::getenv(name);
      if (value && *value) entries.push_back(std::string(name) + "=" + value);
    }
  }
  entries.insert(entries.end(), options.environment.begin(), options.environment.end());
  return entries;
}

// The pointers lead into `texts`, which must stay alive and unchanged while the list is used. The
// null at the end is what posix_spawn stops at.
std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> list;
  for (std::string& text : texts) list.push_back(text.data());
  list.push_back(nullptr);
  return list;
}

void direct(posix_spawn_file_actions_t* actions, int fd, int to, int null_flags) {
  if (fd >= 0) {
    ::posix_spawn_file_actions_adddup2(actions, fd, to);
  } else {
    ::posix_spawn_file_actions_addopen(actions, to, "/dev/null", null_flags, 0);
  }
}

// The sockets among a process's open files, by inode. False when they can't be read.
bool socket_inodes(int pid, std::set<uint64_t>* inodes) {
  const std::string folder = "/proc/" + std::to_string(pid) + "/fd";
  DIR* listing = ::opendir(folder.c_str());
  if (!listing) return false;
  while (const dirent* entry = ::readdir(listing)) {
    // readlinkat writes no final NUL; the zeroed array with one byte held back supplies it.
    char target[64] = {};
    if (::readlinkat(::dirfd(listing), entry->d_name, target, sizeof target - 1) <= 0) continue;
    unsigned long long inode = 0;
    if (std::sscanf(target, "socket:[%llu]", &inode) == 1) inodes->insert(inode);
  }
  ::closedir(listing);
  return true;
}

}  // namespace

Pipe::Pipe() {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) return;
  // Numbers from 3 up stay clear of 0, 1 and 2, which start redirects in the child. A pipe end
  // among those could be overwritten by an earlier redirection before its own turn.
  read_fd_ = ::fcntl(ends[0], F_DUPFD_CLOEXEC, 3);
  write_fd_ = ::fcntl(ends[1], F_DUPFD_CLOEXEC, 3);
  ::close(ends[0]);
  ::close(ends[1]);
}

Pipe::~Pipe() {
  close_read();
  close_write();
}

void Pipe::close(int* fd) {
  if (*fd >= 0) ::close(*fd);
  *fd = -1;
}

// Returns 0 or an errno value. A child that this object still has is killed first, so one object
// never runs two.
int ChildProcess::start(const ChildOptions& options) {
  stop();
  stragglers().reap();

  std::vector<std::string> arguments = options.arguments;
  arguments.insert(arguments.begin(), options.program);
  if (options.ends_with_thread) {
    // setpriv itself would start even when the program is missing, and the error would show only
    // as its exit status. Asking first gives the caller the errno.
    if (::access(options.program.c_str(), X_OK) != 0) return errno;
    // The command becomes "/usr/bin/setpriv --pdeathsig KILL -- program ...". The kernel sends
    // that signal when the thread that called start ends, not only the whole process.
    arguments.insert(arguments.begin(), {kSetpriv, "--pdeathsig", "KILL", "--"});
  }
  std::vector<std::string> environment = environment_of(options);

  posix_spawn_file_actions_t actions;
  posix_spawnattr_t attributes;
  if (const int error = ::posix_spawn_file_actions_init(&actions)) return error;
  if (const int error = ::posix_spawnattr_init(&attributes)) {
    ::posix_spawn_file_actions_destroy(&actions);
    return error;
  }
  // These come before the closing of everything from 3 up, which would otherwise take the pipe
  // ends away first.
  direct(&actions, options.input, 0, O_RDONLY);
  direct(&actions, options.output, 1, O_WRONLY);
  direct(&actions, options.errors, 2, O_WRONLY);
  ::posix_spawn_file_actions_addclosefrom_np(&actions, 3);

  // Ignored and blocked signals would pass on to the new program, so all are set to default and
  // none blocked. Process group 0 means a new group with the child's own number, which the kills
  // of -pid_ rely on.
  sigset_t all, none;
  ::sigfillset(&all);
  ::sigemptyset(&none);
  ::posix_spawnattr_setsigdefault(&attributes, &all);
  ::posix_spawnattr_setsigmask(&attributes, &none);
  ::posix_spawnattr_setpgroup(&attributes, 0);
  ::posix_spawnattr_setflags(
      &attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETPGROUP);

  // Who cancels sets the signal first and then kills what runs, under this mutex.
  std::lock_guard lock(mutex_);
  // Cleared before the spawn, so that a failed start doesn't show the result of an earlier child.
  status_.reset();
  signal_ = 0;
  const bool cancelled = options.cancel && options.cancel->cancelled();
  const int error = cancelled
                        ? ECANCELED
                        : ::posix_spawn(&pid_, arguments.front().c_str(), &actions, &attributes,
                                        pointers(arguments).data(), pointers(environment).data());
  // After a failed spawn the number is unspecified, and later calls would take it for a child.
  if (error != 0) pid_ = 0;
  ::posix_spawnattr_destroy(&attributes);
  ::posix_spawn_file_actions_destroy(&actions);
  constexpr int kLowPriority = 5;
  if (pid_ > 0 && options.low_priority) ::setpriority(PRIO_PROCESS, pid_, kLowPriority);
  return error;
}

// Needs `mutex_` held. Returns at once, whether or not the child has ended.
void ChildProcess::reap() {
  if (pid_ <= 0) return;
  siginfo_t ended{};
  int result = 0;
  do {
    // WNOWAIT leaves the ended child unreaped, so its number stays taken. With WNOHANG a child
    // that still runs gives success and leaves si_pid at 0.
    result = ::waitid(P_PID, pid_, &ended, WEXITED | WNOHANG | WNOWAIT);
  } while (result != 0 && errno == EINTR);
  if (result == 0 && ended.si_pid == 0) return;  // still runs
  if (result == 0) {
    // Its number is free for others only once it is reaped: end its group before that.
    ::kill(-pid_, SIGKILL);
    int status = 0;
    ::waitpid(pid_, &status, 0);
    // A child ended by a signal leaves `status_` empty, so an exit with 0 and a kill can be told
    // apart.
    if (WIFEXITED(status)) status_ = WEXITSTATUS(status);
    if (WIFSIGNALED(status)) signal_ = WTERMSIG(status);
  }
  // Reached also when waitid failed, for instance because the child was reaped elsewhere; then
  // neither status nor signal is known.
  pid_ = 0;
}

bool ChildProcess::running() { return pid() > 0; }

int ChildProcess::pid() {
  std::lock_guard lock(mutex_);
  reap();
  return pid_;
}

std::optional<int> ChildProcess::exit_status() {
  std::lock_guard lock(mutex_);
  reap();
  return status_;
}

int ChildProcess::end_signal() {
  std::lock_guard lock(mutex_);
  reap();
  return signal_;
}

// True once no child is left, also when there never was one. The mutex is free during the wait, so
// other threads can kill the child meanwhile.
bool ChildProcess::wait(double seconds) {
  const auto end = after(seconds);
  for (;;) {
    int ended = -1;
    {
      std::lock_guard lock(mutex_);
      reap();
      if (pid_ <= 0) return true;
      // Opened under the mutex while the child is unreaped, so the number can't belong to another
      // process. The descriptor becomes readable when the child ends.
      ended = pidfd_open(pid_);
    }
    const int left = poll_time(end);
    if (ended >= 0) {
      pollfd event{ended, POLLIN, 0};
      ::poll(&event, 1, left);
      ::close(ended);
    } else {
      // Without a descriptor to poll, looks again every millisecond.
      std::this_thread::sleep_for(std::chrono::milliseconds(std::min(left, 1)));
    }
    // `left` was taken before the wait, so a last look decides. wait(0) is thus a plain question.
    if (left == 0) return !running();
  }
}

// `grace` only waits for the child to end by itself and sends nothing. After the kill it may take
// up to 5 seconds more before the child is given up.
void ChildProcess::stop(double grace) {
  if (grace > 0 && wait(grace)) return;
  kill_now();
  if (wait(kLongestKill)) return;
  std::lock_guard lock(mutex_);
  if (pid_ > 0) stragglers().add(pid_);
  pid_ = 0;
}

void ChildProcess::kill_now() {
  std::lock_guard lock(mutex_);
  reap();
  // The minus sign addresses the whole group, so what the child started is killed too, unless it
  // moved to another group.
  if (pid_ > 0) ::kill(-pid_, SIGKILL);
}

void ChildProcess::terminate() {
  std::lock_guard lock(mutex_);
  reap();
  if (pid_ > 0) ::kill(-pid_, SIGTERM);
}

// Tells who holds the server end of a loopback connection. `child` needs a socket of the child on
// the server port, connected to the client port. `not_yet` means that the child only listens
// there, or that it is gone or its open files can't be read. `foreign` means that it has no socket
// on that port.
ChildProcess::Peer ChildProcess::peer(uint16_t server_port, uint16_t client_port) {
  std::lock_guard lock(mutex_);
  reap();
  std::set<uint64_t> sockets;
  if (pid_ <= 0 || !socket_inodes(pid_, &sockets)) return Peer::not_yet;

  constexpr unsigned kListening = 0x0A;
  constexpr unsigned kLoopback = 0x0100007F;  // as the kernel writes 127.0.0.1
  bool listens = false;
  std::ifstream table("/proc/" + std::to_string(pid_) + "/net/tcp");
  // The kernel writes ports in hexadecimal, 8080 as 1F90. The heading yields fewer than 5 values
  // and is skipped, like sockets that aren't the child's.
  for (std::string line; std::getline(table, line);) {
    unsigned local = 0, other = 0, other_address = 0, state = 0;
    unsigned long long inode = 0;
    // "sl: address:port address:port state queues timer retransmits uid timeout inode"
    if (std::sscanf(line.c_str(), " %*u: %*x:%x %x:%x %x %*s %*s %*s %*u %*u %llu", &local,
                    &other_address, &other, &state, &inode) != 5 ||
        local != server_port || !sockets.contains(inode)) {
      continue;
    }
    if (state == kListening) {
      listens = true;
    } else if (other == client_port && other_address == kLoopback) {
      return Peer::child;
    }
  }
  return listens ? Peer::not_yet : Peer::foreign;
}

// True when the program exited by itself in time and its output fitted. A status other than 0 is
// still true, so callers must look at it. Too long an error text is cut but is no failure.
bool run_program(ChildOptions options, double seconds, size_t most_bytes, ProgramOutput* result) {
  // How long what a program started may go on writing after its end.
  constexpr double kLastWords = 5;
  constexpr double kGrace = 2;

  struct Stream {
    Pipe pipe;
    std::string text;
    bool too_long = false;
    bool open = true;

    void read() {
      char buffer[65536];
      const ssize_t length = ::read(pipe.read_fd(), buffer, sizeof buffer);
      if (length == 0 || (length < 0 && errno != EINTR && errno != EAGAIN)) open = false;
      if (length <= 0) return;
      // What exceeds the limit is read and dropped, so the child never blocks on a full pipe. With
      // a limit of 10 and 8 bytes held, a read of 5 keeps 2 and sets too_long.
      const size_t room = most - text.size();
      too_long |= static_cast<size_t>(length) > room;
      text.append(buffer, std::min(static_cast<size_t>(length), room));
    }
    size_t most = 0;
  };
  Stream output, errors;
  output.most = errors.most = most_bytes;
  *result = {};
  if (!output.pipe.ok() || !errors.pipe.ok()) {
    result->start_error = EMFILE;
    return false;
  }
  options.input = -1;
  options.output = output.pipe.write_fd();
  options.errors = errors.pipe.write_fd();

  ChildProcess child;
  result->start_error = child.start(options);
  if (result->start_error != 0) return false;
  // A pipe reports its end only when every write end is closed, ours included.
  output.pipe.close_write();
  errors.pipe.close_write();

  const int pid = child.pid();
  const int ended = pid > 0 ? pidfd_open(pid) : -1;
  bool runs = ended >= 0;
  bool killed = false;
  auto end = after(runs ? seconds : kLastWords);
  while (runs || output.open || errors.open) {
    // poll skips negative descriptors, so finished sources drop out while the indexes stay.
    pollfd events[] = {{output.open ? output.pipe.read_fd() : -1, POLLIN, 0},
                       {errors.open ? errors.pipe.read_fd() : -1, POLLIN, 0},
                       {runs ? ended : -1, POLLIN, 0}};
    const int left = poll_time(end);
    // Each deadline goes one step further. With 10 seconds allowed, SIGTERM goes out at 10,
    // SIGKILL at 12, and at 17 the loop gives up. Once the child has ended, the deadline just
    // stops waiting for others that hold the pipes.
    if (left == 0) {
      if (!runs || killed) break;
      if (result->took_too_long) {
        child.kill_now();
        killed = true;
      } else {
        child.terminate();
        result->took_too_long = true;
      }
      end = after(killed ? kLastWords : kGrace);
      continue;
    }
    if (::poll(events, 3, left) <= 0) continue;
    // Any event counts, as a hang-up without data must also be read to see the end.
    if (events[0].revents) output.read();
    if (events[1].revents) errors.read();
    if (events[2].revents) {
      // The pipes may still hold output, so the loop goes on until both are closed or the last
      // words are over.
      runs = false;
      end = after(kLastWords);
    }
  }
  if (ended >= 0) ::close(ended);
  // The child is reaped here at the latest, which also kills the rest of its group. One that
  // outlived the kill gets no further grace.
  child.stop(runs ? 0 : kLastWords);
  const std::optional<int> status = child.exit_status();
  // A child killed by a signal shows 0 here too; the signal and the return value tell the
  // difference.
  result->status = status.value_or(0);
  result->signal = child.end_signal();
  result->output = std::move(output.text);
  result->errors = std::move(errors.text);
  return status && !result->took_too_long && !output.too_long;
}

}  // namespace kolva::platform
