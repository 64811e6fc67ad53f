#pragma once

// Which syllables do typed keys spell? The read-only radix trie of one pinyin
// layout, mapped from a spellings file or held in memory.
//
// Load it before it is shared; afterwards any number of threads may search.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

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

  // Writes a small file for tests: key, syllable, kind | fuzzy groups << 8, weight.
  using TestEntry = std::tuple<std::string, std::string, int, float>;
  static bool create_test_trie(const std::string& path, const std::vector<TestEntry>& entries);

 private:
  struct Node {
    std::string_view label;
    const uint8_t* records;
    const uint8_t* children;
    uint8_t record_count;
    uint8_t child_count;
  };
  static constexpr uint32_t kNone = UINT32_MAX;

  bool attach();
  bool check();
  Node node(uint32_t index) const;
  static uint32_t child_for(const Node& node, uint8_t key);
  static uint32_t child_index(const Node& node, uint32_t child);
  template <typename Visit>
  void visit_records(const Node& node, uint32_t end, bool fuzzy, uint16_t groups,
                     Visit&& visit) const;

  MappedFile mapping_;
  std::vector<uint8_t> owned_;
  const uint8_t* data_ = nullptr;
  size_t size_ = 0;
  const uint8_t* nodes_ = nullptr;
  const char* pool_ = nullptr;
  bool has_spellings_ = false;
  std::vector<uint32_t> node_offsets_;
};

}  // namespace mivora
