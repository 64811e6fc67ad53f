#pragma once

// Turns typed keys into syllables: first a graph of every way to read a stretch
// of the input as one syllable, then the best readings of the whole input.
//
// Positions are byte offsets into the input. An apostrophe separates syllables
// and belongs to the span of the syllable before it. Everything is const and may
// run on any thread.

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/spelling/spellings_index.h"

namespace mivora {

struct QueryDeadline;

struct SyllabifierOptions {
  bool fuzzy = false;
  uint16_t fuzzy_groups = 0;   // allowed when `fuzzy` is on
  bool complete_tail = false;  // the last keys may begin a longer syllable
  bool with_details = false;   // fill `kinds` and `spans`; needed to rank by kind
  // Answers only the readings that go on behind the input; needs `complete_tail`.
  bool completions_only = false;
  // Where the syllables end, when that is known: rising, the last one is the input's
  // length. Empty: anywhere.
  std::span<const size_t> ends;
};

// One reading of one stretch of the input.
struct SyllableEdge {
  std::string_view syllable;  // lives as long as the spellings
  uint32_t start = 0;
  uint32_t end = 0;  // behind any apostrophes
  uint32_t kind = kExactSpelling;
  float weight = 0;
  float frequency = 0;  // of the syllable, natural logarithm
};

// The edges in order of their start, then of their end.
class SyllableGraph {
 public:
  std::span<const SyllableEdge> edges() const { return edges_; }
  std::span<const SyllableEdge> from(size_t start) const {
    if (start + 1 >= first_.size()) return {};
    return std::span(edges_).subspan(first_[start], first_[start + 1] - first_[start]);
  }
  bool empty() const { return edges_.empty(); }

 private:
  friend class Syllabifier;
  std::vector<SyllableEdge> edges_;
  std::vector<uint32_t> first_;  // by start: its first edge; one more for the end
};

// One reading of the input.
struct SegmentedPath {
  std::vector<std::string> syllables;
  std::vector<uint8_t> kinds;   // a SpellingKind for each syllable
  std::vector<uint16_t> spans;  // the bytes that each syllable covers
  float score = 0;              // the sum of the edges' weights
};

struct SegmentResult {
  std::vector<SegmentedPath> paths;  // best first, at most 256
  // Both are set when time ran out; `paths` then holds what was found before.
  bool truncated = false;
  bool timed_out = false;
};

class Syllabifier {
 public:
  // The index must outlive the syllabifier. After a syllable, `erhua_key` alone
  // stands for "er"; 0 for none.
  explicit Syllabifier(const SpellingsIndex& index, char erhua_key = 'r')
      : index_(index), erhua_key_(erhua_key) {}

  SyllableGraph build_graph(std::string_view input, const SyllabifierOptions& options) const;

  // `deadline` may be null.
  SegmentResult segment(std::string_view input, const QueryDeadline* deadline,
                        const SyllabifierOptions& options) const;

  // Whether some reading of the whole input needs a fuzzy rule.
  bool has_fuzzy_path(std::string_view input, const SyllabifierOptions& options) const;

  // Whether the input spells "xi:an", or a beginning of it, without fuzzy rules.
  bool matches_without_fuzzy(std::string_view input, std::string_view reading) const;

  char erhua_key() const { return erhua_key_; }

 private:
  const SpellingsIndex& index_;
  char erhua_key_;
};

// The typed keys without apostrophes.
std::string without_separators(std::string_view text);

// A syllable of one letter that is no syllable by itself, as in "t:xu" for T恤.
inline bool is_letter_unit(std::string_view syllable) {
  return syllable.size() == 1 && syllable[0] >= 'a' && syllable[0] <= 'z' && syllable[0] != 'a' &&
         syllable[0] != 'e' && syllable[0] != 'o';
}

}  // namespace mivora
