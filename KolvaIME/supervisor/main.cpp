// Keeps the input method running: kolva-supervisor PROGRAM [ARGUMENT...]
//
// The input-method bus does not start a program again that died. After a crash the
// program comes back at once, told to become the input method again. A program that
// keeps crashing is given up, and one that ends well ends this one too.

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <deque>
#include <vector>

#include "platform/system_facts.h"

namespace {

constexpr size_t kCrashLimit = 5;
constexpr uint64_t kCrashPeriodMs = 60'000;

pid_t start(std::vector<char*> command, bool again, const sigset_t& mask) {
  static char select[] = "--select";
  if (again) command.push_back(select);
  command.push_back(nullptr);
  const pid_t parent = getpid();
  const pid_t child = fork();
  if (child != 0) return child;
  prctl(PR_SET_PDEATHSIG, SIGTERM);
  if (getppid() != parent) _exit(0);
  sigprocmask(SIG_SETMASK, &mask, nullptr);
  execv(command[0], command.data());
  std::perror(command[0]);
  _exit(127);
}

// The child's status, once it has ended.
int wait_for(pid_t child, const sigset_t& signals, bool* asked_to_end) {
  for (;;) {
    const int signal = sigwaitinfo(&signals, nullptr);
    if (signal == SIGCHLD) {
      int status = 0;
      if (waitpid(child, &status, WNOHANG) == child) return status;
    } else if (signal > 0) {
      *asked_to_end = true;
      kill(child, SIGTERM);
    }
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) {
    std::fputs("usage: kolva-supervisor PROGRAM [ARGUMENT...]\n", stderr);
    return 2;
  }
  const std::vector<char*> command(argv + 1, argv + argc);
  sigset_t signals;
  sigset_t before;
  sigemptyset(&signals);
  for (const int signal : {SIGTERM, SIGINT, SIGHUP, SIGCHLD}) sigaddset(&signals, signal);
  sigprocmask(SIG_BLOCK, &signals, &before);

  std::deque<uint64_t> crashes;
  for (;;) {
    const pid_t child = start(command, !crashes.empty(), before);
    if (child < 0) {
      std::perror("kolva-supervisor");
      return 1;
    }
    bool asked_to_end = false;
    const int status = wait_for(child, signals, &asked_to_end);
    if (WIFEXITED(status) && WEXITSTATUS(status) == 0) return 0;
    if (asked_to_end) return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);

    const uint64_t now = kolva::platform::monotonic_ms();
    crashes.push_back(now);
    while (now - crashes.front() > kCrashPeriodMs) crashes.pop_front();
    if (crashes.size() >= kCrashLimit) {
      std::fputs("kolva-supervisor: the input method keeps ending; giving up\n", stderr);
      return 1;
    }
  }
}
