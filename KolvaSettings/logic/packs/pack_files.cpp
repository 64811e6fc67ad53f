/*
 * Turns POSIX calls and the platform's file helpers into results that carry a PackError. A new
 * file becomes durable in steps: writeAll() puts down the bytes, flush() brings them to the disk,
 * and rename() then gives them their final name, so a caller has to keep that order. copy() does
 * the first two itself, and matches() goes through size(), openRegular() and sha256(). The
 * functions share no state except errno, which has to be read before another call can change it.
 * Long reads look at the stop token before each piece.
 */
#include "KolvaSettings/logic/packs/pack_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "platform/files.h"
#include "platform/sha256.h"

namespace kolva::settings::PackFiles {
namespace {

constexpr mode_t ownerOnly = 0600;

// For calls that report failure with a negative result. One that a signal interrupted is made
// again; any other failure returns with its errno intact.
template <typename Call>
auto retried(const Call& call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

// The next piece of the file; empty at its end.
PackResult<std::string_view> readPiece(int file, std::string& buffer, std::optional<uint64_t> at) {
  const ssize_t got = retried([&] {
    // pread leaves the descriptor's own position alone, which is what lets sha256() read the whole
    // file wherever it stands. The returned view points into the buffer and holds only until the
    // next piece.
    return at ? ::pread(file, buffer.data(), buffer.size(), static_cast<off_t>(*at))
              : ::read(file, buffer.data(), buffer.size());
  });
  if (got < 0) return PackError::lastDisk();
  return std::string_view(buffer.data(), static_cast<size_t>(got));
}

}  // namespace

Fd openRegular(const std::string& path) {
  // O_NONBLOCK keeps the open from hanging on a pipe that has no writer; the check below then
  // turns the pipe away.
  Fd file(retried([&] { return ::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC); }));
  struct stat info {};
  if (file && (::fstat(file.get(), &info) != 0 || !S_ISREG(info.st_mode))) {
    file.reset();
    // Set after the reset, because closing the descriptor can change errno.
    errno = EINVAL;
  }
  return file;
}

std::optional<uint64_t> size(const std::string& path) {
  platform::FileInfo info;
  if (!platform::get_file_info(path, &info) || !info.is_regular_file) return {};
  return static_cast<uint64_t>(info.size);
}

bool exists(const std::string& path) {
  struct stat info {};
  return ::lstat(path.c_str(), &info) == 0;
}

bool isDirectory(const std::string& path) { return platform::directory_exists(path); }

std::optional<uint64_t> freeBytes(const std::string& folder) {
  struct statvfs info {};
  if (::statvfs(folder.c_str(), &info) != 0) return {};
  // Counts the blocks open to ordinary users, in units of f_frsize: 1000 blocks of 4096 bytes are
  // 4096000. Widened before multiplying, so the product isn't cut to 32 bits.
  return uint64_t{info.f_bavail} * info.f_frsize;
}

std::vector<std::string> names(const std::string& folder) {
  std::vector<platform::DirectoryEntry> entries;
  platform::list_directory(folder, &entries);
  std::vector<std::string> all;
  for (const auto& entry : entries) all.push_back(entry.name);
  return all;
}

PackResult<std::optional<std::string>> readSmall(const std::string& path, size_t limit) {
  std::string bytes;
  if (platform::read_file(path, limit, &bytes)) return std::optional(std::move(bytes));
  // Looked at only after the read failed, to tell an absent file from one that can't be read. A
  // link to nothing counts as there and gives unreadable.
  if (!exists(path)) return std::optional<std::string>();
  return PackError::unreadable();
}

PackResult<std::string> sha256(int file, std::stop_token stop) {
  platform::Sha256 hash;
  std::string buffer(chunkSize, '\0');
  for (uint64_t at = 0;;) {
    if (stop.stop_requested()) return PackError::cancelled();
    const auto piece = readPiece(file, buffer, at);
    if (!piece) return piece.error();
    if (piece->empty()) return platform::sha256_hex(hash.finish());
    hash.update(piece->data(), piece->size());
    at += piece->size();
  }
}

PackResult<bool> matches(const std::string& path, const PackFile& file, std::stop_token stop) {
  // The cheap test comes first and spares hashing a file of the wrong length. A missing file has
  // no size and so doesn't match either; only a failed read or a stop is an error.
  if (size(path) != file.size) return false;
  const Fd opened = openRegular(path);
  if (!opened) return false;
  const auto digest = sha256(opened.get(), std::move(stop));
  if (!digest) return digest.error();
  return *digest == file.sha256;
}

PackResult<void> writeAll(int file, std::string_view bytes, std::optional<uint64_t> at) {
  while (!bytes.empty()) {
    const ssize_t written = retried([&] {
      return at ? ::pwrite(file, bytes.data(), bytes.size(), static_cast<off_t>(*at))
                : ::write(file, bytes.data(), bytes.size());
    });
    if (written < 0) return PackError::lastDisk();
    // A write may take only part of the bytes. If 4 of 10 go out at offset 100, the next round
    // writes the other 6 at 104.
    bytes.remove_prefix(static_cast<size_t>(written));
    if (at) *at += static_cast<uint64_t>(written);
  }
  return {};
}

PackResult<void> flush(int file) {
  if (retried([&] { return ::fsync(file); }) != 0) return PackError::lastDisk();
  return {};
}

// Syncs only the folder's entry, so the caller has to flush the file's bytes beforehand.
PackResult<void> rename(const std::string& from, const std::string& to) {
  if (::rename(from.c_str(), to.c_str()) != 0) return PackError::lastDisk();
  // So that a power cut doesn't undo it. The file stands in any case.
  const Fd folder(::open(std::filesystem::path(to).parent_path().c_str(), O_RDONLY | O_CLOEXEC));
  if (folder) (void)::fsync(folder.get());
  return {};
}

PackResult<void> writeAtomically(std::string_view bytes, const std::string& path) {
  int error = 0;
  if (!platform::write_file_atomically(path, bytes, &error)) return PackError::disk(error);
  return {};
}

PackResult<void> copy(const std::string& from, const std::string& to, std::stop_token stop) {
  const Fd source = openRegular(from);
  if (!source) return PackError::lastDisk();
  ::unlink(to.c_str());  // a link there is replaced, not followed
  // O_EXCL makes this fail if something took the name again after the unlink.
  const Fd target(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, ownerOnly));
  if (!target) return PackError::lastDisk();
  const auto copied = [&]() -> PackResult<void> {
    std::string buffer(chunkSize, '\0');
    for (;;) {
      if (stop.stop_requested()) return PackError::cancelled();
      const auto piece = readPiece(source.get(), buffer, {});
      if (!piece) return piece.error();
      if (piece->empty()) return flush(target.get());
      if (const auto written = writeAll(target.get(), *piece); !written) return written;
    }
  }();
  // The lambda gathers every way to fail, a stop included, so that the partial copy is removed in
  // one place.
  if (!copied) ::unlink(to.c_str());
  return copied;
}

PackResult<void> makeDirectory(const std::string& path) {
  if (::mkdir(path.c_str(), 0700) == 0) return {};
  // Kept before isDirectory() can change errno. An existing directory is a success, and a missing
  // parent is an error, as only the last level is made.
  const int error = errno;
  if (error != EEXIST) return PackError::disk(error);
  if (!isDirectory(path)) return PackError::disk(ENOTDIR);
  return {};
}

bool remove(const std::string& path) {
  std::error_code ignored;
  std::filesystem::remove_all(path, ignored);
  // Judged by what is left and not by the error, so a path that never existed counts as removed.
  return !exists(path);
}

}  // namespace kolva::settings::PackFiles
