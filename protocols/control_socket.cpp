/*
 * Finds the control channel's Unix socket, connects to it and moves whole frames over nonblocking
 * descriptors. Reads and writes try the system call first and go to wait_fd when it would block;
 * there the deadline and the wake descriptor can end them. A frame is read in two steps, header
 * and then payload, since only the checked header tells how much follows. connect_socket repeats
 * connect_once, which looks at the folder before connecting and at the peer's user afterwards.
 */
#include "protocols/control_socket.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "platform/files.h"
#include "protocols/control_socket_internal.h"

namespace mivora {
namespace {

// The longest name gives a file name of 6 + 32 + 5 = 43 bytes. Of the 103 bytes of a path that
// leaves 59 for the folder, without the slash between them.
constexpr size_t kLongestChannel = 32;
constexpr size_t kLongestPath = 103;  // what every peer can address

// An unset, empty or relative value counts as not set. Final slashes go, but the root stays:
// "/a//" becomes "/a" and "//" becomes "/".
std::string environment_path(const char* name) {
  const char* value = std::getenv(name);
  if (!value || value[0] != '/') return "";
  std::string path = value;
  while (path.size() > 1 && path.back() == '/') path.pop_back();
  return path;
}

}  // namespace

// Reads the environment on each call, so a changed variable moves the folder at once. The user id
// in the last choice gives each user a folder of their own.
std::string control_socket_folder() {
  if (const std::string home = environment_path("KOLVA_HOME"); !home.empty()) return home + "/run";
  if (std::string runtime = environment_path("XDG_RUNTIME_DIR"); !runtime.empty()) return runtime;
  return "/tmp/kolva-" + std::to_string(::geteuid());
}

// A failure gives "", which control_socket_path turns into an empty path in its turn.
std::string make_control_socket_folder() {
  std::string folder = control_socket_folder();
  return kolva::platform::create_directories(folder) ? folder : "";
}

std::string control_socket_path(const std::string& channel) {
  return control_socket_path(channel, control_socket_folder());
}

std::string control_socket_path(const std::string& channel, const std::string& folder) {
  const bool named = !channel.empty() && channel.size() <= kLongestChannel &&
                     std::all_of(channel.begin(), channel.end(), [](char c) {
                       // With neither "/" nor "." allowed, a channel name stays a single path
                       // component.
                       return c == '-' || (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z');
                     });
  if (!named || folder.empty()) return "";
  std::string path = folder + (folder.back() == '/' ? "" : "/") + "kolva-" + channel + ".sock";
  // Called for its verdict alone: it refuses a relative folder and a path over the limit.
  return control_socket::split_socket_path(path, nullptr, nullptr) == 0 ? path : "";
}

namespace control_socket {

using std::chrono::steady_clock;

// Zero gives a deadline that has passed at once, which still allows connect_socket one attempt.
Deadline Deadline::after_ms(int64_t ms) {
  Deadline deadline;
  deadline.infinite = ms < 0;
  if (!deadline.infinite) deadline.end = steady_clock::now() + std::chrono::milliseconds(ms);
  return deadline;
}

int Deadline::poll_timeout_ms() const {
  if (infinite) return -1;
  const int64_t left = std::chrono::nanoseconds(end - steady_clock::now()).count();
  if (left <= 0) return 0;
  // Rounds up, so that poll doesn't wake early and spin: 1,200,000 ns give 2 ms. Less than 1,000
  // ns over a whole millisecond is dropped. The cap of about 12 days keeps the value within an
  // int; wait_fd simply polls again after it.
  return static_cast<int>(std::min<int64_t>((left + 999'000) / 1'000'000, 0x3fffffff));
}

// Closes what it holds before it takes the new descriptor, so it must not be given the one it
// already has.
void Fd::reset(int fd) {
  if (fd_ >= 0) ::close(fd_);
  fd_ = fd;
}

Wakeup::Wakeup() {
  int ends[2];
  // Both ends are nonblocking: signal() must not hang on a full pipe, and drain() has to stop at
  // an empty one. After a failure both stay -1 and ok() is false.
  if (::pipe2(ends, O_NONBLOCK | O_CLOEXEC) != 0) return;
  read_end_.reset(ends[0]);
  write_end_.reset(ends[1]);
}

void Wakeup::signal() {
  const char byte = 1;
  // A full pipe is readable already.
  while (write_end_ && ::write(write_end_.get(), &byte, 1) < 0 && errno == EINTR) {
  }
}

// Takes all waiting bytes, so several signals count as one. A signal that arrives meanwhile may be
// taken too, so look at what was signalled after this call, not before.
void Wakeup::drain() {
  char bytes[64];
  while (read_end_ && ::read(read_end_.get(), bytes, sizeof(bytes)) > 0) {
  }
}

int split_socket_path(const std::string& path, std::string* folder, std::string* name) {
  // A null byte would end the path early once it is passed on as a C string.
  if (path.empty() || path[0] != '/' || path.find('\0') != std::string::npos) return EINVAL;
  if (path.size() > kLongestPath) return ENAMETOOLONG;
  const size_t slash = path.rfind('/');
  const std::string last = path.substr(slash + 1);
  const bool control =
      std::any_of(last.begin(), last.end(), [](unsigned char c) { return c < 0x20 || c == 0x7F; });
  if (last.empty() || last == "." || last == ".." || control) return EINVAL;
  // "/a/b" gives "/a" and "b"; "/b" gives "/" and "b".
  if (folder) *folder = slash == 0 ? "/" : path.substr(0, slash);
  if (name) *name = last;
  return 0;
}

int check_directory(const std::string& path, uid_t uid) {
  struct stat status;
  // lstat looks at a link itself, where stat would follow it and hide it from the next check.
  if (::lstat(path.c_str(), &status) != 0) return errno;
  if (S_ISLNK(status.st_mode)) return ELOOP;
  if (!S_ISDIR(status.st_mode)) return ENOTDIR;
  // The conditional covers the whole "or". Mode 0700 passes; 0755 leaves 055 under the mask and
  // gives EACCES.
  return status.st_uid != uid || (status.st_mode & 077) != 0 ? EACCES : 0;
}

int wait_fd(int fd, short events, int wake_fd, const Deadline& deadline) {
  for (;;) {
    pollfd waits[] = {{fd, events, 0}, {wake_fd, POLLIN, 0}};
    const int ready = ::poll(waits, wake_fd >= 0 ? 2 : 1, deadline.poll_timeout_ms());
    if (ready < 0 && errno != EINTR) return errno;
    if (ready > 0) {
      // Checked first, so a signal wins even when `fd` is ready too. Without a wake descriptor
      // this entry isn't polled and keeps its 0.
      if (waits[1].revents != 0) return ECANCELED;
      if ((waits[0].revents & POLLNVAL) != 0) return EBADF;
      // A hangup or an error counts as ready as well; the caller's next call on the descriptor
      // then reports it.
      if (waits[0].revents != 0) return 0;
    }
    if (deadline.passed()) return ETIMEDOUT;
  }
}

int read_exact(int fd, int wake_fd, const Deadline& deadline, void* bytes, size_t size) {
  auto* out = static_cast<char*>(bytes);
  while (size > 0) {
    // Checked in each round, so the deadline holds for all the bytes together and a peer that
    // sends them one by one can't stretch it.
    if (deadline.passed()) return ETIMEDOUT;
    const ssize_t got = ::recv(fd, out, size, 0);
    if (got > 0) {
      out += got;
      size -= static_cast<size_t>(got);
    } else if (got == 0 || errno == ENOTCONN) {
      // The end of the stream is an error here even before the first byte, since at least one byte
      // is still wanted.
      return ECONNRESET;
    } else if (errno == EAGAIN) {
      if (const int error = wait_fd(fd, POLLIN, wake_fd, deadline)) return error;
    } else if (errno != EINTR) {
      return errno;
    }
  }
  return 0;
}

namespace {

int read_packet(int fd, int wake_fd, const Deadline& deadline, std::vector<uint8_t>* packet) {
  packet->assign(kControlHeaderSize, 0);
  if (const int error = read_exact(fd, wake_fd, deadline, packet->data(), packet->size())) {
    return error;
  }
  size_t length = 0;
  // The length comes from the peer, so it is checked before the buffer grows to it.
  if (const int error = check_control_header(packet->data(), &length)) return error;
  packet->resize(kControlHeaderSize + length);
  return read_exact(fd, wake_fd, deadline, packet->data() + kControlHeaderSize, length);
}

// Pauses for at most `ms`; true when there was input on `wake_fd`.
bool pause_was_ended(int wake_fd, int ms) {
  // The wake descriptor takes the place of the awaited one. With -1 poll skips the entry, and this
  // is a plain pause.
  return wait_fd(wake_fd, POLLIN, -1, Deadline::after_ms(ms)) == 0;
}

int connect_once(const std::string& path, const std::string& folder, uid_t folder_uid,
                 uid_t peer_uid, const Deadline& deadline, int wake_fd, Fd* connected) {
  if (const int error = check_directory(folder, folder_uid)) return error;
  Fd fd(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!fd) return errno;
  const sockaddr_un address = socket_address(path);
  if (::connect(fd.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
    // In these two cases connecting goes on in the background: the socket turns writable when it
    // is done, and SO_ERROR tells how it ended.
    if (errno != EINPROGRESS && errno != EINTR) return errno;
    if (const int error = wait_fd(fd.get(), POLLOUT, wake_fd, deadline)) return error;
    int error = 0;
    socklen_t size = sizeof(error);
    if (::getsockopt(fd.get(), SOL_SOCKET, SO_ERROR, &error, &size) != 0) return errno;
    if (error != 0) return error;
  }
  ucred peer;
  if (const int error = peer_of(fd.get(), &peer)) return error;
  // `*connected` changes only after this check; on an early return the local Fd closes the socket.
  if (peer.uid != peer_uid) return EACCES;
  *connected = std::move(fd);
  return 0;
}

}  // namespace

sockaddr_un socket_address(const std::string& path) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  // The address starts zeroed and its last byte is left alone, so the path stays terminated. A
  // longer path would be cut, which is why connect_socket calls split_socket_path first.
  path.copy(address.sun_path, sizeof(address.sun_path) - 1);
  return address;
}

int peer_of(int fd, ucred* peer) {
  socklen_t size = sizeof(*peer);
  return ::getsockopt(fd, SOL_SOCKET, SO_PEERCRED, peer, &size) == 0 ? 0 : errno;
}

uid_t uid_or_own(int64_t uid) { return uid < 0 ? ::geteuid() : static_cast<uid_t>(uid); }

int read_frame(int fd, int wake_fd, const Deadline& deadline, std::vector<uint8_t>* packet) {
  if (!packet) return EINVAL;
  const int error = read_packet(fd, wake_fd, deadline, packet);
  // Leaves no half-read frame behind for a caller that overlooks the error.
  if (error != 0) packet->clear();
  return error;
}

int read_frame(int fd, int wake_fd, const Deadline& deadline, ControlMessage* message) {
  std::vector<uint8_t> packet;
  if (const int error = read_frame(fd, wake_fd, deadline, &packet)) return error;
  return parse_control_packet(packet.data(), packet.size(), message) ? 0 : EILSEQ;
}

// After an error part of the bytes may be sent already, so the stream can't carry another frame.
int write_exact(int fd, int wake_fd, const Deadline& deadline, const void* bytes, size_t size) {
  const auto* out = static_cast<const char*>(bytes);
  size_t sent = 0;
  while (sent < size) {
    if (deadline.passed()) return ETIMEDOUT;
    // MSG_NOSIGNAL makes a vanished peer an EPIPE error; otherwise SIGPIPE could end the process.
    const ssize_t count = ::send(fd, out + sent, size - sent, MSG_NOSIGNAL);
    if (count > 0) {
      sent += static_cast<size_t>(count);
    } else if (count == 0 || errno == EAGAIN) {
      if (const int error = wait_fd(fd, POLLOUT, wake_fd, deadline)) return error;
    } else if (errno == ENOBUFS) {
      // The socket may count as writable while buffers are short, so this pauses 1 ms where
      // polling could spin.
      if (pause_was_ended(wake_fd, 1)) return ECANCELED;
    } else if (errno != EINTR) {
      return errno == ENOTCONN ? EPIPE : errno;
    }
  }
  return 0;
}

int write_frame(int fd, int wake_fd, const Deadline& deadline, const std::vector<uint8_t>& packet) {
  return write_exact(fd, wake_fd, deadline, packet.data(), packet.size());
}

int connect_socket(const std::string& path, const ControlSocketOptions& options,
                   const Deadline& deadline, int wake_fd, Fd* connected, bool retry) {
  constexpr int kRetryMs = 10;
  if (!connected) return EINVAL;
  std::string folder;
  if (const int error = split_socket_path(path, &folder, nullptr)) return error;
  for (;;) {
    const int error = connect_once(path, folder, uid_or_own(options.directory_uid),
                                   uid_or_own(options.peer_uid), deadline, wake_fd, connected);
    // No folder or socket file yet, a full queue of waiting clients, or a file without a listener.
    // Other errors, such as EACCES, are returned at once.
    const bool nobody_listens = error == ENOENT || error == EAGAIN || error == ECONNREFUSED;
    if (!nobody_listens || !retry || deadline.passed()) return error;
    const int left = deadline.poll_timeout_ms();
    // With 3 ms left it pauses 3, not 10. When time runs out, the caller gets the last attempt's
    // error.
    if (pause_was_ended(wake_fd, left < 0 ? kRetryMs : std::min(left, kRetryMs))) return ECANCELED;
  }
}

}  // namespace control_socket
}  // namespace mivora
