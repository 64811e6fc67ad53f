#pragma once

// A file of a skin, which comes from outside: opened without following a link and
// without waiting for a pipe, and only when it is a regular file.

#include <cstddef>
#include <cstdint>
#include <string>

namespace mivora {

class SkinFile {
 public:
  enum class Opened { yes, missing, link, unreadable };

  SkinFile() = default;
  ~SkinFile();
  SkinFile(const SkinFile&) = delete;
  SkinFile& operator=(const SkinFile&) = delete;

  // Once for each object.
  Opened open(const std::string& path);

  // As they were when it was opened.
  uint64_t size() const { return size_; }
  int64_t modified() const { return modified_; }  // nanoseconds since the Unix epoch

  // Exactly that many bytes, or false.
  bool read_at(uint64_t offset, void* out, size_t count) const;
  bool read_all(std::string* out) const;

 private:
  int fd_ = -1;
  uint64_t size_ = 0;
  int64_t modified_ = 0;
};

// The whole of a file of at most 256 KiB; empty when it cannot be read.
std::string read_small_file(const std::string& path);

}  // namespace mivora
