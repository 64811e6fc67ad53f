/*
 * Copies a data folder level by level to a new place under a marker file and notes each thing it
 * creates there, so that undo_copy can take it back. A preference record is written before the
 * first change on disk and stays until the move is finished or undone. After copy_data, undo_copy
 * takes everything back, while drop_aside deletes the replaced data for good. recover_killed_move
 * reads a record that was left over and decides from the marker, the pointer and the set-aside
 * folder how that move has to end.
 */
#include "service/datamove/copy.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <optional>
#include <string_view>

#include "platform/directories.h"
#include "platform/linux/process_table.h"
#include "platform/preferences.h"
#include "platform/retry.h"
#include "service/datamove/data_folder.h"
#include "service/datamove/move_status.h"
#include "service/service_log.h"

namespace kvb::datamove {

using kolva::platform::with_slash;

namespace {

// One piece is 1 MiB; copy_bytes looks at the cancel flag between pieces.
constexpr size_t kPiece = 1 << 20;
constexpr int kMaxAsideNames = 1000;

// A mark that programs leave on files from the network.
constexpr const char* kQuarantine = "user.com.apple.quarantine";

// Owns one file descriptor. O_NOFOLLOW makes the open fail when the last component is a link, so
// an item that turns into a link after it was looked at is not followed.
class Descriptor {
 public:
  Descriptor(const std::string& path, int flags, mode_t mode = 0)
      : fd_(::open(path.c_str(), flags | O_NOFOLLOW | O_CLOEXEC, mode)) {}
  ~Descriptor() { close(); }
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;

  explicit operator bool() const { return fd_ >= 0; }
  operator int() const { return fd_; }
  // Clears fd_ first, so that the destructor cannot close the same number again after another
  // thread has been given it. One that is not open counts as closed well.
  bool close() {
    const int fd = fd_;
    fd_ = -1;
    return fd < 0 || ::close(fd) == 0;
  }

 private:
  int fd_;
};

// Some file systems cannot flush folders; then there is nothing to wait for.
bool flush_folder(const std::string& folder) {
  const Descriptor fd(folder, O_RDONLY | O_DIRECTORY);
  return fd && (::fsync(fd) == 0 || errno == EINVAL);
}

// A mark that cannot be read, as on a file that has none, passes as success. Only a mark that was
// read but cannot be set on the copy fails.
bool copy_quarantine(int from, int to) {
  std::array<char, 4096> value;
  const ssize_t size = ::fgetxattr(from, kQuarantine, value.data(), value.size());
  return size < 0 || ::fsetxattr(to, kQuarantine, value.data(), size, 0) == 0;
}

// A write may take fewer bytes than it was given, so the loop goes on behind them. A result of 0
// counts as failure, or the loop might never end.
bool write_all(int fd, const char* bytes, size_t size) {
  while (size > 0) {
    const ssize_t written = kolva::platform::retried([&] { return ::write(fd, bytes, size); });
    if (written <= 0) return false;
    bytes += written;
    size -= written;
  }
  return true;
}

// True only when the read reaches the end of the file; a cancel and an error both give false, and
// the caller must look at the flag to tell them apart.
bool copy_bytes(int from, int to, const std::atomic<bool>& cancel, int64_t* total) {
  std::vector<char> piece(kPiece);
  while (!cancel) {
    const ssize_t got =
        kolva::platform::retried([&] { return ::read(from, piece.data(), piece.size()); });
    if (got <= 0) return got == 0;
    if (!write_all(to, piece.data(), got)) return false;
    *total += got;
  }
  return false;
}

// What the next start must know of a move that was killed.
struct Record {
  std::string process;
  std::string from;
  std::string to;
  std::string aside;  // may be empty
};

std::string record_key(const std::string& name) { return "UserDataMove." + name; }

// Four lines: process id, from, to, aside. Without an aside the text ends in a line break, which
// read_record turns into an empty fourth line.
bool write_record(const Plan& plan, const std::string& aside) {
  return kolva::platform::write_preference(
      pointer_domain(), record_key(plan.name),
      std::to_string(::getpid()) + "\n" + plan.from + "\n" + plan.to + "\n" + aside);
}

void forget_record(const std::string& name) {
  kolva::platform::write_preference(pointer_domain(), record_key(name), "");
}

std::optional<Record> read_record(const std::string& name) {
  std::string text;
  if (!kolva::platform::read_preference(pointer_domain(), record_key(name), &text)) return {};
  std::vector<std::string> lines(1);
  for (const char c : text) {
    if (c == '\n') {
      lines.emplace_back();
    } else {
      lines.back() += c;
    }
  }
  // A path with a line break gives more lines, and nothing is deleted on a guess.
  if (lines.size() != 4 || !lines[1].starts_with('/') || !lines[2].starts_with('/') ||
      without_slash(lines[2]) == "/" || !(lines[3].empty() || lines[3].starts_with('/'))) {
    return {};
  }
  return Record{lines[0], lines[1], lines[2], lines[3]};
}

// Whether another process of this program still works on its move.
bool is_at_work(const std::string& process) {
  // A record with our own id is either a move that runs here now or one of a dead process whose id
  // we were given; the status record tells which.
  if (process == std::to_string(::getpid())) return move_active();
  const std::string own = kolva::platform::executable_path();
  // Ids are used again, so a living process counts only when it runs the same executable.
  return !own.empty() && kolva::platform::process_executable_path(process) == own;
}

bool exists(const std::string& path) {
  struct stat status;
  return ::lstat(without_slash(path).c_str(), &status) == 0;
}

// The marker goes last, so that what is left never looks like data.
bool remove_half_copy(const std::string& folder) {
  std::vector<std::string> names;
  uint64_t left = 0;
  entries_of(folder, &names);
  for (const std::string& name : names) {
    if (name != kIncompleteMarker) left += remove_tree(folder + name);
  }
  // While anything else is left the marker stays too, and the folder still counts as a half copy
  // at the next start. A folder that is not there counts as removed.
  return left == 0 && remove_tree(folder) == 0;
}

// One copy on its way. The words that it stops with are those of a move's record.
class Copy {
 public:
  Copy(const Plan& plan, Undo* undo, const std::atomic<bool>& cancel, std::atomic<uint64_t>* copied)
      : plan_(plan), undo_(*undo), cancel_(cancel), copied_(*copied) {}

  const char* run() {
    if (const char* error = prepare_target()) return error;
    const std::string marker = plan_.to + kIncompleteMarker;
    if (const char* error = create_marker(marker)) return error;
    // The list grows while it is walked: copy_folder appends the subfolders it meets, so every
    // folder exists before its contents are copied.
    std::vector<std::string> folders = {""};
    for (size_t i = 0; i < folders.size(); ++i) {
      // Passes a copy of the string, because appending to the vector may move its elements while
      // copy_folder still uses the name.
      if (const char* error = copy_folder(std::string(folders[i]), &folders)) return error;
    }
    // The old data will be deleted: by then the names must be on disk too.
    for (const std::string& folder : folders) {
      if (!flush_folder(plan_.to + folder)) return "copy_failed";
    }
    // The entry of the new folder itself is kept in its parent.
    if (!flush_folder(parent_of(plan_.to))) return "copy_failed";
    // From here on the folder counts as data, so this comes after all the flushes.
    if (::unlink(marker.c_str()) != 0) return "copy_failed";
    flush_folder(plan_.to);
    return nullptr;
  }

 private:
  const char* prepare_target() {
    const std::string target = without_slash(plan_.to);
    struct stat status;
    if (::lstat(target.c_str(), &status) == 0) {
      if (!S_ISDIR(status.st_mode)) return "target_not_folder";
      if (plan_.mode != Mode::replace || !has_kolva_data(target)) {
        std::vector<std::string> names;
        // An unreadable folder is refused like a full one. An empty one is used as it is and not
        // noted as created, so undoing leaves it in place.
        if (!entries_of(target, &names) || !names.empty()) return "target_not_empty";
        return write_record(plan_, "") ? nullptr : "switch_failed";
      }
      const std::string aside = free_aside_name(target);
      // The record names the aside folder before the rename. Killed in between, the next start
      // finds no such folder and leaves the target alone; the other way round, the replaced data
      // would lie under a name that no record knows.
      if (!write_record(plan_, aside)) return "switch_failed";
      if (::rename(target.c_str(), aside.c_str()) != 0) return "not_writable";
      undo_.aside = aside;
    } else if (!write_record(plan_, "")) {
      return "switch_failed";
    }
    return create_folder(target, 0700) ? nullptr : "not_writable";
  }

  // For "/b/Data" the names are "/b/.Data.kolva-replaced", then the same with "-1", "-2" and so on
  // up to "-999". They lie beside the target, so a rename is enough to get there and back.
  static std::string free_aside_name(const std::string& target) {
    const std::string parent = parent_of(target);
    const std::string first = parent + "." + target.substr(parent.size()) + ".kolva-replaced";
    std::string name = first;
    struct stat status;
    for (int i = 1; i < kMaxAsideNames && ::lstat(name.c_str(), &status) == 0; ++i) {
      name = first + "-" + std::to_string(i);
    }
    return name;
  }

  const char* create_marker(const std::string& path) {
    const Descriptor marker(path, O_WRONLY | O_CREAT | O_EXCL, 0600);
    if (!marker) return "not_writable";
    // Stays in the list after run has deleted the marker; remove_tree takes a missing path as
    // done.
    undo_.created.push_back(path);
    return ::fsync(marker) == 0 ? nullptr : "copy_failed";
  }

  bool create_folder(const std::string& path, mode_t mode) {
    // Fails for a folder that exists already, so only folders made by this copy get into the list
    // that undo_copy deletes.
    if (::mkdir(path.c_str(), mode) != 0) return false;
    undo_.created.push_back(path);
    return true;
  }

  // `folder` is relative and ends in "/", or is empty. Appends those inside it.
  const char* copy_folder(const std::string& folder, std::vector<std::string>* folders) {
    std::vector<std::string> names;
    // An unread folder must not pass for an empty one: the original gets deleted.
    if (!entries_of(plan_.from + folder, &names)) return "copy_failed";
    for (const std::string& name : names) {
      if (cancel_) return "cancelled";
      const std::string path = folder + name;
      // Compares the whole relative path, so only a marker at the top is skipped.
      if (path == kIncompleteMarker) continue;  // of a killed move to here
      const std::string from = plan_.from + path;
      const std::string to = plan_.to + path;
      struct stat status;
      if (::lstat(from.c_str(), &status) != 0) return "copy_failed";
      bool done = true;  // pipes and sockets are left out
      if (S_ISLNK(status.st_mode)) {
        done = copy_link(from, to);
      } else if (S_ISREG(status.st_mode)) {
        done = copy_file(from, to);
      } else if (S_ISDIR(status.st_mode)) {
        // The owner gets full access, or the copy could not be filled; the bits of group and
        // others are kept. 0555 is asked for as 0755.
        done = create_folder(to, 0700 | (status.st_mode & 0077));
        folders->push_back(path + "/");
      }
      if (!done) return cancel_ ? "cancelled" : "copy_failed";
    }
    return nullptr;
  }

  bool copy_link(const std::string& from, const std::string& to) {
    std::array<char, 1024> target;
    const ssize_t size = ::readlink(from.c_str(), target.data(), target.size());
    // readlink cuts a long target without an error, so a full buffer may hold only a part. The
    // longest target accepted has 1023 bytes.
    if (size < 0 || size == static_cast<ssize_t>(target.size())) return false;
    if (::symlink(std::string(target.data(), size).c_str(), to.c_str()) != 0) return false;
    undo_.created.push_back(to);
    return true;
  }

  bool copy_file(const std::string& from, const std::string& to) {
    move_step("copy_file");
    const int32_t limit = test_hooks().fail_after_files;
    // A limit of 0 fails the first file, a limit of 2 the third.
    if (limit >= 0 && files_ >= limit) return false;

    struct stat source;
    // The path may have become a pipe since copy_folder looked: O_NONBLOCK keeps the open from
    // waiting for a writer, and the kind is checked again on the open descriptor.
    const Descriptor in(from, O_RDONLY | O_NONBLOCK);
    if (!in || ::fstat(in, &source) != 0 || !S_ISREG(source.st_mode)) return false;
    Descriptor out(to, O_WRONLY | O_CREAT | O_EXCL, 0600 | (source.st_mode & 0177));
    if (!out) return false;
    // Noted before the first byte, so that a file that breaks off halfway is undone too.
    undo_.created.push_back(to);

    int64_t size = 0;
    struct stat copy;
    // The bytes read must match both the size of the source at its opening and the size of the
    // copy. A source of 100 bytes that grows to 120 while it is read fails here.
    const bool complete = copy_bytes(in, out, cancel_, &size) && copy_quarantine(in, out) &&
                          ::fsync(out) == 0 && ::fstat(out, &copy) == 0 && size == source.st_size &&
                          size == copy.st_size;
    // Closes in either case, and a close can still report a failed write.
    if (!out.close() || !complete) return false;
    ++files_;
    copied_ += static_cast<uint64_t>(size);
    return true;
  }

  const Plan& plan_;
  Undo& undo_;
  const std::atomic<bool>& cancel_;
  std::atomic<uint64_t>& copied_;
  int32_t files_ = 0;
};

}  // namespace

bool copy_data(const Plan& plan, Undo* undo, std::string* error, const std::atomic<bool>& cancel,
               std::atomic<uint64_t>* copied) {
  *undo = {};
  // Nothing is copied and no record is written; undo stays empty.
  if (plan.mode == Mode::use_existing) return true;
  const char* problem = Copy(plan, undo, cancel, copied).run();
  if (problem) *error = problem;
  return !problem;
}

void undo_copy(const Plan& plan, const Undo& undo) {
  // Backwards, so that the contents of a folder go before the folder.
  for (auto path = undo.created.rbegin(); path != undo.created.rend(); ++path) remove_tree(*path);
  // The copy has to be gone by now, as a rename cannot replace a folder that has contents. On
  // failure the record is kept, and the next start can try again.
  if (!undo.aside.empty() && ::rename(undo.aside.c_str(), without_slash(plan.to).c_str()) != 0) {
    return log_error_code("the replaced data could not be put back", errno);
  }
  if (plan.mode != Mode::use_existing) forget_record(plan.name);
}

uint64_t remove_tree(const std::string& path) {
  const std::string item = without_slash(path);
  struct stat status;
  if (::lstat(item.c_str(), &status) != 0) return 0;
  // A link is deleted itself; what it leads to is not touched.
  if (!S_ISDIR(status.st_mode)) return ::unlink(item.c_str()) == 0 ? 0 : 1;
  uint64_t left = 0;
  std::vector<std::string> names;
  const bool listed = entries_of(item, &names);
  for (const std::string& name : names) left += remove_tree(with_slash(item) + name);
  ::unlink((with_slash(item) + ".DS_Store").c_str());
  if (::rmdir(item.c_str()) == 0) return 0;
  // A listed folder held back by two stuck files gives 2, not 3. One that could not be listed
  // counts itself, as its contents are unknown.
  return listed ? left : left + 1;
}

uint64_t drop_aside(const Plan& plan, const Undo& undo) {
  const uint64_t left = undo.aside.empty() ? 0 : remove_tree(undo.aside);
  // After the deleting: a move killed during it still has its record, and the next start goes on.
  if (plan.mode != Mode::use_existing) forget_record(plan.name);
  return left;
}

void recover_killed_move(const std::string& name) {
  if (name.empty()) return;
  const std::optional<Record> move = read_record(name);
  // With its disk away, the move waits for a later start.
  if (!move || is_at_work(move->process) || !is_dir(parent_of(move->to))) return;

  const auto same = [](const std::string& a, const std::string& b) {
    // Equal paths count as the same even when nothing is there, which same_folder alone would
    // deny.
    return a == b || same_folder(a, b);
  };
  const std::string pointer = read_pointer(name);
  // Without a pointer the default folder is the one in use.
  const bool in_use = same(pointer.empty() ? default_dir(name) : pointer, move->to);
  const bool half = exists(move->to + kIncompleteMarker);
  const bool complete = !half && has_kolva_data(move->to);
  const bool has_aside = !move->aside.empty() && exists(move->aside);
  // Besides this case, the move is taken back when the copy is not complete, or when it is
  // complete but unused while both the replaced and the original data are there. Otherwise both
  // folders stay as they are and only the record goes.
  if (complete && in_use) {  // all but the deleting was done
    if (has_aside) remove_tree(move->aside);
  } else if (!complete || (has_aside && has_kolva_data(move->from))) {
    // The pointer may have led there before, while that folder was away.
    const bool from_default = same(move->from, default_dir(name));
    // The pointer goes back before the folder is removed. If that fails, nothing has been deleted
    // and the record waits for the next start.
    if (!pointer.empty() && in_use && !write_pointer(name, from_default ? "" : move->from)) return;
    // With neither a marker nor an aside folder, nothing shows that the contents came from the
    // move, so they are left alone.
    if ((half || has_aside) && !remove_half_copy(move->to)) {
      return log_error("the half copy of an interrupted move could not be removed");
    }
    ::rmdir(without_slash(move->to).c_str());  // only when it is empty
    if (has_aside && ::rename(move->aside.c_str(), without_slash(move->to).c_str()) != 0) {
      return log_error_code("the replaced data could not be put back", errno);
    }
    log_error("an interrupted move of the user data folder was taken back");
  }
  // Reached only when nothing is left to do; the early returns above keep the record.
  forget_record(name);
}

}  // namespace kvb::datamove
