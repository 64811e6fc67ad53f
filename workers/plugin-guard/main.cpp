// Starts one plugin for the input method, stays beside it for its whole life, and
// ends it with everything it has started. protocols/plugin_guard.h tells how.
//
// Processes whose parent has ended become children of the guard, so whatever the
// plugin starts can be found among the guard's descendants, also what left the
// plugin's process group.

#include <dirent.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/signalfd.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <map>

#include "protocols/plugin_guard.h"

namespace {

using mivora::plugin_guard::kAnswerFd;
using mivora::plugin_guard::kGuardFailed;
using mivora::plugin_guard::kRequestFd;
using mivora::plugin_guard::ProcessFacts;
using mivora::plugin_guard::Request;

constexpr int kStopPasses = 16;

void answer(const std::string& line) {
  std::string_view rest = line;
  while (!rest.empty()) {
    const ssize_t written = ::write(kAnswerFd, rest.data(), rest.size());
    if (written < 0 && errno != EINTR) return;
    rest.remove_prefix(written < 0 ? 0 : static_cast<size_t>(written));
  }
}

[[noreturn]] void fail(const char* stage, int number) {
  answer(std::string("error ") + stage + " " + std::to_string(number) + "\n");
  ::_exit(kGuardFailed);
}

// 0 at the end of the file.
ssize_t read_some(int fd, void* out, size_t size) {
  ssize_t count = 0;
  do {
    count = ::read(fd, out, size);
  } while (count < 0 && errno == EINTR);
  return count;
}

std::string read_exactly(size_t size) {
  std::string bytes(size, '\0');
  for (size_t got = 0; got < size;) {
    const ssize_t count = read_some(kRequestFd, bytes.data() + got, size - got);
    if (count <= 0) fail("request", EINVAL);
    got += static_cast<size_t>(count);
  }
  return bytes;
}

Request read_request() {
  const std::string head = read_exactly(mivora::plugin_guard::kMagic.size() + 4);
  const uint32_t length = mivora::plugin_guard::read_number(std::string_view(head).substr(4));
  Request request;
  if (!head.starts_with(mivora::plugin_guard::kMagic) || length == 0 ||
      length > mivora::plugin_guard::kMaxBody ||
      !mivora::plugin_guard::decode_body(read_exactly(length), &request)) {
    fail("request", EINVAL);
  }
  return request;
}

// Everything that descends from the guard, with its start time.
std::map<int, uint64_t> descendants() {
  std::map<int, ProcessFacts> all;
  DIR* folder = ::opendir("/proc");
  if (!folder) return {};
  while (const dirent* entry = ::readdir(folder)) {
    const int pid = std::atoi(entry->d_name);
    if (pid > 0) all[pid] = mivora::plugin_guard::process_facts(pid);
  }
  ::closedir(folder);
  std::map<int, uint64_t> found;
  const int self = ::getpid();
  for (const auto& [pid, facts] : all) {
    int parent = facts.parent;
    for (size_t steps = 0; parent > 0 && parent != self && steps < all.size(); ++steps) {
      const auto next = all.find(parent);
      parent = next == all.end() ? 0 : next->second.parent;
    }
    if (parent == self) found[pid] = facts.start_time;
  }
  return found;
}

void signal_same(int pid, uint64_t start_time, int signal) {
  if (mivora::plugin_guard::process_start_time(pid) == start_time) ::kill(pid, signal);
}

// First stops them all, so that none starts another while it is looked for.
void kill_descendants() {
  std::map<int, uint64_t> stopped;
  for (int pass = 0; pass < kStopPasses; ++pass) {
    bool added = false;
    for (const auto& [pid, start_time] : descendants()) {
      if (!stopped.emplace(pid, start_time).second) continue;
      signal_same(pid, start_time, SIGSTOP);
      added = true;
    }
    if (!added) break;
  }
  for (const auto& [pid, start_time] : stopped) signal_same(pid, start_time, SIGKILL);
}

int exit_status(int plugin) {
  int status = 0;
  while (::waitpid(plugin, &status, 0) < 0) {
    if (errno != EINTR) return 1;
  }
  if (WIFEXITED(status)) return WEXITSTATUS(status);
  return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : 1;
}

// The plugin's id stays its own, and its group's, until it is waited for.
[[noreturn]] void end_all(int plugin) {
  ::kill(-plugin, SIGSTOP);
  kill_descendants();
  ::kill(-plugin, SIGKILL);
  ::kill(plugin, SIGKILL);
  const int status = exit_status(plugin);
  // What loses its parent becomes the guard's child: until there is none.
  do {
    kill_descendants();
  } while (::waitpid(-1, nullptr, 0) > 0 || errno == EINTR);
  ::_exit(status);
}

// Waits for orphans of the plugin; true when the plugin itself has ended.
bool plugin_ended(int plugin) {
  for (;;) {
    siginfo_t info{};
    if (::waitid(P_ALL, 0, &info, WEXITED | WNOHANG | WNOWAIT) != 0 || info.si_pid == 0) {
      return false;
    }
    if (info.si_pid == plugin) return true;
    ::waitpid(info.si_pid, nullptr, 0);
  }
}

std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> all;
  for (std::string& text : texts) all.push_back(text.data());
  all.push_back(nullptr);
  return all;
}

[[noreturn]] void become_plugin(Request& request, int guard, int go, int failure) {
  const std::vector<char*> arguments = pointers(request.arguments);
  const std::vector<char*> environment = pointers(request.environment);
  for (int signal = 1; signal < NSIG; ++signal) ::signal(signal, SIG_DFL);
  sigset_t none;
  ::sigemptyset(&none);
  ::sigprocmask(SIG_SETMASK, &none, nullptr);
  // A guard that is killed takes the plugin along.
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  char byte = 0;
  if (::getppid() != guard || read_some(go, &byte, 1) != 1) ::_exit(kGuardFailed);
  ::close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
  if (::chdir(request.folder.c_str()) == 0) {
    ::execve(request.program.c_str(), arguments.data(), environment.data());
  }
  const int error = errno;
  const ssize_t told = ::write(failure, &error, sizeof(error));
  ::_exit(told > 0 ? kGuardFailed : 1);
}

// The plugin's process, which runs its program when this returns.
int start_plugin(Request& request) {
  int go[2];
  int failure[2];
  if (::pipe2(go, O_CLOEXEC) != 0 || ::pipe2(failure, O_CLOEXEC) != 0) fail("spawn", errno);
  const int guard = ::getpid();
  const int plugin = ::fork();
  if (plugin < 0) fail("spawn", errno);
  if (plugin == 0) {
    ::setpgid(0, 0);
    ::close(go[1]);
    become_plugin(request, guard, go[0], failure[1]);
  }
  ::setpgid(plugin, plugin);
  ::close(go[0]);
  ::close(failure[1]);
  const auto give_up = [plugin](const char* stage, int number) {
    ::kill(plugin, SIGKILL);
    exit_status(plugin);
    fail(stage, number);
  };
  const uint64_t start_time = mivora::plugin_guard::process_start_time(plugin);
  if (start_time == 0) give_up("separation", 1);
  if (::write(go[1], "", 1) != 1) give_up("spawn", errno);
  int error = 0;  // the pipe closes with the start of the program
  if (read_some(failure[0], &error, sizeof(error)) != 0) give_up("spawn", error);
  ::close(go[1]);
  ::close(failure[0]);
  answer("ok " + std::to_string(plugin) + " " + std::to_string(start_time) + " 0\n");
  return plugin;
}

// Else the guard would hold the plugin's pipes open.
void let_go_of_pipes() {
  const int null = ::open("/dev/null", O_RDWR);
  for (int fd = 0; fd <= 2; ++fd) {
    if (null < 0) {
      ::close(fd);
    } else {
      ::dup2(null, fd);
    }
  }
  if (null > 2) ::close(null);
}

int watch_signals() {
  ::signal(SIGPIPE, SIG_IGN);
  sigset_t signals;
  ::sigemptyset(&signals);
  for (const int signal : {SIGTERM, SIGINT, SIGHUP, SIGCHLD}) {
    ::signal(signal, SIG_DFL);  // an inherited "ignore" would drop it
    ::sigaddset(&signals, signal);
  }
  ::sigprocmask(SIG_BLOCK, &signals, nullptr);
  const int fd = ::signalfd(-1, &signals, SFD_CLOEXEC);
  if (fd < 0) fail("request", errno);
  return fd;
}

}  // namespace

int main() {
  ::fcntl(kRequestFd, F_SETFD, FD_CLOEXEC);
  ::fcntl(kAnswerFd, F_SETFD, FD_CLOEXEC);
  if (::prctl(PR_SET_CHILD_SUBREAPER, 1) != 0) fail("separation", errno);
  const int signals = watch_signals();
  Request request = read_request();
  const int plugin = start_plugin(request);
  let_go_of_pipes();
  for (;;) {
    pollfd waits[] = {{signals, POLLIN, 0}, {kRequestFd, POLLIN, 0}};
    if (::poll(waits, 2, -1) < 0) {
      if (errno == EINTR) continue;
      break;
    }
    if (waits[0].revents != 0) {
      signalfd_siginfo signal{};
      if (read_some(signals, &signal, sizeof(signal)) <= 0 || signal.ssi_signo != SIGCHLD ||
          plugin_ended(plugin)) {
        break;
      }
    }
    if (waits[1].revents != 0) {
      char bytes[64];
      if (read_some(kRequestFd, bytes, sizeof(bytes)) <= 0) break;
      answer("noted\n");  // descendants can be found at any time
    }
  }
  end_all(plugin);
}
