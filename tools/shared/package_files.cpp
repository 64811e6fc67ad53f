/*
 * Looks at, lists, copies, moves and removes files of packages by way of the system calls, since
 * those can refuse links and existing targets in the same step that opens or renames. Copying goes
 * through open folders, so a path that is changed meanwhile does not lead it elsewhere. Paths pass
 * the check in usable before they reach the system, and Fd closes what was opened on each way out.
 */
#include "tools/shared/package_files.h"

#include <dirent.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>

#include "platform/folder_walk.h"
#include "protocols/control_socket.h"

namespace mivora::package_files {
namespace {

using control_socket::Fd;

constexpr size_t kBlock = 65536;

// A C string ends at its first NUL, so the system would act on a shorter path than the caller
// sees.
bool usable(const std::string& path) {
  return !path.empty() && path.find('\0') == std::string::npos;
}

// Describes a link itself and not its target, which is why exists is true for a link that leads
// nowhere.
bool status_of(const std::string& path, struct stat* status) {
  return usable(path) && ::lstat(path.c_str(), status) == 0;
}

// Looks up the name within the open folder and does not follow a link.
bool read_entry(int folder, const char* name, Entry* entry) {
  struct statx status;
  if (::statx(folder, name, AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) {
    return false;
  }
  entry->name = name;
  entry->directory = S_ISDIR(status.stx_mode);
  entry->link = S_ISLNK(status.stx_mode);
  entry->regular = S_ISREG(status.stx_mode);
  entry->size = status.stx_size;
  entry->time = status.stx_mtime.tv_sec;
  // Not all file systems keep the time of creation; the mask tells whether it was filled in. A
  // file changed at 100 and created here at 500 gets 500.
  if ((status.stx_mask & STATX_BTIME) != 0) {
    entry->time = std::max<int64_t>(entry->time, status.stx_btime.tv_sec);
  }
  return true;
}

// Copies until the end of the file. The limit holds for the bytes really read, so a file that
// grows meanwhile is stopped too; what was written up to then is left for the caller to remove.
bool copy_bytes(int from, int to, uint64_t limit) {
  std::array<char, kBlock> block;
  uint64_t total = 0;
  while (true) {
    const ssize_t got = ::read(from, block.data(), block.size());
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return got == 0;
    total += static_cast<uint64_t>(got);
    if (total > limit) return false;
    // A write may take only part of the block, so the rest is offered again from where it stopped.
    for (ssize_t done = 0; done < got;) {
      const ssize_t written = ::write(to, block.data() + done, static_cast<size_t>(got - done));
      if (written < 0 && errno == EINTR) continue;
      if (written <= 0) return false;
      done += written;
    }
  }
}

}  // namespace

std::string full_path(const std::string& path) {
  if (!usable(path)) return "";
  std::error_code error;
  // Works on the text alone: "/x/a/../b/" becomes "/x/b/", and the loop below takes off the final
  // slash but leaves "/" as it is.
  std::string full = std::filesystem::absolute(path, error).lexically_normal();
  if (error) return "";
  while (full.size() > 1 && full.back() == '/') full.pop_back();
  return full;
}

std::string file_name(const std::string& path) { return path.substr(path.rfind('/') + 1); }

std::string parent_of(const std::string& path) {
  const size_t slash = path.rfind('/');
  return slash == std::string::npos ? "" : path.substr(0, slash);
}

bool exists(const std::string& path) {
  struct stat status;
  return status_of(path, &status);
}

bool is_link(const std::string& path) {
  struct stat status;
  return status_of(path, &status) && S_ISLNK(status.st_mode);
}

bool list(const std::string& folder, std::vector<Entry>* entries) {
  entries->clear();
  DIR* stream = usable(folder) ? ::opendir(folder.c_str()) : nullptr;
  if (!stream) return false;
  while (const dirent* item = ::readdir(stream)) {
    const std::string name = item->d_name;
    Entry entry;
    // An entry that vanished since its name was read is left out, and the listing still succeeds.
    if (name != "." && name != ".." && read_entry(::dirfd(stream), item->d_name, &entry)) {
      entries->push_back(std::move(entry));
    }
  }
  ::closedir(stream);
  std::sort(entries->begin(), entries->end(),
            [](const Entry& a, const Entry& b) { return a.name < b.name; });
  return true;
}

bool copy_file_beneath(const std::string& from_root, const std::string& to_root,
                       const std::string& relative, uint64_t limit, bool replace) {
  if (!usable(relative)) return false;
  const Fd source_folder(kolva::platform::open_folder(from_root));
  // The source is opened first. When that fails, nothing is opened or made at the target.
  const Fd source(source_folder ? kolva::platform::open_file_beneath(source_folder.get(), relative)
                                : -1);
  const Fd target_folder(source ? kolva::platform::open_folder(to_root) : -1);
  // For "a/b.png" this is 2: the folder is "a/" and the name "b.png". Without a slash rfind gives
  // npos, and adding 1 makes it 0.
  const size_t name_start = relative.rfind('/') + 1;
  const Fd folder(target_folder ? kolva::platform::open_folder_beneath(
                                      target_folder.get(), relative.substr(0, name_start), true)
                                : -1);
  if (!folder) return false;

  const std::string name = relative.substr(name_start);
  // The process number keeps two tools from writing to the same temporary file.
  const std::string written = replace ? name + ".tmp-" + std::to_string(::getpid()) : name;
  // O_EXCL makes an existing file an error, so without `replace` this line is what protects it.
  const int target = ::openat(folder.get(), written.c_str(),
                              O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
  if (target < 0) return false;
  bool done = copy_bytes(source.get(), target, limit);
  // Closing can report a write that failed late. It stands first so that it also happens after a
  // failed copy.
  done = ::close(target) == 0 && done;
  if (done && replace) {
    done = ::renameat(folder.get(), written.c_str(), folder.get(), name.c_str()) == 0;
  }
  // Only reached when this call created the file, so no one else's is deleted.
  if (!done) ::unlinkat(folder.get(), written.c_str(), 0);
  return done;
}

bool move_entry(const std::string& from, const std::string& to) {
  if (!usable(from) || !usable(to)) return false;
  // The system checks and renames in one step, so nothing can appear in between.
  if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
  // Some file systems cannot promise it.
  return (errno == EINVAL || errno == ENOTSUP) && !exists(to) &&
         ::rename(from.c_str(), to.c_str()) == 0;
}

// Opens the parent and removes the name below it. Nothing is reported; a caller that must know has
// to look.
void remove_tree(const std::string& path) {
  const Fd folder(usable(path) ? kolva::platform::open_folder(parent_of(path)) : -1);
  if (folder) kolva::platform::remove_beneath(folder.get(), file_name(path));
}

bool remove_empty_folder(const std::string& path) {
  return usable(path) && ::rmdir(path.c_str()) == 0;
}

}  // namespace mivora::package_files
