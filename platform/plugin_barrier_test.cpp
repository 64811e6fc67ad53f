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
  std::FILE* shell = ::popen("sleep 60 & echo $$ $!; wait", "r");
  int shell_pid = 0;
  int sleep_pid = 0;
  ASSERT_EQ(std::fscanf(shell, "%d %d", &shell_pid, &sleep_pid), 2);

  const std::string program = process_executable_path(std::to_string(shell_pid));
  EXPECT_TRUE(belongs_to_child(shell_pid, program));
  EXPECT_TRUE(belongs_to_child(sleep_pid, program));
  EXPECT_FALSE(belongs_to_child(sleep_pid, program + "x"));
  EXPECT_FALSE(belongs_to_child(::getpid(), program));
  EXPECT_FALSE(belongs_to_child(1, program));
  EXPECT_FALSE(is_plugin_process(sleep_pid));

  ::kill(sleep_pid, SIGKILL);
  ::pclose(shell);
}

}  // namespace
}  // namespace kolva::platform
