// The server's end of the socket.

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "protocols/control_socket.h"
#include "protocols/control_socket_internal.h"

namespace mivora::control_socket {
namespace {

constexpr int kBacklog = 128;

int open_lock_file(const std::string& path, uid_t uid, Fd* lock) {
  // O_CLOEXEC matters for the lock: a child that inherited the descriptor would keep it held after
  // this process let go. O_NOFOLLOW refuses a symbolic link in the file's place.
  Fd fd(::open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600));
  if (!fd) return errno;
  struct stat status;
  // Asks about the opened file, not the path, which could name another file by now.
  if (::fstat(fd.get(), &status) != 0) return errno;
  if (!S_ISREG(status.st_mode) || status.st_uid != uid) return EACCES;
  *lock = std::move(fd);
  return 0;
}

// Removes a socket that nobody serves any more.
int clear_stale_socket(const std::string& path, uid_t uid) {
  struct stat status;
  if (::lstat(path.c_str(), &status) != 0) return errno == ENOENT ? 0 : errno;
  if (!S_ISSOCK(status.st_mode)) return EEXIST;
  if (status.st_uid != uid) return EACCES;
  // Non-blocking, so a server with a full queue doesn't hold up this probe; the error it then
  // gives counts as somebody being there.
  const Fd fd(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!fd) return errno;
  const sockaddr_un address = socket_address(path);
  // Only a refused connection or a vanished file shows that nobody serves the socket. In doubt it
  // is left alone and the address counts as taken.
  if (::connect(fd.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0 ||
      (errno != ENOENT && errno != ECONNREFUSED)) {
    return EADDRINUSE;
  }
  return ::unlink(path.c_str()) == 0 || errno == ENOENT ? 0 : errno;
}

// Device and inode are how close_listener() later recognises this socket. They come from the path,
// since fstat on the descriptor describes the socket and not its file.
int remember_bound_socket(const std::string& path, uid_t uid, Listener* listener) {
  struct stat status;
  if (::lstat(path.c_str(), &status) != 0) return errno;
  listener->device = status.st_dev;
  listener->inode = status.st_ino;
  return S_ISSOCK(status.st_mode) && status.st_uid == uid ? 0 : EACCES;
}

int finish_listener(uid_t uid, Listener* listener) {
  if (const int error = remember_bound_socket(listener->path, uid, listener)) return error;
  // Before listen, so that nobody can connect while the file still has the mode that the umask
  // gave it.
  if (::chmod(listener->path.c_str(), 0600) != 0) return errno;
  return ::listen(listener->fd.get(), kBacklog) == 0 ? 0 : errno;
}

}  // namespace

int open_listener(const std::string& path, const ControlSocketOptions& options,
                  Listener* listener) {
  if (!listener) return EINVAL;
  *listener = Listener();
  std::string folder;
  if (const int error = split_socket_path(path, &folder, nullptr)) return error;
  const uid_t uid = uid_or_own(options.directory_uid);
  if (const int error = check_directory(folder, uid)) return error;

  Fd lock;
  if (const int error = open_lock_file(path + ".lock", uid, &lock)) return error;
  // Held before the old socket is looked at. Otherwise two servers starting together could both
  // find it stale, and the slower one would remove the other's new socket. The kernel drops the
  // lock when its holder dies, so a leftover lock file blocks nobody.
  while (::flock(lock.get(), LOCK_EX | LOCK_NB) != 0) {
    if (errno != EINTR) return errno == EWOULDBLOCK ? EADDRINUSE : errno;
  }
  if (const int error = clear_stale_socket(path, uid)) return error;

  Fd fd(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!fd) return errno;
  const sockaddr_un address = socket_address(path);
  if (::bind(fd.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
    return errno;
  }
  // Filled in before the last steps, so that close_listener() can undo everything if one of them
  // fails.
  listener->fd = std::move(fd);
  listener->lock_fd = std::move(lock);
  listener->path = path;
  listener->bound = true;
  const int error = finish_listener(uid, listener);
  if (error != 0) close_listener(listener);
  return error;
}

void close_listener(Listener* listener) {
  // Another server may have put its own socket there since.
  struct stat status;
  if (listener->bound && ::lstat(listener->path.c_str(), &status) == 0 &&
      S_ISSOCK(status.st_mode) && status.st_dev == listener->device &&
      status.st_ino == listener->inode) {
    ::unlink(listener->path.c_str());
  }
  listener->bound = false;
  listener->fd.reset();
  // Released last: whoever gets the lock next finds the socket file already dealt with.
  listener->lock_fd.reset();
}

int accept_client(int listening_fd, const ControlSocketOptions& options) {
  int accepted = -1;
  do {
    accepted = ::accept4(listening_fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
  } while (accepted < 0 && errno == EINTR);
  if (accepted < 0) return -1;
  // errno is set after the close, which may change it.
  const auto refuse = [accepted](int error) {
    ::close(accepted);
    errno = error;
    return -1;
  };
  ucred peer;
  if (const int error = peer_of(accepted, &peer)) {
    return refuse(error == EACCES ? EACCES : ECONNABORTED);
  }
  if (peer.uid != uid_or_own(options.peer_uid)) return refuse(EACCES);
  // Asked only about processes of the expected user, as others were turned away above.
  if (options.refuse_peer && options.refuse_peer(peer.pid)) return refuse(EACCES);
  return accepted;
}

}  // namespace mivora::control_socket
