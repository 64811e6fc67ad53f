/*
 * Starts real processes and checks how they are assigned to a child program. One test uses a shell
 * with a child of its own, the other a long chain of forks; both keep their processes alive until
 * the checks are done.
 */
#include "platform/plugin_barrier.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>

#include "platform/linux/process_table.h"

namespace kolva::platform {
namespace {

TEST(PluginBarrier, HasNoNameForNone) {
  EXPECT_STREQ(plugin_barrier_name(PluginBarrier::guard_missing), "guard_missing");
  EXPECT_STREQ(plugin_barrier_name(PluginBarrier::none), "");
  EXPECT_STREQ(plugin_barrier_name(PluginBarrier(7)), "");
}

TEST(ProcessTable, FindsTheProcessesOfOneChildProgram) {
  // The shell prints its own id and that of `sleep`, then waits, so it remains the parent while
  // the test looks.
  std::FILE* shell = ::popen("sleep 60 & echo $$ $!; wait", "r");
  int shell_pid = 0;
  int sleep_pid = 0;
  ASSERT_EQ(std::fscanf(shell, "%d %d", &shell_pid, &sleep_pid), 2);

  // Asked from the system, because the shell's usual path may be a link to another program.
  const std::string program = process_executable_path(std::to_string(shell_pid));
  EXPECT_TRUE(belongs_to_child(shell_pid, program));
  // `sleep` is a different program and counts only through its parent, the shell.
  EXPECT_TRUE(belongs_to_child(sleep_pid, program));
  EXPECT_FALSE(belongs_to_child(sleep_pid, program + "x"));
  EXPECT_FALSE(belongs_to_child(::getpid(), program));
  EXPECT_FALSE(belongs_to_child(1, program));
  EXPECT_FALSE(is_plugin_process(sleep_pid));

  ::kill(sleep_pid, SIGKILL);
  ::pclose(shell);
  EXPECT_TRUE(belongs_to_child(shell_pid, program));  // gone: it might have been
}

TEST(ProcessTable, FollowsAnyNumberOfParents) {
  int said[2];
  // Nobody writes to this pipe. Its end-of-file, once all write ends are closed, tells the deepest
  // process to leave.
  int ends[2];
  ASSERT_EQ(::pipe(said), 0);
  ASSERT_EQ(::pipe(ends), 0);
  const pid_t child = ::fork();
  if (child == 0) {
    // The new process goes on with the loop while its parent waits, so 40 rounds below the first
    // child make a chain of 41. The waiting parents close their write end first; one left open
    // would keep the end-of-file from arriving.
    for (int depth = 0; depth < 40; ++depth) {
      const pid_t next = ::fork();
      if (next == 0) continue;
      ::close(ends[1]);
      ::waitpid(next, nullptr, 0);
      ::_exit(0);
    }
    ::close(ends[1]);
    pid_t self = ::getpid();
    const ssize_t written = ::write(said[1], &self, sizeof(self));
    ::_exit(written > 0 && ::read(ends[0], &self, sizeof(self)) == 0 ? 0 : 1);
  }
  pid_t deepest = 0;
  ASSERT_EQ(::read(said[0], &deepest, sizeof(deepest)), ssize_t{sizeof(deepest)});
  // A fork without exec keeps the program, so the whole chain runs the test's own executable.
  const std::string program = process_executable_path("self");
  EXPECT_TRUE(belongs_to_child(deepest, program));
  EXPECT_FALSE(belongs_to_child(deepest, program + "x"));
  // Must come before the wait: closing the last write end lets the deepest process exit, and its
  // parents follow one by one.
  for (const int fd : {said[0], said[1], ends[0], ends[1]}) ::close(fd);
  ::waitpid(child, nullptr, 0);
}

}  // namespace
}  // namespace kolva::platform
