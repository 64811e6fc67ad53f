#pragma once

// Storage that one query after another reuses, so that typing does not allocate
// the same lists at every key. Holds no results: its contents mean nothing between
// queries.

#include <cstddef>
#include <cstdint>
#include <vector>

namespace mivora {

struct QueryScratch {
  std::vector<std::vector<uint32_t>> path_ids;  // syllable ids, one list a path
  std::vector<size_t> live_paths;               // of these, which begin some word

  void clear() {
    path_ids.clear();
    live_paths.clear();
  }
};

}  // namespace mivora
