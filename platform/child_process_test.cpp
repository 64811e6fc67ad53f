/*
 * Runs real programs such as the shell, `cat` and `sleep`, and checks what is left of them. The
 * first tests cover whole runs with their output, limits and reasons for failure; the others start
 * a child and deal with its pipes, environment, sockets and starting thread. Long time limits only
 * keep a broken test from hanging, while short ones are there to run out.
 */
#include "platform/child_process.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <string>
#include <thread>

#include "platform/files.h"
#include "platform/linux/process_table.h"
#include "platform/test_folder.h"

namespace kolva::platform {
namespace {

constexpr double kLong = 60;
constexpr size_t kMost = 8u << 20;

ChildOptions shell(const std::string& script) { return {"/bin/sh", {"-c", script}}; }

// The process that a script wrote into a file has ended. Nobody may have reaped it yet.
bool gone(const std::string& file) {
  std::string pid;
  if (!read_file(file, 100, &pid)) return false;
  // Looks up to 6000 times, 10 ms apart, so for about a minute.
  for (int i = 0; i < 6000; ++i) {
    // Going through `stoi` drops the line break that `echo` left in the file. An empty path counts
    // as ended, which also covers a process that is dead but not yet reaped.
    if (process_executable_path(std::to_string(std::stoi(pid))).empty()) return true;
    ::usleep(10'000);
  }
  return false;
}

TEST(RunProgram, KeepsWhatAProgramSays) {
  ProgramOutput said;
  ChildOptions options = shell(R"(cat; printf '%s|' "$0" "$@"; echo oops >&2; exit 2)");
  // After `-c` and the script, the first argument becomes `$0` and the rest `$@`; `printf` repeats
  // its format for each. The `cat` ends at once because there is nothing to read.
  options.arguments.insert(options.arguments.end(), {"a", "b c"});
  ASSERT_TRUE(run_program(options, kLong, kMost, &said));
  EXPECT_EQ(said.status, 2);
  EXPECT_EQ(said.output, "a|b c|");
  EXPECT_EQ(said.errors, "oops\n");
}

TEST(RunProgram, HearsAsMuchAsItMay) {
  ProgramOutput said;
  const std::string zeros = "head -c " + std::to_string(kMost) + " /dev/zero";
  ASSERT_TRUE(run_program(shell(zeros), kLong, kMost, &said));
  EXPECT_EQ(said.output.size(), kMost);
  // One byte over the limit makes the run fail.
  EXPECT_FALSE(run_program(shell(zeros + "; printf x"), kLong, kMost, &said));
  // Too much on the error stream is no failure, and it takes nothing from the limit of the output.
  ASSERT_TRUE(run_program(shell(zeros + " >&2; printf x >&2; printf y"), kLong, kMost, &said));
  EXPECT_EQ(said.output, "y");
}

TEST(RunProgram, TellsWhyAProgramDidNotEndWell) {
  ProgramOutput said;
  EXPECT_FALSE(run_program({"/nonexistent/program"}, kLong, kMost, &said));
  EXPECT_EQ(said.start_error, ENOENT);
  // `$$` is the shell itself, so it dies by the signal after its output is written.
  EXPECT_FALSE(run_program(shell("echo early; kill -9 $$"), kLong, kMost, &said));
  EXPECT_EQ(said.signal, SIGKILL);
  EXPECT_EQ(said.output, "early\n");
}

TEST(RunProgram, KillsOneThatDoesNotWantToEnd) {
  ProgramOutput said;
  // The trap writes but doesn't exit, so the shell goes on after being asked to end. It runs the
  // trap once the current `sleep` is over, within the two seconds before the kill.
  const std::string last = "trap 'head -c 100000 /dev/zero' TERM; echo; ";
  EXPECT_FALSE(run_program(shell(last + "while :; do sleep 1; done"), 0.5, kMost, &said));
  EXPECT_TRUE(said.took_too_long);
  EXPECT_EQ(said.signal, SIGKILL);
  // The line break from `echo` and the 100,000 bytes of the trap: output after the time limit is
  // kept too.
  EXPECT_EQ(said.output.size(), 100001);
}

TEST(RunProgram, LeavesNoProcessBehind) {
  TestFolder folder;
  ProgramOutput said;
  // The background `sleep` closes its output and errors, so it doesn't hold the pipes open and
  // only the process group leads to it.
  const std::string slow = "sleep 3600 >&- 2>&- & echo $! > " + folder / "pid" + "; ";
  EXPECT_FALSE(run_program(shell(slow + "wait"), 0.2, kMost, &said));
  EXPECT_TRUE(gone(folder / "pid"));
  // Here the shell ends normally, and the process it left in the background must go all the same.
  EXPECT_TRUE(run_program(shell(slow + "echo done"), kLong, kMost, &said));
  EXPECT_EQ(said.output, "done\n");
  EXPECT_TRUE(gone(folder / "pid"));
}

TEST(ChildProcess, TalksThroughPipesAndEndsWithItsInput) {
  Pipe to, from;
  ChildOptions options{"/bin/cat"};
  options.input = to.read_fd();
  options.output = from.write_fd();
  ChildProcess child;
  ASSERT_EQ(child.start(options), 0);
  // The child has its own copies of these ends, so ours can go.
  to.close_read();
  from.close_write();
  ASSERT_EQ(::write(to.write_fd(), "hello", 5), 5);
  char buffer[8] = {};
  EXPECT_EQ(::read(from.read_fd(), buffer, sizeof buffer), 5);
  EXPECT_STREQ(buffer, "hello");
  EXPECT_TRUE(child.running());
  // This was the last write end, so `cat` reads the end of its input and exits with 0 before the
  // grace is over.
  to.close_write();
  child.stop(kLong);
  EXPECT_EQ(child.exit_status(), 0);
  EXPECT_EQ(child.pid(), 0);
}

TEST(ChildProcess, GetsAFewVariablesAndNoOpenFiles) {
  // `ours` is never used: it stays open during the start, so that a leaked descriptor would raise
  // the count of `ls`.
  Pipe ours, from;
  ::setenv("KOLVA_SECRET", "x", 1);
  ChildOptions options = shell("env | grep -c -e SECRET -e ADDED; ls /proc/self/fd | wc -l");
  options.environment = {"ADDED=1"};
  options.output = from.write_fd();
  ChildProcess child;
  ASSERT_EQ(child.start(options), 0);
  ASSERT_TRUE(child.wait(kLong));
  char buffer[32] = {};
  EXPECT_GT(::read(from.read_fd(), buffer, sizeof buffer - 1), 0);
  // The 1 is the line with ADDED; a variable inherited from us would make it 2.
  EXPECT_STREQ(buffer, "1\n4\n");  // the fourth is the folder that ls reads
  EXPECT_EQ(ChildProcess().start({"/nonexistent"}), ENOENT);
}

TEST(ChildProcess, KnowsWhetherAConnectionReachesIt) {
  // Here the listener is ours: another program than the child.
  const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = ::htonl(INADDR_LOOPBACK);
  // Port 0 lets the system choose a free one, which `getsockname` then tells.
  ASSERT_EQ(::bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  ASSERT_EQ(::listen(listener, 1), 0);
  socklen_t size = sizeof address;
  ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
  const uint16_t server = ::ntohs(address.sin_port);
  const int client = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // Succeeds without an `accept`, as the system completes the connection and queues it at the
  // listener.
  ASSERT_EQ(::connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  ::getsockname(client, reinterpret_cast<sockaddr*>(&address), &size);
  const uint16_t port = ::ntohs(address.sin_port);

  ChildProcess child;
  ASSERT_EQ(child.start({"/bin/sleep", {"3600"}}), 0);
  EXPECT_EQ(child.peer(server, port), ChildProcess::Peer::foreign);
  // A child that is handed the listener owns it.
  ChildOptions heir{"/bin/sleep", {"3600"}};
  heir.input = listener;
  ASSERT_EQ(child.start(heir), 0);
  // The child holds the listener, but the connection still waits in its queue.
  EXPECT_EQ(child.peer(server, port), ChildProcess::Peer::not_yet);
  // The accepted end of the connection becomes the input of the next child, which makes that child
  // its owner.
  heir.input = ::accept(listener, nullptr, nullptr);
  ASSERT_EQ(child.start(heir), 0);
  EXPECT_EQ(child.peer(server, port), ChildProcess::Peer::child);
  for (const int fd : {listener, client, heir.input}) ::close(fd);
}

TEST(ChildProcess, EndsWithTheThreadThatStartedIt) {
  ChildProcess child;
  std::thread([&child] {
    ChildOptions options{"/bin/sleep", {"3600"}};
    options.ends_with_thread = true;
    ASSERT_EQ(child.start(options), 0);
    // The wish counts from the moment that the program itself runs.
    while (process_executable_path(std::to_string(child.pid())).find("sleep") ==
           std::string::npos) {
      ::usleep(1000);
    }
  }).join();
  EXPECT_TRUE(child.wait(kLong));
  // No status means that a signal ended it, not that the `sleep` ran out.
  EXPECT_FALSE(child.exit_status());
}

}  // namespace
}  // namespace kolva::platform
