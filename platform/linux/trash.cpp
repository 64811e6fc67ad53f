// The trash as the desktops of this system share it: "files" holds what was thrown
// away and "info" where each came from and when. Things on another disk go to a
// trash at the top of that disk, since moving must not copy.

#include "platform/trash.h"

#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <ctime>
#include <string_view>
#include <vector>

#include "platform/directories.h"
#include "platform/files.h"
#include "platform/system_facts.h"

namespace kolva::platform {
namespace {

// Throws a file away by renaming it into a trash folder, after a record of its origin was written
// there. move_away checks the path and tries the trash in the home directory first. Only when the
// rename reports another disk does it look for the top of that disk and use the trash there.
// move_into does the same steps for either one, and the record's file name is what reserves a
// name. Errors travel up as errno values, with 0 for success.
constexpr size_t kLongestName = 200;  // leaves room for a number and ".trashinfo"
constexpr int kNameAttempts = 10000;

struct Trash {
  std::string folder;
  // With "/media/x/" here, "/media/x/a/b" is recorded as "a/b".
  std::string recorded_from;  // paths in it are told from here on; empty: from "/"
};

// Without links, but for the last component, which is what gets thrown away.
std::string resolved_place(std::string path) {
  while (path.size() > 1 && path.back() == '/') path.pop_back();
  const size_t slash = path.rfind('/');
  const std::string name = path.substr(slash + 1);
  // These name no entry that could be moved: "/" leaves an empty name, and "." or ".." would mean
  // a folder by another name.
  if (slash == std::string::npos || name.empty() || name == "." || name == "..") return "";
  // Only the folder is resolved, so a link is thrown away itself and not what it points to.
  char* folder = ::realpath(path.substr(0, slash + 1).c_str(), nullptr);
  const std::string result = folder ? with_slash(folder) + name : "";
  ::free(folder);
  return result;
}

std::string home_trash() {
  const char* data = ::getenv("XDG_DATA_HOME");
  // KOLVA_HOME outranks XDG_DATA_HOME, and a relative XDG_DATA_HOME is ignored.
  if (!::getenv("KOLVA_HOME") && data && data[0] == '/') return with_slash(data) + "Trash";
  const std::string home = home_directory();
  return home.empty() ? "" : home + ".local/share/Trash";
}

// Climbs as long as the parent is on the same device. For "/media/x/a/b" on a disk mounted at
// "/media/x", it stops when "/media" shows another device and returns "/media/x".
std::string top_of_disk(const std::string& path, dev_t device) {
  std::string top = path;
  for (size_t slash = path.rfind('/'); slash != std::string::npos && slash > 0;
       slash = path.rfind('/', slash - 1)) {
    const std::string parent = path.substr(0, slash);
    struct stat status;
    if (::lstat(parent.c_str(), &status) != 0 || status.st_dev != device) return top;
    top = parent;
  }
  struct stat root;
  // The root comes back as "", so that adding "/.Trash" doesn't double the slash.
  return ::lstat("/", &root) == 0 && root.st_dev == device ? "" : top;
}

bool is_own_folder(const std::string& path) {
  struct stat status;
  // lstat doesn't follow links, so a link to a folder doesn't pass, even one to a folder of the
  // user's.
  return ::lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         status.st_uid == ::getuid();
}

// An administrator's ".Trash" is for all users, each with a folder in it.
std::string disk_trash(const std::string& top) {
  const std::string user = std::to_string(::getuid());
  struct stat status;
  const std::string shared = top + "/.Trash";
  // The sticky bit keeps users from removing or renaming each other's folders. Without it the
  // shared folder is passed over for the user's own, such as ".Trash-1000".
  if (::lstat(shared.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
      (status.st_mode & S_ISVTX) != 0) {
    const std::string own = shared + "/" + user;
    if (create_directory(own) && is_own_folder(own)) return own;
  }
  const std::string own = top + "/.Trash-" + user;
  return create_directory(own) && is_own_folder(own) ? own : "";
}

// Percent-encodes byte by byte: a blank becomes "%20", and "é", two bytes in UTF-8, "%C3%A9".
// Slashes stay, so the path keeps its parts.
std::string escaped(std::string_view path) {
  constexpr std::string_view kPlain = "-_.!~*'()/";
  constexpr const char* kDigits = "0123456789ABCDEF";
  std::string text;
  for (const char c : path) {
    const auto byte = static_cast<unsigned char>(c);
    const char letter = static_cast<char>(byte | 0x20);
    if ((letter >= 'a' && letter <= 'z' && byte < 0x80) || (c >= '0' && c <= '9') ||
        kPlain.find(c) != std::string_view::npos) {
      text += c;
    } else {
      text += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
    }
  }
  return text;
}

std::string info_text(const std::string& path) {
  const std::tm now = local_time(static_cast<int64_t>(unix_time_ns() / 1'000'000'000));
  std::array<char, 32> date;
  std::strftime(date.data(), date.size(), "%Y-%m-%dT%H:%M:%S", &now);
  return "[Trash Info]\nPath=" + escaped(path) + "\nDeletionDate=" + date.data() + "\n";
}

std::string short_name(std::string name) {
  if (name.size() <= kLongestName) return name;
  // name[end] is the first byte cut off. While it continues a UTF-8 character, the cut moves back
  // to that character's start: if a character takes bytes 199 and 200, 199 bytes are kept.
  size_t end = kLongestName;
  while (end > 0 && (static_cast<unsigned char>(name[end]) & 0xC0) == 0x80) --end;
  return name.substr(0, end);
}

// The errno value, or 0.
int write_new_file(const std::string& path, std::string_view text) {
  // O_EXCL makes creating the file and claiming its name one step, so two processes can't both get
  // it.
  const int fd = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
  if (fd < 0) return errno;
  int error = 0;
  // A short write counts as a full disk.
  if (::write(fd, text.data(), text.size()) != static_cast<ssize_t>(text.size())) error = ENOSPC;
  if (::fsync(fd) != 0 && error == 0) error = errno;
  ::close(fd);
  // Half a record must not stay behind and hold the name.
  if (error != 0) ::unlink(path.c_str());
  return error;
}

int move_into(const Trash& trash, const std::string& path, const std::string& restore_to) {
  if (trash.folder.empty()) return EACCES;
  const std::string files = trash.folder + "/files/";
  const std::string infos = trash.folder + "/info/";
  if (!create_directories(files) || !create_directories(infos)) return errno;

  const std::string name = short_name(path.substr(path.rfind('/') + 1));
  const std::string text = info_text(restore_to.substr(trash.recorded_from.size()));
  for (int attempt = 1; attempt <= kNameAttempts; ++attempt) {
    // The names tried are "a.txt", "a.txt.2", "a.txt.3" and so on.
    const std::string free_name = attempt == 1 ? name : name + "." + std::to_string(attempt);
    const std::string info = infos + free_name + ".trashinfo";
    int error = write_new_file(info, text);
    if (error == EEXIST) continue;
    if (error != 0) return error;
    // The name can be free in "info" and still taken in "files". RENAME_NOREPLACE then fails with
    // EEXIST, where a plain rename could overwrite what lies there.
    if (::renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, (files + free_name).c_str(),
                    RENAME_NOREPLACE) == 0) {
      return 0;
    }
    // Saved before unlink, which may change errno.
    error = errno;
    ::unlink(info.c_str());
    if (error != EEXIST) return error;
  }
  return EEXIST;
}

int move_away(const std::string& path, const std::string& restore_to) {
  const std::string place = resolved_place(path);
  const std::string home = restore_to.empty() ? place : resolved_place(restore_to);
  struct stat status;
  // Refuses relative paths, entries directly under "/" and the home directory itself. A zero byte
  // inside is refused because system calls would stop reading there and act on another path.
  if (!path.starts_with('/') || path.find('\0') != std::string::npos || place.empty() ||
      home.empty() || place.rfind('/') == 0 || place + "/" == home_directory()) {
    return EINVAL;
  }
  if (::lstat(place.c_str(), &status) != 0) return errno;
  const int error = move_into({home_trash(), ""}, place, home);
  // EXDEV means the home trash is on another disk. With KOLVA_HOME set, that error is final and no
  // other trash is tried.
  if (error != EXDEV || ::getenv("KOLVA_HOME")) return error;
  const std::string top = top_of_disk(place, status.st_dev);
  return move_into({disk_trash(top), top + "/"}, place, home);
}

}  // namespace

bool move_to_trash(const std::string& path, int* err, const std::string& restore_to) {
  const int error = move_away(path, restore_to);
  // Set on success too, to 0. The caller may pass null.
  if (err) *err = error;
  return error == 0;
}

}  // namespace kolva::platform
