#pragma once

// Which syllables do typed keys spell? The read-only radix trie of one pinyin
// layout, mapped from a spellings file or held in memory.
//
// Load it before it is shared; afterwards any number of threads may search.

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "platform/little_endian.h"
#include "platform/mapped_file.h"

namespace mivora {

enum SpellingKind : uint32_t {
  kExactSpelling = 0,
  kFuzzySpelling = 1,    // only under a fuzzy rule
  kPartialSpelling = 2,  // an initial, or an unfinished syllable
  kCompletion = 3,       // runs on behind the typed keys; never stored
};

struct SpellingMatch {
  std::string syllable;
  uint32_t kind = kExactSpelling;
  float weight = 0;
  uint32_t end = 0;  // the length of the key that spells the syllable
  uint16_t fuzzy_groups = 0;
};

class SpellingsIndex {
 public:
  SpellingsIndex() = default;
  SpellingsIndex(const SpellingsIndex&) = delete;
  SpellingsIndex& operator=(const SpellingsIndex&) = delete;

  // Both drop what was there before, also when they fail. A damaged file is
  // refused as a whole.
  bool load(const std::string& path);
  bool load_from_bytes(std::vector<uint8_t> bytes);
  void unload();

  bool has_spellings() const { return has_spellings_; }

  // What leading parts of the key spell, shorter parts first. With `fuzzy` off
  // nothing that needs a fuzzy group; with it on, what needs no other groups
  // than `groups`.
  std::vector<SpellingMatch> prefix_search(std::string_view key, bool fuzzy, uint16_t groups) const;

  // What longer keys that begin with this one spell.
  std::vector<SpellingMatch> completion_search(std::string_view key, bool fuzzy,
                                               uint16_t groups) const;

  // The same searches without copies: `syllable` lives as long as the index.
  struct View {
    std::string_view syllable;
    uint32_t kind;
    float weight;
    uint32_t end;
    uint16_t fuzzy_groups;
  };
  template <typename Visit>
  void visit_prefixes(std::string_view key, bool fuzzy, uint16_t groups, Visit&& visit) const;
  template <typename Visit>
  void visit_completions(std::string_view key, bool fuzzy, uint16_t groups, Visit&& visit) const;

  // Every syllable that some key spells, sorted.
  std::vector<std::string> syllables() const;

 private:
  // The file, "MVSPL" version 3, after a header of 28 bytes: the nodes in
  // breadth-first order, then a pool of strings. A node is 12 bytes (its label's
  // offset and length in the pool, the counts), its records (15 bytes each) and
  // its children (8 bytes each: first byte of the label, number of the node).
  static constexpr size_t kHeaderSize = 28;
  static constexpr size_t kNodeSize = 12;
  static constexpr size_t kRecordSize = 15;
  static constexpr size_t kChildSize = 8;

  struct Node {
    std::string_view label;
    const uint8_t* records;
    size_t record_count;
    const uint8_t* children;
    size_t child_count;
  };

  bool attach();
  bool check();
  Node node(uint32_t index) const;
  static bool find_child(const Node& node, char key, uint32_t* index);
  static uint32_t child_at(const Node& node, size_t i);
  template <typename Visit>
  void visit_records(const Node& node, size_t end, bool fuzzy, uint16_t groups, Visit& visit) const;

  MappedFile mapping_;
  std::vector<uint8_t> owned_;
  const uint8_t* data_ = nullptr;
  size_t size_ = 0;
  const uint8_t* nodes_ = nullptr;
  const char* pool_ = nullptr;
  bool has_spellings_ = false;
  std::vector<uint32_t> node_offsets_;  // from the first node
};

inline SpellingsIndex::Node SpellingsIndex::node(uint32_t index) const {
  using kolva::platform::load_little;
  const uint8_t* head = nodes_ + node_offsets_[index];
  const uint8_t* records = head + kNodeSize;
  return {{pool_ + load_little<uint32_t>(head), load_little<uint32_t>(head + 4)},
          records,
          head[8],
          records + head[8] * kRecordSize,
          head[9]};
}

inline uint32_t SpellingsIndex::child_at(const Node& node, size_t i) {
  return kolva::platform::load_little<uint32_t>(node.children + i * kChildSize + 4);
}

inline bool SpellingsIndex::find_child(const Node& node, char key, uint32_t* index) {
  for (size_t i = 0; i < node.child_count; ++i) {
    if (node.children[i * kChildSize] != static_cast<uint8_t>(key)) continue;
    *index = child_at(node, i);
    return true;
  }
  return false;
}

template <typename Visit>
void SpellingsIndex::visit_records(const Node& node, size_t end, bool fuzzy, uint16_t groups,
                                   Visit& visit) const {
  using kolva::platform::load_little;
  const uint16_t forbidden = fuzzy ? static_cast<uint16_t>(~groups) : 0xFFFF;
  for (size_t i = 0; i < node.record_count; ++i) {
    const uint8_t* record = node.records + i * kRecordSize;
    const uint32_t kind = record[8];
    const uint16_t needed = load_little<uint16_t>(record + 9);
    if ((kind == kFuzzySpelling && !fuzzy) || (needed & forbidden) != 0) continue;
    visit(View{{pool_ + load_little<uint32_t>(record), load_little<uint32_t>(record + 4)},
               kind,
               load_little<float>(record + 11),
               static_cast<uint32_t>(end),
               needed});
  }
}

template <typename Visit>
void SpellingsIndex::visit_prefixes(std::string_view key, bool fuzzy, uint16_t groups,
                                    Visit&& visit) const {
  if (node_offsets_.empty() || key.empty()) return;
  uint32_t index = 0;
  size_t end = 0;
  do {
    const Node current = node(index);
    if (!key.substr(end).starts_with(current.label)) return;
    end += current.label.size();
    visit_records(current, end, fuzzy, groups, visit);
    if (end == key.size() || !find_child(current, key[end], &index)) return;
  } while (true);
}

template <typename Visit>
void SpellingsIndex::visit_completions(std::string_view key, bool fuzzy, uint16_t groups,
                                       Visit&& visit) const {
  if (node_offsets_.empty() || key.empty()) return;
  uint32_t index = 0;
  size_t depth = 0;
  do {
    const Node current = node(index);
    const std::string_view rest = key.substr(depth);
    const size_t common = std::min(rest.size(), current.label.size());
    if (rest.substr(0, common) != current.label.substr(0, common)) return;
    depth += current.label.size();
  } while (depth < key.size() && find_child(node(index), key[depth], &index));
  if (depth < key.size()) return;

  std::vector<std::pair<uint32_t, size_t>> open{{index, depth}};
  while (!open.empty()) {
    const auto [next, length] = open.back();
    open.pop_back();
    const Node current = node(next);
    if (length > key.size()) visit_records(current, length, fuzzy, groups, visit);
    for (size_t i = 0; i < current.child_count; ++i) {
      const uint32_t child = child_at(current, i);
      open.emplace_back(child, length + node(child).label.size());
    }
  }
}

}  // namespace mivora
