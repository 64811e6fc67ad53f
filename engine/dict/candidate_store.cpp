/*
 * Checks, searches and hashes the entries of a mapped dictionary in place, without copying them.
 */
#include "engine/dict/candidate_store.h"

#include <string>

#include "platform/fnv1a.h"

namespace mivora {

bool CandidateStoreView::entry_is_sound(uint32_t entry) const {
  for (const uint32_t offset : {0, 4}) {
    // The length sits 8 bytes behind its offset in the entry. As a 64-bit number it keeps the sum
    // from wrapping: offset 0xFFFFFFFF with length 2 would otherwise give 1 and pass.
    const uint64_t length = field(entry, offset + 8);
    if (length == 0 || field(entry, offset) + length > pool_size) return false;
  }
  return true;
}

uint32_t CandidateStoreView::lower_bound(std::string_view wanted) const {
  uint32_t low = 0;
  uint32_t high = entry_count;
  // Entries before low are less than the wanted reading, and those from high on are not. The
  // result is entry_count when all are less.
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

uint64_t candidate_store_fingerprint(const CandidateStoreView& view) {
  using kolva::platform::fnv1a64;
  std::string counts;
  kolva::platform::append_little(counts, view.entry_count);
  kolva::platform::append_little(counts, view.pool_size);
  const std::string_view entries(view.entries,
                                 size_t{view.entry_count} * CandidateStoreView::kEntrySize);
  // Each hash starts from the one before: counts, then entries, then pool.
  return fnv1a64({view.pool, view.pool_size}, fnv1a64(entries, fnv1a64(counts)));
}

}  // namespace mivora
