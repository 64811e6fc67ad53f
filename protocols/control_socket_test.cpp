/*
 * Tests the socket layer on real sockets in temporary folders, with both ends in this one process
 * and one thread. That works because the kernel completes a connection before it is accepted and
 * buffers small frames before they are read. Deadlines of 5,000 ms only bound a failing run, while
 * `{}` as a deadline waits without end and is used where data, a closed peer or a signal must end
 * the wait.
 */
#include "protocols/control_socket.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora::control_socket {
namespace {

using kolva::platform::TestFolder;

TEST(ControlSocket, TurnsChannelNamesIntoPaths) {
  EXPECT_EQ(control_socket_path("dev", "/tmp/x"), "/tmp/x/kolva-dev.sock");
  EXPECT_EQ(control_socket_path("a-1", "/tmp/x/"), "/tmp/x/kolva-a-1.sock");
  for (const std::string& name :
       {std::string(), std::string("Dev"), std::string("a_b"), std::string("a/b"),
        std::string("com.kolva"), std::string(33, 'a')}) {
    EXPECT_EQ(control_socket_path(name, "/tmp/x"), "") << name;
  }
  EXPECT_EQ(control_socket_path("dev", "tmp"), "");

  // The slash and 102 letters make 103 bytes, the longest path taken; one letter more is too long.
  EXPECT_EQ(split_socket_path("/" + std::string(102, 'a'), nullptr, nullptr), 0);
  EXPECT_EQ(split_socket_path("/" + std::string(103, 'a'), nullptr, nullptr), ENAMETOOLONG);
  for (const char* path : {"", "a", "/a/", "/a/..", "/a/b\x7F"}) {
    EXPECT_EQ(split_socket_path(path, nullptr, nullptr), EINVAL) << path;
  }
}

// The variable holds for the whole process, so it is unset again. Only EXPECTs stand in between,
// because a failing ASSERT would return early and leave it set for later tests.
TEST(ControlSocket, KeepsASandboxedHomeApartFromTheUsersOwn) {
  const TestFolder home;
  ::setenv("KOLVA_HOME", home.path().c_str(), 1);
  EXPECT_EQ(control_socket_folder(), home / "run");
  EXPECT_EQ(make_control_socket_folder(), home / "run");
  EXPECT_EQ(check_directory(home / "run", ::geteuid()), 0);
  ::unsetenv("KOLVA_HOME");
  EXPECT_NE(control_socket_folder(), home / "run");
}

TEST(ControlSocket, TrustsOnlyAFolderOfTheUserAlone) {
  const TestFolder folder;
  ASSERT_EQ(::mkdir((folder / "open").c_str(), 0755), 0);
  // The umask can take bits from the mode given to mkdir: under 077 the folder would be 0700 and
  // pass the check. chmod sets 0755 regardless.
  ASSERT_EQ(::chmod((folder / "open").c_str(), 0755), 0);
  std::filesystem::create_directory_symlink(folder.path(), folder / "link");
  struct {
    const char* name;
    int error;
  } cases[] = {{"open", EACCES}, {"link", ELOOP}, {"missing", ENOENT}};
  for (const auto& [name, error] : cases) {
    const std::string path = control_socket_path("dev", folder / name);
    Listener listener;
    Fd fd;
    EXPECT_EQ(open_listener(path, {}, &listener), error) << name;
    // A missing folder is among the errors that are retried; the deadline of 0 ends it after one
    // attempt.
    EXPECT_EQ(connect_socket(path, {}, Deadline::after_ms(0), -1, &fd), error) << name;
  }
}

TEST(ControlSocket, TellsALivingServerFromADeadOne) {
  const TestFolder folder;
  const std::string path = folder / "kolva-dev.sock";
  Listener first;
  Listener second;
  ASSERT_EQ(open_listener(path, {}, &first), 0);
  // The refusal holds even within one process.
  EXPECT_EQ(open_listener(path, {}, &second), EADDRINUSE);

  // As after kill -9: the file stays, nobody holds its lock.
  first.bound = false;
  // With `bound` false it gives up the lock but leaves the socket file, so the next open_listener
  // has to take over from a dead server.
  close_listener(&first);
  ASSERT_TRUE(std::filesystem::is_socket(path));
  EXPECT_EQ(open_listener(path, {}, &second), 0);

  // What somebody else put there is not ours to remove.
  ::unlink(path.c_str());
  ASSERT_TRUE(kolva::platform::write_file_atomically(path, "mine"));
  // `second` bound a socket at this path, but another file has replaced it since, and closing must
  // leave that file alone.
  close_listener(&second);
  EXPECT_TRUE(kolva::platform::file_exists(path));
  EXPECT_EQ(open_listener(path, {}, &second), EEXIST);
  EXPECT_TRUE(kolva::platform::file_exists(path));
}

TEST(ControlSocket, RefusesStrangersWithoutAWord) {
  const TestFolder folder;
  const std::string path = folder / "kolva-dev.sock";
  Listener listener;
  ASSERT_EQ(open_listener(path, {}, &listener), 0);
  EXPECT_EQ(accept_client(listener.fd.get(), {}), -1);
  EXPECT_EQ(errno, EAGAIN);

  ControlSocketOptions refuse_process;
  // Both ends belong to this process, so the peer's id is our own and the callback refuses it.
  refuse_process.refuse_peer = [](int32_t pid) { return pid == ::getpid(); };
  ControlSocketOptions refuse_user;
  refuse_user.peer_uid = ::geteuid() + 1;
  for (const ControlSocketOptions& options : {refuse_process, refuse_user}) {
    Fd client;
    // Connecting succeeds before anybody accepts, so the client learns of the refusal only when
    // its connection closes.
    ASSERT_EQ(connect_socket(path, {}, Deadline::after_ms(5000), -1, &client), 0);
    EXPECT_EQ(accept_client(listener.fd.get(), options), -1);
    EXPECT_EQ(errno, EACCES);
    ControlMessage message;
    EXPECT_EQ(read_frame(client.get(), -1, Deadline::after_ms(5000), &message), ECONNRESET);
  }
  Fd client;
  // The same check from the client's side: the server runs as our own user, not as the one
  // expected. EACCES isn't retried, so this returns at once.
  EXPECT_EQ(connect_socket(path, refuse_user, Deadline::after_ms(5000), -1, &client), EACCES);
}

TEST(ControlSocket, ReadsWholeFramesOrNothing) {
  std::vector<uint8_t> packet;
  ASSERT_TRUE(build_control_packet(ControlMessageType::ping, {}, "abc", &packet));
  std::vector<uint8_t> too_long = packet;
  // The length starts at byte 8, lowest byte first, so these two bytes make 1 + 65,536. The header
  // alone is refused, though no such payload follows.
  too_long[8] = 1;
  too_long[10] = 1;  // 65,537 bytes
  const std::vector<uint8_t> cut(packet.begin(), packet.end() - 1);
  struct {
    std::vector<uint8_t> sent;
    int error;
  } cases[] = {{packet, 0}, {too_long, EOVERFLOW}, {cut, ECONNRESET}};
  for (const auto& [sent, error] : cases) {
    int ends[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    const Fd reader(ends[0]);
    Fd writer(ends[1]);
    ASSERT_EQ(write_frame(writer.get(), -1, {}, sent), 0);
    // Closing ends the stream after the bytes sent. Without it the cut frame would keep the reader
    // waiting for its last byte for ever.
    writer.reset();
    ControlMessage message;
    EXPECT_EQ(read_frame(reader.get(), -1, {}, &message), error);
  }
}

TEST(ControlSocket, WaitsEndWithTheDeadlineOrASignal) {
  int ends[2];
  ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
  const Fd reader(ends[0]);
  const Fd writer(ends[1]);
  Wakeup wakeup;
  ASSERT_TRUE(wakeup.ok());
  ControlMessage message;
  EXPECT_EQ(read_frame(reader.get(), wakeup.read_fd(), Deadline::after_ms(1), &message), ETIMEDOUT);
  wakeup.signal();
  // Nothing drains the signal, so it also ends the connection attempt below, which would otherwise
  // retry without end for want of a socket file.
  EXPECT_EQ(read_frame(reader.get(), wakeup.read_fd(), {}, &message), ECANCELED);
  Fd fd;
  const TestFolder folder;
  EXPECT_EQ(connect_socket(folder / "none.sock", {}, {}, wakeup.read_fd(), &fd), ECANCELED);
}

}  // namespace
}  // namespace mivora::control_socket
