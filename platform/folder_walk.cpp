/*
 * Walks paths one name at a time, each step opened relative to the descriptor of the folder before
 * it, so that neither ".." nor a symbolic link beneath that folder leads elsewhere.
 * open_folder_beneath does the walk, and open_file_beneath uses it for the parents before it opens
 * the file itself. remove_beneath calls itself for each entry of a folder and removes the folder
 * last.
 */
#include "platform/folder_walk.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <string_view>
#include <vector>

namespace kolva::platform {
namespace {

constexpr int kFolderFlags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
// O_NONBLOCK lets the open of a pipe without a writer return at once, so that is_regular can then
// refuse it.
constexpr int kFileFlags = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;

int refuse(int error) {
  errno = error;
  return -1;
}

// Keeps the errno of what came before.
void close_quietly(int fd) {
  const int error = errno;
  ::close(fd);
  errno = error;
}

// A system call would stop at a NUL and take the name for a shorter one.
bool is_one_name(std::string_view name) {
  return !name.empty() && name != "." && name != ".." &&
         name.find_first_of(std::string_view("/\0", 2)) == name.npos;
}

// False when a component could lead elsewhere. One final "/" is allowed.
bool split(std::string_view path, std::vector<std::string>* names) {
  // "a/b/" gives a and b, since nothing is left behind the last slash. "a//b" and "/a" give an
  // empty name and are refused; an empty path is valid and has no names.
  while (!path.empty()) {
    const size_t slash = path.find('/');
    const std::string_view name = path.substr(0, slash);
    if (!is_one_name(name)) return false;
    names->emplace_back(name);
    if (slash == path.npos) break;
    path.remove_prefix(slash + 1);
  }
  return true;
}

bool is_regular(int fd) {
  struct stat status;
  return ::fstat(fd, &status) == 0 && S_ISREG(status.st_mode);
}

// Takes the descriptor over.
bool read_names(int folder, std::vector<std::string>* names) {
  // On success the stream owns the descriptor and closedir closes it; on failure it is still ours
  // to close.
  DIR* stream = ::fdopendir(folder);
  if (!stream) {
    ::close(folder);
    return false;
  }
  errno = 0;
  while (const dirent* entry = ::readdir(stream)) {
    if (is_one_name(entry->d_name)) names->emplace_back(entry->d_name);
    // readdir returns null both at the end and on an error; only an errno cleared before the call
    // tells them apart.
    errno = 0;
  }
  const bool complete = errno == 0;
  ::closedir(stream);
  return complete;
}

bool unlink_beneath(int folder, const std::string& name, int flags) {
  return ::unlinkat(folder, name.c_str(), flags) == 0 || errno == ENOENT;
}

}  // namespace

int open_folder(const std::string& path) {
  // With a final slash the system would follow a link despite O_NOFOLLOW. A lone "/" stays.
  std::string folder = path;
  while (folder.size() > 1 && folder.back() == '/') folder.pop_back();
  return ::open(folder.c_str(), kFolderFlags);
}

int open_folder_beneath(int folder, const std::string& relative, bool create) {
  std::vector<std::string> names;
  if (!split(relative, &names)) return refuse(EINVAL);
  // The loop closes each folder that it leaves, so it works on a copy and the caller's descriptor
  // stays open. An empty path returns this copy.
  int current = ::fcntl(folder, F_DUPFD_CLOEXEC, 0);
  for (const std::string& name : names) {
    if (current < 0) break;
    const bool there = !create || ::mkdirat(current, name.c_str(), 0700) == 0 || errno == EEXIST;
    const int next = there ? ::openat(current, name.c_str(), kFolderFlags) : -1;
    close_quietly(current);
    current = next;
  }
  return current;
}

int open_file_beneath(int folder, const std::string& relative) {
  // Without a slash rfind gives npos, and adding 1 wraps it to 0: the whole text is the name.
  // "sub/file" gives 4, so "sub/" and "file".
  const size_t name_start = relative.rfind('/') + 1;
  const std::string name = relative.substr(name_start);
  if (!is_one_name(name)) return refuse(EINVAL);
  // A path that begins with "/" must not lose it here.
  const std::string parents = relative.substr(0, name_start);
  const int parent = open_folder_beneath(folder, parents, false);
  if (parent < 0) return -1;
  const int file = ::openat(parent, name.c_str(), kFileFlags);
  close_quietly(parent);
  if (file < 0 || is_regular(file)) return file;
  ::close(file);
  return refuse(EINVAL);
}

bool read_regular_file(const std::string& path, uint64_t limit, std::string* out) {
  out->clear();
  const int file = ::open(path.c_str(), kFileFlags);
  if (file < 0) return false;
  bool done = false;
  if (is_regular(file)) {
    std::array<char, 4096> block;
    ssize_t got = 0;
    while ((got = ::read(file, block.data(), block.size())) > 0) {
      out->append(block.data(), static_cast<size_t>(got));
      // Stops at most one block past the limit. `got` is then above 0, which marks the read as
      // failed; only the end of the file leaves 0.
      if (out->size() > limit) break;
    }
    done = got == 0;
  }
  ::close(file);
  if (!done) out->clear();
  return done;
}

bool remove_beneath(int folder, const std::string& name) {
  if (!is_one_name(name)) return false;
  struct stat status;
  // Looks at a link itself, so a link to a folder is unlinked like a file and its target is left
  // alone.
  if (::fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return errno == ENOENT;
  if (!S_ISDIR(status.st_mode)) return unlink_beneath(folder, name, 0);

  const int inside = ::openat(folder, name.c_str(), kFolderFlags);
  if (inside < 0) return false;
  std::vector<std::string> names;
  // read_names closes what it is given, and `inside` is still needed to remove the entries.
  const int listed = ::fcntl(inside, F_DUPFD_CLOEXEC, 0);
  bool all = listed >= 0 && read_names(listed, &names);
  // The call stands before `&& all`, so the remaining entries are tried even after a failure.
  for (const std::string& entry : names) all = remove_beneath(inside, entry) && all;
  ::close(inside);
  return all && unlink_beneath(folder, name, AT_REMOVEDIR);
}

}  // namespace kolva::platform
