/*
 * Holds one descriptor from open() until the destructor, so the size, the time and the bytes
 * belong to the same file even if its path is replaced meanwhile. open() has to return yes before
 * anything is read. Reads go through pread at explicit offsets, so they share no file position.
 */
#include "engine/skins/skin_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace mivora {
namespace {

constexpr uint64_t largest_small_file = 256 * 1024;

}  // namespace

SkinFile::~SkinFile() {
  if (fd_ >= 0) ::close(fd_);
}

SkinFile::Opened SkinFile::open(const std::string& path) {
  if (path.empty() || path.find('\0') != path.npos) return Opened::missing;
  fd_ = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
  if (fd_ < 0) {
    // O_NOFOLLOW concerns only the last part of the path; links among the folders before it have
    // to be found by the caller.
    if (errno == ELOOP) return Opened::link;
    return errno == ENOENT || errno == ENOTDIR ? Opened::missing : Opened::unreadable;
  }
  struct stat status {};
  if (::fstat(fd_, &status) != 0 || !S_ISREG(status.st_mode)) return Opened::unreadable;
  size_ = static_cast<uint64_t>(status.st_size);
  modified_ = int64_t{status.st_mtim.tv_sec} * 1'000'000'000 + status.st_mtim.tv_nsec;
  return Opened::yes;
}

bool SkinFile::read_at(uint64_t offset, void* out, size_t count) const {
  char* target = static_cast<char*>(out);
  while (count > 0) {
    const ssize_t got = ::pread(fd_, target, count, static_cast<off_t>(offset));
    if (got < 0 && errno == EINTR) continue;
    // Zero is the end of the file: one that shrank after open() gives false here instead of an
    // endless loop.
    if (got <= 0) return false;
    target += got;
    offset += static_cast<uint64_t>(got);
    count -= static_cast<size_t>(got);
  }
  return true;
}

bool SkinFile::read_all(std::string* out) const {
  out->resize(size_);
  return read_at(0, out->data(), out->size());
}

std::string read_small_file(const std::string& path) {
  SkinFile file;
  std::string text;
  const bool readable =
      file.open(path) == SkinFile::Opened::yes && file.size() <= largest_small_file;
  return readable && file.read_all(&text) ? text : "";
}

}  // namespace mivora
