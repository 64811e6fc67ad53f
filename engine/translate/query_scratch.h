#pragma once

// Storage that one query after another reuses, so that typing does not allocate
// the same lists at every key. Holds no results: its contents mean nothing between
// queries.

#include <cstddef>
#include <cstdint>
#include <vector>

namespace mivora {

struct QueryScratch {
  std::vector<std::vector<uint32_t>> path_ids;  // syllable ids; the first `path_count` count
  size_t path_count = 0;
  std::vector<size_t> live_paths;  // of these, which begin some word

  void clear() {
    path_count = 0;
    live_paths.clear();
  }
  // An empty list; `path_count` grows once it is filled and wanted.
  std::vector<uint32_t>& next_path() {
    if (path_count == path_ids.size()) path_ids.emplace_back();
    path_ids[path_count].clear();
    return path_ids[path_count];
  }
};

}  // namespace mivora
