/*
 * Computes one SHA-256 over the files of a plugin folder. plugin_package_digest opens the root and
 * runs Digester in two steps: find_files collects and sorts the paths, then hash_files reads the
 * files in that order. Both steps return an error text, empty on success, and the first error or a
 * stop request ends the work.
 */
#include "service/plugins/package_digest.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <vector>

#include "platform/encodings.h"
#include "platform/folder_walk.h"
#include "platform/little_endian.h"
#include "platform/sha256.h"
#include "protocols/control_socket.h"

namespace mivora {
namespace {

using control_socket::Fd;

constexpr size_t kPiece = 1 << 20;
constexpr size_t kLargestManifest = 1 << 20;
// failure() recognises a stop by this text, so no other error may read the same.
constexpr const char* kStopped = "stopped";

bool is_left_out_file(std::string_view name) {
  return name == ".DS_Store" || name.starts_with("._");
}

std::string reason(int error) { return " (" + std::generic_category().message(error) + ")"; }

struct Folder {
  // On success the stream owns the descriptor and closedir closes it; on failure it must be closed
  // here.
  explicit Folder(int fd) : stream(::fdopendir(fd)) {
    if (!stream && fd >= 0) ::close(fd);
  }
  ~Folder() {
    if (stream) ::closedir(stream);
  }
  Folder(const Folder&) = delete;
  Folder& operator=(const Folder&) = delete;
  DIR* stream;
};

class Digester {
 public:
  Digester(int root, const std::function<bool()>& stop) : root_(root), stop_(stop) {}

  // Both answer what went wrong, or nothing.
  std::string find_files();
  std::string hash_files(PackageDigest* digest);

 private:
  bool stopped() const { return stop_ && stop_(); }
  std::string list(const std::string& folder);
  std::string add(int folder_fd, const std::string& name, const std::string& path);
  std::string hash_file(const std::string& path, PackageDigest* digest);

  const int root_;
  // A reference, so the caller's function must outlive the Digester. An empty function means no
  // stopping.
  const std::function<bool()>& stop_;
  std::vector<std::string> folders_{""};
  std::vector<std::string> files_;
  kolva::platform::Sha256 hash_;
  std::vector<char> piece_;
};

std::string Digester::find_files() {
  // Starts with "", the root itself; list() adds the subfolders it meets, through add().
  while (!folders_.empty()) {
    if (stopped()) return kStopped;
    const std::string folder = std::move(folders_.back());
    folders_.pop_back();
    if (std::string error = list(folder); !error.empty()) return error;
  }
  if (files_.empty()) return "the folder holds no files";
  // The order of readdir isn't fixed, so without sorting the same files could give different
  // digests.
  std::sort(files_.begin(), files_.end());
  return "";
}

std::string Digester::list(const std::string& path) {
  const std::string shown = path.empty() ? "the folder" : path;
  const Folder folder(kolva::platform::open_folder_beneath(root_, path, false));
  if (!folder.stream) return "cannot list " + shown + reason(errno);
  for (;;) {
    // readdir returns null both at the end and on an error; only errno tells them apart, so it is
    // cleared before each call.
    errno = 0;
    const dirent* entry = ::readdir(folder.stream);
    if (!entry) return errno == 0 ? "" : "cannot list " + shown + reason(errno);
    const std::string name = entry->d_name;
    if (name == "." || name == "..") continue;
    std::u16string unused;
    if (!kolva::platform::utf8_to_utf16_strict(name, &unused)) {
      return "a file name in " + shown + " is not valid Unicode";
    }
    const std::string error =
        add(::dirfd(folder.stream), name, path.empty() ? name : path + "/" + name);
    if (!error.empty()) return error;
  }
}

std::string Digester::add(int folder_fd, const std::string& name, const std::string& path) {
  struct stat status;
  if (::fstatat(folder_fd, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) {
    return "cannot read " + path + reason(errno);
  }
  // Needs AT_SYMLINK_NOFOLLOW above, which reports the link and not its target. It comes before
  // the names are looked at, so a link called "._x" is an error too.
  if (S_ISLNK(status.st_mode)) {
    return "a symbolic link is not allowed in a plugin folder: " + path;
  }
  if (S_ISDIR(status.st_mode)) {
    if (name != "__pycache__") folders_.push_back(path);
  } else if (S_ISREG(status.st_mode)) {
    if (!is_left_out_file(name)) files_.push_back(path);
  } else {
    return "only files and folders are allowed in a plugin folder: " + path;
  }
  return "";
}

std::string Digester::hash_files(PackageDigest* digest) {
  piece_.resize(kPiece);
  for (const std::string& path : files_) {
    if (stopped()) return kStopped;
    if (std::string error = hash_file(path, digest); !error.empty()) return error;
  }
  digest->sha256 = kolva::platform::sha256_hex(hash_.finish());
  return "";
}

std::string Digester::hash_file(const std::string& path, PackageDigest* digest) {
  const Fd file(kolva::platform::open_file_beneath(root_, path));
  struct stat before;
  if (!file || ::fstat(file.get(), &before) != 0) return "cannot read " + path + reason(errno);
  const auto size = static_cast<uint64_t>(before.st_size);
  // Path, NUL and size mark where each file begins. Without them, contents "ab" and "c" would feed
  // the hash the same bytes as "a" and "bc".
  std::string head = path + '\0';
  kolva::platform::append_little(head, size);
  hash_.update(head.data(), head.size());

  // The text is kept from the very bytes that are hashed, so it can't differ from what the digest
  // covers.
  const bool is_manifest = path == "plugin.json" && size <= kLargestManifest;
  uint64_t total = 0;
  // Reads once more after the expected size to notice growth. With size 10, a total of 10 goes
  // round again: 0 bytes end the loop, while 3 more make 13, which aren't hashed and fail the
  // check below.
  while (total <= size) {
    const ssize_t got = ::read(file.get(), piece_.data(), piece_.size());
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) return "cannot read " + path + reason(errno);
    if (got == 0) break;
    total += static_cast<uint64_t>(got);
    if (total <= size) {
      hash_.update(piece_.data(), static_cast<size_t>(got));
      if (is_manifest) digest->manifest_text.append(piece_.data(), static_cast<size_t>(got));
    }
    if (stopped()) return kStopped;
  }
  struct stat after;
  // The modification time also catches a rewrite that keeps the size.
  if (total != size || ::fstat(file.get(), &after) != 0 || after.st_size != before.st_size ||
      after.st_mtim.tv_sec != before.st_mtim.tv_sec ||
      after.st_mtim.tv_nsec != before.st_mtim.tv_nsec) {
    return path + " changed while it was read";
  }
  ++digest->file_count;
  digest->byte_count += size;
  return "";
}

PackageDigest failure(const std::string& error) {
  // Starts from a new digest, so counts and manifest text gathered before the error aren't passed
  // on.
  PackageDigest digest;
  digest.error = error;
  digest.stopped = error == kStopped;
  return digest;
}

}  // namespace

PackageDigest plugin_package_digest(const std::string& path, const std::function<bool()>& stop) {
  if (path.empty()) return failure("no folder given");
  const Fd root(kolva::platform::open_folder(path));
  if (!root) {
    return failure(errno == ENOENT ? "the folder does not exist"
                                   : "cannot read the folder (it must be a folder, not a link)");
  }
  PackageDigest digest;
  Digester digester(root.get(), stop);
  std::string error = digester.find_files();
  if (error.empty()) error = digester.hash_files(&digest);
  if (!error.empty()) return failure(error);
  digest.ok = true;
  return digest;
}

// "__pycache__" counts at any level, the other names only in the last piece: "lib/__pycache__/x"
// is left out, "._d/x" is not.
bool plugin_package_leaves_out(std::string_view path) {
  for (;;) {
    const size_t slash = path.find('/');
    if (path.substr(0, slash) == "__pycache__") return true;
    if (slash == path.npos) return is_left_out_file(path);
    path.remove_prefix(slash + 1);
  }
}

}  // namespace mivora
