/*
 * Builds a hash table from the texts of a dictionary to its entry numbers, and shares one such
 * table for each dictionary kind between callers. The table holds only numbers; texts are compared
 * in the dictionary's own store.
 */
#include "engine/wordlists/text_index.h"

#include <bit>
#include <map>
#include <mutex>

#include "engine/dict/dict.h"

namespace mivora {

// Room for a third more than the entries, rounded up to a power of two: 6 entries give 9, so 16
// slots. At least one slot stays empty, and that is what ends a search for an absent text.
TextIndex::TextIndex(const CandidateStoreView& store)
    : store_(store), slots_(std::bit_ceil(size_t{store.entry_count} * 4 / 3 + 1), kEmpty) {
  for (uint32_t entry = 0; entry < store_.entry_count; ++entry) {
    size_t slot = first_slot(store_.text(entry));
    while (slots_[slot] != kEmpty) slot = next(slot);
    slots_[slot] = entry;
  }
}

std::shared_ptr<const TextIndex> TextIndex::of(const Dict& dict) {
  static std::mutex mutex;
  static std::map<UserDictKind, std::shared_ptr<const TextIndex>> kept;
  const CandidateStoreView& store = dict.candidate_store();
  // Held while the index is built too, so that two threads do not build the same one.
  const std::lock_guard lock(mutex);
  std::shared_ptr<const TextIndex>& index = kept[dict.kind()];
  // The same bytes at the same place are as good, whoever mapped them.
  const bool is_current = index && index->store_.entries == store.entries &&
                          index->store_.pool == store.pool &&
                          index->store_.entry_count == store.entry_count &&
                          index->store_.fingerprint == store.fingerprint;
  if (!is_current) index = std::make_shared<const TextIndex>(store);
  return index;
}

}  // namespace mivora
