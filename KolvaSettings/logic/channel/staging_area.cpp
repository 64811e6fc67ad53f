/*
 * Copies files into and out of a private folder, giving each one a randomly named subfolder.
 * slot() checks the root and makes the subfolder, stage() fills it from a file of the user, and
 * deliver() copies its file out again by way of a temporary neighbour of the target. The set
 * `live_`, guarded by a mutex, holds the subfolders of this object until drop() has removed them.
 * removeStale() spares that set and goes by age for the rest, since folders of other runs can't be
 * told apart in any other way.
 */
#include "KolvaSettings/logic/channel/staging_area.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <vector>

#include "platform/files.h"
#include "platform/folder_walk.h"
#include "platform/system_facts.h"
#include "platform/wire_errno.h"
#include "protocols/control_socket.h"

namespace kolva::settings {
namespace {

using mivora::control_socket::Fd;

// 16 random bytes as 32 upper-case hex digits, with dashes before bytes 4, 6, 8 and 10, which
// gives groups of 8-4-4-4-12. mkdir() and O_EXCL at the callers still refuse a name that exists.
std::string randomName() {
  unsigned char bytes[16];
  platform::random_bytes(bytes, sizeof bytes);
  std::string name;
  for (size_t i = 0; i < sizeof bytes; ++i) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02X", bytes[i]);
    if (i == 4 || i == 6 || i == 8 || i == 10) name += '-';
    name += digits;
  }
  return name;
}

// "/a/b" gives "/a", "/b" gives "/", and a bare "b" gives ".", so the result can always be opened
// as a folder.
std::string folderOf(const std::string& path) {
  const size_t slash = path.rfind('/');
  return slash == std::string::npos ? "." : slash == 0 ? "/" : path.substr(0, slash);
}

// Which of two errno values came up while reading, which while writing.
struct CopyError {
  // Kept apart so that copyInto() can name the right file: the source for a failed read, the
  // target for a failed write.
  int reading = 0;
  int writing = 0;
  explicit operator bool() const { return reading != 0 || writing != 0; }
};

// A file may be longer than it said: it can grow meanwhile, and some have no size at all.
CopyError copyBytes(int from, int to, uint64_t mostBytes) {
  std::vector<char> buffer(1u << 18);
  for (uint64_t total = 0;;) {
    const ssize_t length = ::read(from, buffer.data(), buffer.size());
    if (length == 0) return {};
    if (length < 0 && errno == EINTR) continue;
    if (length < 0) return {errno, 0};
    total += static_cast<uint64_t>(length);
    // Checked before the block is written, so the target never holds more than `mostBytes`. It
    // counts as an error of reading because the source is what is too large.
    if (total > mostBytes) return {EFBIG, 0};
    // write() may take only a part of the block; the rest is offered again from where it stopped.
    for (ssize_t done = 0; done < length;) {
      const ssize_t written = ::write(to, buffer.data() + done, static_cast<size_t>(length - done));
      if (written < 0 && errno == EINTR) continue;
      if (written < 0) return {0, errno};
      done += written;
    }
  }
}

// Never waits on a pipe, and takes regular files only.
Result<void> openSource(const std::string& path, uint64_t mostBytes, Fd* source) {
  source->reset(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  struct stat info {};
  // Asks the open descriptor and not the path, so what is checked here is the same file that is
  // copied later, even if the path is given to another one meanwhile.
  if (!*source || ::fstat(source->get(), &info) != 0)
    return SettingsError::systemErrno(errno, path);
  if (S_ISDIR(info.st_mode)) return SettingsError::errnoCode(wire::IsFolder, path);
  if (!S_ISREG(info.st_mode)) return SettingsError::errnoCode(wire::Invalid, path);
  if (static_cast<uint64_t>(info.st_size) > mostBytes) {
    return SettingsError::errnoCode(wire::TooLarge, path);
  }
  return {};
}

Result<void> copyInto(const std::string& from, const std::string& to, uint64_t mostBytes) {
  Fd source;
  if (const auto opened = openSource(from, mostBytes, &source); !opened) return opened.error();
  const Fd target(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  // The umask can take bits away from the mode given to open(); this sets exactly 0600.
  if (!target || ::fchmod(target.get(), 0600) != 0) return SettingsError::systemErrno(errno, to);
  const CopyError error = copyBytes(source.get(), target.get(), mostBytes);
  if (error.writing) return SettingsError::systemErrno(error.writing, to);
  if (error.reading) return SettingsError::systemErrno(error.reading, from);
  return {};
}

// Beside the target first: a rename can't cross from one volume to another. Flushed, so
// that a power cut leaves the old file or the new one.
Result<void> deliverCopy(const std::string& from, const std::string& to) {
  const std::string partial = folderOf(to) + "/.kolva-" + randomName() + ".partial";
  // The errno value is passed in, and so read, before unlink() can overwrite it.
  const auto failed = [&](int error) {
    ::unlink(partial.c_str());
    return SettingsError::systemErrno(error, to);
  };
  // Another program filled the slot, so a link in place of the file isn't followed. The error
  // names no path, since the user never chose this one, and nothing has to be cleaned up yet.
  const Fd source(::open(from.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat info {};
  if (!source || ::fstat(source.get(), &info) != 0 || !S_ISREG(info.st_mode)) {
    return SettingsError::serverError(wire::InputOutput);
  }
  {
    const Fd target(::open(partial.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!target) return failed(errno);
    const CopyError error = copyBytes(source.get(), target.get(), UINT64_MAX);
    if (error) return failed(error.writing ? error.writing : error.reading);
    // Must precede the rename: otherwise the new name could reach the disk before the contents do.
    // The block around it closes the file before it is moved.
    if (::fsync(target.get()) != 0) return failed(errno);
  }
  if (::rename(partial.c_str(), to.c_str()) != 0) return failed(errno);
  const Fd folder(::open(folderOf(to).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  // Makes the rename itself last. A failure isn't reported, because the new file is already in
  // place by then.
  if (folder) ::fsync(folder.get());
  return {};
}

}  // namespace

StagingArea::StagingArea(std::optional<std::string> root)
    : StagingArea(std::move(root), ::geteuid()) {}

std::optional<std::string> StagingArea::rootForSocketPath(const std::optional<std::string>& path) {
  constexpr std::string_view kSuffix = ".sock";
  std::string folder, name;
  if (!path || mivora::control_socket::split_socket_path(*path, &folder, &name) != 0) return {};
  if (name.ends_with(kSuffix)) name.resize(name.size() - kSuffix.size());
  if (name.empty()) return {};
  // "/run/kolva-dev.sock" gives "/run/kolva-dev-staging". In the root folder the "/" is dropped
  // first, or the path would begin with two.
  return (folder == "/" ? "" : folder) + "/" + name + "-staging";
}

std::string StagingArea::fakeRoot() {
  return mivora::make_control_socket_folder() + "/kolva-fake-staging";
}

Result<StagingArea::Item> StagingArea::slot(const std::string& named) {
  if (!root_) return SettingsError::errnoCode(wire::Invalid);
  // The name becomes the last part of a path and must not lead out of the folder. The length 2 is
  // needed for the zero byte to count as a forbidden character; in a name it would cut the path
  // short.
  if (named.empty() || named == "." || named == ".." ||
      named.find_first_of(std::string_view("/\0", 2)) != std::string::npos) {
    return SettingsError::errnoCode(wire::Invalid, named);
  }
  if (::mkdir(root_->c_str(), 0700) == 0) {
    ::chmod(root_->c_str(), 0700);
  } else if (errno != EEXIST) {
    return SettingsError::systemErrno(errno, *root_);
  }
  // Also done when the root was there before: such a folder may belong to somebody else or be open
  // to others, and it is refused rather than repaired.
  if (const int error = mivora::control_socket::check_directory(*root_, uid_)) {
    return SettingsError::systemErrno(error, *root_);
  }
  const std::string folder = *root_ + "/" + randomName();
  if (::mkdir(folder.c_str(), 0700) != 0) return SettingsError::systemErrno(errno, folder);
  std::lock_guard lock(mutex_);
  live_.insert(folder);
  return Item{folder, folder + "/" + named};
}

Result<StagingArea::Item> StagingArea::stage(const std::string& copyOf, uint64_t mostBytes) {
  // Without a slash rfind() gives npos, and adding 1 makes that 0, so the whole string is the
  // name. A path that ends in a slash gives an empty name, which slot() refuses.
  const auto item = slot(copyOf.substr(copyOf.rfind('/') + 1));
  if (!item) return item;
  if (const auto copied = copyInto(copyOf, item->path, mostBytes); !copied) {
    drop(item->folder);
    return copied.error();
  }
  return item;
}

Result<void> StagingArea::deliver(const Item& item, const std::string& to) {
  const auto delivered = deliverCopy(item.path, to);
  // Done after a failure too, so a caller who wants to try again needs a new item.
  drop(item.folder);
  return delivered;
}

void StagingArea::drop(const std::string& folder) {
  const size_t slash = folder.rfind('/');
  const Fd root(platform::open_folder(folder.substr(0, slash)));
  if (!root || !platform::remove_beneath(root.get(), folder.substr(slash + 1))) {
    struct stat info {};
    // Still there, so it stays in `live_`, where liveCount() counts it and discardAll() tries
    // again. A folder that is already gone is simply forgotten.
    if (::lstat(folder.c_str(), &info) == 0) return;
  }
  std::lock_guard lock(mutex_);
  live_.erase(folder);
}

void StagingArea::discard(const Item& item) { drop(item.folder); }

void StagingArea::discardAll() {
  std::set<std::string> folders;
  {
    std::lock_guard lock(mutex_);
    // A copy, because drop() takes the same mutex and erases from the set.
    folders = live_;
  }
  for (const std::string& folder : folders) drop(folder);
}

int StagingArea::removeStale(std::time_t now) {
  if (!root_ || mivora::control_socket::check_directory(*root_, uid_) != 0) return 0;
  std::set<std::string> live;
  {
    std::lock_guard lock(mutex_);
    live = live_;
  }
  const Fd root(platform::open_folder(*root_));
  std::vector<platform::DirectoryEntry> entries;
  platform::list_directory(*root_, &entries);
  int removed = 0;
  for (const auto& entry : entries) {
    struct stat info {};
    const std::string path = *root_ + "/" + entry.name;
    if (live.contains(path) || ::lstat(path.c_str(), &info) != 0) continue;
    // With the limit of 86400 seconds, a folder of exactly that age stays and one of 86401 goes.
    // This also spares a folder that slot() has just made but not yet entered in `live_`.
    if (now - info.st_mtime <= maxAge) continue;
    if (root && platform::remove_beneath(root.get(), entry.name)) ++removed;
  }
  return removed;
}

int StagingArea::liveCount() const {
  std::lock_guard lock(mutex_);
  return static_cast<int>(live_.size());
}

}  // namespace kolva::settings
