#include "engine/dict/candidate_store.h"

#include <string>

namespace mivora {

bool CandidateStoreView::entry_is_sound(uint32_t entry) const {
  for (const uint32_t offset : {0, 4}) {
    const uint64_t length = field(entry, offset + 8);
    if (length == 0 || field(entry, offset) + length > pool_size) return false;
  }
  return true;
}

uint32_t CandidateStoreView::lower_bound(std::string_view wanted) const {
  uint32_t low = 0;
  uint32_t high = entry_count;
  while (low < high) {
    const uint32_t middle = low + (high - low) / 2;
    if (reading(middle) < wanted) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

// 64-bit FNV-1a.
uint64_t candidate_store_fingerprint(const CandidateStoreView& view) {
  uint64_t hash = 0xcbf29ce484222325;
  const auto add = [&hash](const char* bytes, size_t size) {
    for (size_t i = 0; i < size; ++i) {
      hash = (hash ^ static_cast<uint8_t>(bytes[i])) * 0x100000001b3;
    }
  };
  std::string counts;
  kolva::platform::append_little(counts, view.entry_count);
  kolva::platform::append_little(counts, view.pool_size);
  add(counts.data(), counts.size());
  add(view.entries, size_t{view.entry_count} * CandidateStoreView::kEntrySize);
  add(view.pool, view.pool_size);
  return hash;
}

}  // namespace mivora
