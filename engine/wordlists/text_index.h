#pragma once

// Finds the entries of a mapped dictionary by their text, which the file itself is not
// sorted by. Costs four to eight bytes an entry and one walk through the dictionary.
// Never changes: any thread may look up while the dictionary is open.

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "engine/dict/candidate_store.h"

namespace mivora {

class Dict;

class TextIndex {
 public:
  explicit TextIndex(const CandidateStoreView& store);

  // That of an open dictionary. Made when it is first asked for, and kept until another
  // dictionary of its kind takes its place.
  static std::shared_ptr<const TextIndex> of(const Dict& dict);

  // Calls `visit` with each entry of this text, in their order.
  template <typename Visit>
  void visit(std::string_view text, const Visit& visit) const {
    for (size_t slot = first_slot(text); slots_[slot] != kEmpty; slot = next(slot)) {
      if (store_.text(slots_[slot]) == text) visit(slots_[slot]);
    }
  }

 private:
  static constexpr uint32_t kEmpty = 0xFFFFFFFF;

  // Entries that meet take the next free slot, so that equal texts keep their order.
  size_t first_slot(std::string_view text) const {
    return std::hash<std::string_view>()(text) & (slots_.size() - 1);
  }
  size_t next(size_t slot) const { return (slot + 1) & (slots_.size() - 1); }

  const CandidateStoreView store_;
  std::vector<uint32_t> slots_;  // a power of two, never full
};

}  // namespace mivora
