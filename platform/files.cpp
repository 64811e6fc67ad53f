/*
 * Wraps the system calls for files, folders, locks and mappings. Most functions return a bool and
 * pass the errno value out through report, with 0 for success. Replacing a file runs in a fixed
 * order: write a temporary file beside the target, flush it, rename it over the target, then flush
 * the folder. A FileLock keeps its descriptor open for as long as it holds the lock. Descriptors
 * are opened close-on-exec, so a program started by this one does not inherit them.
 */
#include "platform/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>

#include "platform/retry.h"
#include "platform/system_facts.h"

namespace kolva::platform {
namespace {

// One read or write moves a little under 2 GiB at most, so larger buffers go in pieces of 1 GiB.
constexpr size_t kLargestTransfer = 1u << 30;
constexpr int kTemporaryNameAttempts = 100;
constexpr auto kLockPollInterval = 10'000;  // microseconds

int open_retried(const char* path, int flags, mode_t mode = 0) {
  return retried([&] { return ::open(path, flags | O_CLOEXEC, mode); });
}

// Returns whether `error` is 0, so that callers can end with a single statement; `err` may be
// null.
bool report(int* err, int error) {
  if (err) *err = error;
  return error == 0;
}

FileInfo info_from(const struct stat& status) {
  FileInfo info;
  info.size = status.st_size;
  // The seconds are widened before multiplying, as nanoseconds since 1970 do not fit 32 bits.
  info.mtime_ns = int64_t{status.st_mtim.tv_sec} * 1'000'000'000 + status.st_mtim.tv_nsec;
  info.is_directory = S_ISDIR(status.st_mode);
  info.is_regular_file = S_ISREG(status.st_mode);
  info.device = static_cast<int64_t>(status.st_dev);
  info.inode = status.st_ino;
  return info;
}

// The errno value, or 0.
int write_all(int fd, std::string_view bytes) {
  while (!bytes.empty()) {
    const size_t piece = std::min(bytes.size(), kLargestTransfer);
    const ssize_t written = retried([&] { return ::write(fd, bytes.data(), piece); });
    if (written < 0) return errno;
    // A write may take fewer bytes than offered; the loop goes on with the rest.
    bytes.remove_prefix(static_cast<size_t>(written));
  }
  return 0;
}

int flush(int fd) {
  return retried([&] { return ::fsync(fd); }) < 0 ? errno : 0;
}

// "/a/b" gives "/a", "/b" gives "/", and a bare name gives the current folder.
std::string folder_of(const std::string& path) {
  const size_t slash = path.rfind('/');
  if (slash == std::string::npos) return ".";
  return slash == 0 ? "/" : path.substr(0, slash);
}

// Creates `path` beside others that write the same target, also in this process.
int create_temporary(const std::string& target, std::string* path) {
  static std::atomic<uint32_t> sequence{0};
  // The process number keeps processes apart and the counter keeps threads apart. A name can still
  // be taken by a file left over from an earlier process with the same number; then the next count
  // is tried. Any other error returns at once with errno set.
  for (int attempt = 0; attempt < kTemporaryNameAttempts; ++attempt) {
    *path = target + ".tmp." + std::to_string(::getpid()) + "." + std::to_string(++sequence);
    const int fd = open_retried(path->c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0600);
    if (fd >= 0 || errno != EEXIST) return fd;
  }
  errno = EEXIST;
  return -1;
}

}  // namespace

bool get_file_info(const std::string& path, FileInfo* info, int* err) {
  struct stat status;
  // stat follows symbolic links, so the facts are those of the file a link leads to.
  if (::stat(path.c_str(), &status) != 0) return report(err, errno);
  if (info) *info = info_from(status);
  return report(err, 0);
}

bool file_exists(const std::string& path) {
  FileInfo info;
  return get_file_info(path, &info) && info.is_regular_file;
}

bool directory_exists(const std::string& path) {
  FileInfo info;
  return get_file_info(path, &info) && info.is_directory;
}

bool create_directory(const std::string& path) {
  // An existing folder counts as success, also one that another process made a moment ago, but a
  // file of that name does not.
  return ::mkdir(path.c_str(), 0700) == 0 || (errno == EEXIST && directory_exists(path));
}

bool create_directories(const std::string& path) {
  if (path.empty()) return false;
  // Starts at 1 to pass over the root's own slash. For "/a/b" the loop sees to "/a", and the last
  // line to "/a/b".
  for (size_t slash = path.find('/', 1); slash != std::string::npos;
       slash = path.find('/', slash + 1)) {
    const std::string parent = path.substr(0, slash);
    if (!directory_exists(parent) && !create_directory(parent)) return false;
  }
  return directory_exists(path) || create_directory(path);
}

bool remove_file(const std::string& path) {
  // The aim is that no such file exists, so a missing file or a parent that is no folder counts as
  // done.
  return ::unlink(path.c_str()) == 0 || errno == ENOENT || errno == ENOTDIR;
}

std::FILE* open_file(const std::string& path, const char* mode) {
  return std::fopen(path.c_str(), mode);
}

bool read_file(const std::string& path, uint64_t limit, std::string* out, int* err) {
  out->clear();
  // Without O_NONBLOCK, opening a named pipe would wait for a writer. The type is then checked on
  // the open descriptor, so the file examined is the one that is read.
  const int fd = open_retried(path.c_str(), O_RDONLY | O_NONBLOCK);
  if (fd < 0) return report(err, errno);

  int error = 0;
  struct stat status;
  if (::fstat(fd, &status) != 0) {
    error = errno;
  } else if (S_ISDIR(status.st_mode)) {
    error = EISDIR;
  } else if (!S_ISREG(status.st_mode)) {
    error = EINVAL;
  } else if (static_cast<uint64_t>(status.st_size) > limit) {
    error = EFBIG;
  } else {
    // The size is fixed here: bytes appended later are not read, and a file that ends early is an
    // error instead of a short result.
    out->resize(static_cast<size_t>(status.st_size));
    size_t have = 0;
    while (error == 0 && have < out->size()) {
      const size_t piece = std::min(out->size() - have, kLargestTransfer);
      const ssize_t got = retried([&] { return ::read(fd, out->data() + have, piece); });
      if (got < 0) {
        error = errno;
      } else if (got == 0) {
        error = EIO;  // the file shrank meanwhile
      } else {
        have += static_cast<size_t>(got);
      }
    }
  }
  ::close(fd);
  // Swapping with an empty string also gives back the memory, which clear() would keep.
  if (error != 0) std::string().swap(*out);
  return report(err, error);
}

bool write_file_atomically(const std::string& path, std::string_view bytes, int* err) {
  struct stat status;
  // The permissions of an existing target carry over to its replacement; a new file is for its
  // owner only.
  const mode_t mode = ::stat(path.c_str(), &status) == 0 ? status.st_mode & 0777 : 0600;

  std::string temporary;
  const int fd = create_temporary(path, &temporary);
  if (fd < 0) return report(err, errno);

  int error = ::fchmod(fd, mode) != 0 ? errno : 0;
  if (error == 0) error = write_all(fd, bytes);
  // The bytes must be on disk before the rename. Otherwise a crash could leave the target's name
  // on a file without its contents.
  if (error == 0) error = flush(fd);
  // Some write errors show only on closing, but an earlier error is the one worth reporting.
  if (::close(fd) != 0 && error == 0) error = errno;
  if (error == 0 && atomic_replace(temporary, path, &error)) return report(err, 0);
  ::unlink(temporary.c_str());
  return report(err, error);
}

bool atomic_replace(const std::string& temporary, const std::string& target, int* err) {
  // rename asks for write access to the folder and not to the target, so it would replace a
  // read-only file. This check refuses that and lets a missing target pass.
  if (::access(target.c_str(), W_OK) != 0 && errno != ENOENT) return report(err, errno);
  if (::rename(temporary.c_str(), target.c_str()) != 0) return report(err, errno);

  // The new file stands from here on, so a folder that cannot be flushed is no
  // failure of ours.
  const int folder = open_retried(folder_of(target).c_str(), O_RDONLY);
  if (folder >= 0) {
    flush(folder);
    ::close(folder);
  }
  return report(err, 0);
}

bool append_file(const std::string& path, std::string_view bytes, int* err) {
  // O_APPEND makes each write go to the current end, even when others append to the same file.
  const int fd = open_retried(path.c_str(), O_WRONLY | O_APPEND | O_CREAT, 0600);
  if (fd < 0) return report(err, errno);
  int error = write_all(fd, bytes);
  if (::close(fd) != 0 && error == 0) error = errno;
  return report(err, error);
}

bool set_modification_time(const std::string& path, int64_t ns) {
  int64_t seconds = ns / 1'000'000'000;
  int64_t rest = ns % 1'000'000'000;
  // The nanoseconds must lie between 0 and 999999999, but division rounds toward zero: -1 ns gives
  // 0 and -1, corrected here to -1 s and 999999999 ns.
  if (rest < 0) {
    rest += 1'000'000'000;
    --seconds;
  }
  timespec times[2] = {};
  // Leaves the time of last access as it is.
  times[0].tv_nsec = UTIME_OMIT;
  times[1].tv_sec = seconds;
  times[1].tv_nsec = rest;
  return ::utimensat(AT_FDCWD, path.c_str(), times, 0) == 0;
}

bool list_directory(const std::string& path, std::vector<DirectoryEntry>* out, int* err) {
  out->clear();
  DIR* folder = ::opendir(path.c_str());
  if (!folder) return report(err, errno);

  int error = 0;
  for (;;) {
    // readdir returns null both at the end and on an error; only errno tells them apart, so it has
    // to be cleared before each call.
    errno = 0;
    const dirent* found = ::readdir(folder);
    if (!found) {
      error = errno;
      break;
    }
    const std::string_view name = found->d_name;
    if (name == "." || name == "..") continue;
    DirectoryEntry entry{std::string(name), {}};
    struct stat status;
    // An entry whose facts cannot be had, such as a link that leads nowhere, stays in the list
    // with a default `info`.
    if (::fstatat(::dirfd(folder), found->d_name, &status, 0) == 0) entry.info = info_from(status);
    out->push_back(std::move(entry));
  }
  ::closedir(folder);
  // A listing is complete or empty, never partial.
  if (error != 0) out->clear();
  std::sort(out->begin(), out->end(),
            [](const DirectoryEntry& a, const DirectoryEntry& b) { return a.name < b.name; });
  return report(err, error);
}

std::string error_text(int error) {
  const char* message = ::strerrordesc_np(error);  // never translated, any thread
  return std::string(message ? message : "Error") + " (" + std::to_string(error) + ")";
}

bool FileLock::try_lock(const std::string& path, int* err) {
  // Lets go of a lock held before, even if the new attempt then fails.
  unlock();
  const int opened = open_retried(path.c_str(), O_RDWR | O_CREAT, 0600);
  if (opened < 0) return report(err, errno);
  if (retried([&] { return ::flock(opened, LOCK_EX | LOCK_NB); }) != 0) {
    // Saved first, since close may change errno.
    const int error = errno;
    ::close(opened);
    return report(err, error);
  }
  fd = opened;
  return report(err, 0);
}

bool FileLock::lock(const std::string& path, uint32_t timeout_ms, int* err) {
  const uint64_t start = monotonic_ms();
  int error = 0;
  while (!try_lock(path, &error)) {
    // Only a lock held elsewhere is worth waiting for; other errors return at once. The attempt
    // comes before the look at the clock, so a timeout of 0 still tries once.
    if (error != EWOULDBLOCK || monotonic_ms() - start >= timeout_ms) return report(err, error);
    ::usleep(kLockPollInterval);
  }
  return report(err, 0);
}

void FileLock::unlock() {
  if (fd < 0) return;
  ::close(fd);
  // Closing the descriptor released the lock; -1 marks it as not held and makes a second call do
  // nothing.
  fd = -1;
}

bool map_file_read_only(const std::string& path, MappedRegion* region) {
  *region = {};
  const int fd = open_retried(path.c_str(), O_RDONLY | O_NONBLOCK);
  if (fd < 0) return false;
  struct stat status;
  void* start = MAP_FAILED;
  // mmap refuses a length of 0, so an empty file counts as a failure here.
  if (::fstat(fd, &status) == 0 && S_ISREG(status.st_mode) && status.st_size > 0) {
    start = ::mmap(nullptr, static_cast<size_t>(status.st_size), PROT_READ, MAP_SHARED, fd, 0);
  }
  ::close(fd);
  // The mapping does not depend on the descriptor closed above. `status` is used below only after
  // fstat has filled it.
  if (start == MAP_FAILED) return false;
  ::madvise(start, static_cast<size_t>(status.st_size), MADV_WILLNEED);
  region->data = static_cast<const char*>(start);
  region->size = static_cast<size_t>(status.st_size);
  return true;
}

void unmap_file(MappedRegion* region) {
  if (region->data) ::munmap(const_cast<char*>(region->data), region->size);
  *region = {};
}

}  // namespace kolva::platform
