#pragma once

// Owner of a read-only mapping of a whole file.

#include <string>

#include "platform/files.h"

namespace mivora {

class MappedFile {
 public:
  MappedFile() = default;
  ~MappedFile() { close(); }
  MappedFile(MappedFile&& other) noexcept;
  MappedFile& operator=(MappedFile&& other) noexcept;

  // Gives up any earlier mapping, also when it fails. An empty file fails.
  bool open(const std::string& path);
  void close();

  const char* data() const { return region_.data; }
  size_t size() const { return region_.size; }

  // Removes a file that readers may still map, so that a new one can be written
  // in its place without changing what they see.
  static bool rename_away(const std::string& path);

 private:
  kolva::platform::MappedRegion region_;
};

}  // namespace mivora
