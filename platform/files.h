#pragma once

// Files and folders by path.
//
// Paths are UTF-8 bytes that go to the system unchanged. Failure is a return
// value; `err`, when given, receives the errno value, or 0 on success. Every
// function may be called from any thread.

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

namespace kolva::platform {

struct FileInfo {
  int64_t size = 0;
  int64_t mtime_ns = 0;  // since the Unix epoch
  bool is_directory = false;
  bool is_regular_file = false;
  int64_t device = 0;
  uint64_t inode = 0;
};

struct DirectoryEntry {
  std::string name;
  FileInfo info;
};

// These follow links.
bool get_file_info(const std::string& path, FileInfo* info, int* err = nullptr);
bool file_exists(const std::string& path);
bool directory_exists(const std::string& path);

// New folders are for their owner only. True when the folder stands afterwards.
bool create_directory(const std::string& path);
bool create_directories(const std::string& path);

// True when there is no such file afterwards.
bool remove_file(const std::string& path);

std::FILE* open_file(const std::string& path, const char* mode);

// The whole of a regular file of at most `limit` bytes. Empties `out` on failure.
bool read_file(const std::string& path, uint64_t limit, std::string* out, int* err = nullptr);

// Readers see the old file or the new one, never less, and a failure leaves the
// old one. Durable on return. A file that may not be written is not replaced.
bool write_file_atomically(const std::string& path, std::string_view bytes, int* err = nullptr);

// The last step of the above, for a temporary file written by the caller.
bool atomic_replace(const std::string& temporary, const std::string& target, int* err = nullptr);

bool append_file(const std::string& path, std::string_view bytes, int* err = nullptr);
bool set_modification_time(const std::string& path, int64_t ns);

// Everything but "." and "..", sorted by the bytes of the name.
bool list_directory(const std::string& path, std::vector<DirectoryEntry>* out, int* err = nullptr);

// The system's message with its number: "No such file or directory (2)".
std::string error_text(int error);

// An advisory lock that other processes see, held as long as the object holds
// it. The lock file stays. One thread at a time uses a FileLock.
class FileLock {
 public:
  FileLock() = default;
  ~FileLock() { unlock(); }
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

  bool try_lock(const std::string& path, int* err = nullptr);
  bool lock(const std::string& path, uint32_t timeout_ms, int* err = nullptr);
  void unlock();
  bool locked() const { return fd >= 0; }

 private:
  int fd = -1;
};

// A read-only view of a whole file. It keeps the old contents when the file is
// replaced by rename. Prefer mivora::MappedFile, which owns its region.
struct MappedRegion {
  const char* data = nullptr;
  size_t size = 0;
};

bool map_file_read_only(const std::string& path, MappedRegion* region);
void unmap_file(MappedRegion* region);

}  // namespace kolva::platform
