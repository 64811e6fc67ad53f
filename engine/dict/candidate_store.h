#pragma once

// The entries of a mapped system dictionary, as others address them: by number,
// without the dictionary. Valid as long as the dictionary stays open.
//
// The file (.dict.bin), all numbers little-endian and unsigned unless said:
//   0   8  "MVDIC" 02 00 00
//   8   4  version, 2
//  12   4  entry count
//  16   4  pool size
//  20   4  where the entries begin
//  24   4  where the pool begins
// An entry: reading offset, text offset (both in the pool), reading length, text
// length, weight (signed); 4 bytes each. Nothing is aligned. A reading is "ni:hao",
// or a wubi code. Entries stand in the order of their readings' bytes, and those of
// one reading by falling weight.

#include <cstdint>
#include <string_view>

#include "platform/little_endian.h"

namespace mivora {

struct CandidateStoreView {
  static constexpr uint32_t kEntrySize = 20;

  const char* entries = nullptr;
  const char* pool = nullptr;
  uint32_t entry_count = 0;
  uint32_t pool_size = 0;
  uint64_t fingerprint = 0;  // tells one dictionary from the next

  std::string_view reading(uint32_t entry) const { return piece(entry, 0); }
  std::string_view text(uint32_t entry) const { return piece(entry, 4); }
  int32_t weight(uint32_t entry) const { return static_cast<int32_t>(field(entry, 16)); }

  // Whether the entry's reading and text lie in the pool, and neither is empty.
  bool entry_is_sound(uint32_t entry) const;

  // The first entry whose reading is not less than this one.
  uint32_t lower_bound(std::string_view reading) const;

 private:
  uint32_t field(uint32_t entry, uint32_t offset) const {
    return kolva::platform::load_little<uint32_t>(entries + size_t{entry} * kEntrySize + offset);
  }
  std::string_view piece(uint32_t entry, uint32_t offset) const {
    return {pool + field(entry, offset), field(entry, offset + 8)};
  }
};

// Over the counts, the entries and the pool.
uint64_t candidate_store_fingerprint(const CandidateStoreView& view);

}  // namespace mivora
