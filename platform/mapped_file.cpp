/*
 * Moves and releases the mapping so that one object at a time owns it.
 */
#include "platform/mapped_file.h"

#include <utility>

namespace mivora {

// The source is left with an empty region, so its destructor does not unmap what moved here.
MappedFile::MappedFile(MappedFile&& other) noexcept : region_(std::exchange(other.region_, {})) {}

MappedFile& MappedFile::operator=(MappedFile&& other) noexcept {
  // Without this test, assigning an object to itself would unmap its own file.
  if (this != &other) {
    close();
    region_ = std::exchange(other.region_, {});
  }
  return *this;
}

bool MappedFile::open(const std::string& path) {
  close();
  return kolva::platform::map_file_read_only(path, &region_);
}

void MappedFile::close() { kolva::platform::unmap_file(&region_); }

bool MappedFile::rename_away(const std::string& path) { return kolva::platform::remove_file(path); }

}  // namespace mivora
