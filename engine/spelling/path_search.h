#pragma once

// Finds the best readings of an input in its syllable graph, best first. Used by
// the Syllabifier for one segmentation, on one thread.
//
// Of each state's next edges only the best is opened; the next one follows when
// that one has been taken. So the work grows with the readings wanted, not with
// the hundreds of edges that initials add.

#include <cstdint>
#include <vector>

#include "engine/spelling/syllabifier.h"

namespace mivora {

class PathSearch {
 public:
  enum class Edges { all, no_partial, no_letters };

  static constexpr size_t kMaxPaths = 256;

  // The graph must outlive the search; `deadline` may be null.
  PathSearch(const SyllableGraph& graph, const QueryDeadline* deadline,
             const SyllabifierOptions& options)
      : graph_(graph),
        deadline_(deadline),
        with_details_(options.with_details),
        completions_only_(options.completions_only) {
    states_.reserve(4096);  // what an everyday sentence takes
  }

  // Adds readings of the input up to `end` until there are `most` in all. False when time
  // ran out.
  bool run(Edges edges, uint32_t end, size_t most = kMaxPaths);

  // All that were found, ranked and without repetitions.
  std::vector<SegmentedPath> take() const;

 private:
  enum Flags : uint8_t {
    kHasLetter = 1,      // a letter unit
    kHasUnfinished = 2,  // a partial syllable or a completion, but for lone consonants
    kHasPartialKind = 4,
    kHasFuzzyKind = 8,
  };
  struct Choice {
    float total;  // with the best that can follow
    uint32_t edge;
    uint8_t flags;
  };
  struct Position {
    float best;  // what a way from here to the end can add at most
    uint32_t first_choice;
    uint32_t choice_count;
    bool opened;
  };
  struct State {
    uint32_t parent;
    uint32_t choice;  // of the parent's position
    uint32_t edge;
    uint32_t depth;
    float total;
    float score;
    uint32_t hash;  // of the syllables so far
    uint8_t flags;
  };
  struct Open {
    float bound;
    uint32_t state;
    bool operator<(const Open& other) const { return bound < other.bound; }
  };

  static bool allowed(Edges edges, const SyllableEdge& edge);
  bool bound_positions(Edges edges, uint32_t end);
  void open_position(Edges edges, uint32_t end, uint32_t position);
  // The state behind the first choice from `choice` on that may follow `parent`.
  bool open_next(uint32_t parent, uint32_t position, uint32_t choice, Open* next);
  void push(const Open& next);
  Open pop();
  uint32_t position_of(uint32_t state) const;
  bool out_of_time();
  bool same_syllables(uint32_t a, uint32_t b) const;
  // `edges` is storage that one path after another uses.
  SegmentedPath path(uint32_t state, std::vector<const SyllableEdge*>* edges) const;

  const SyllableGraph& graph_;
  const QueryDeadline* deadline_;
  const bool with_details_;
  const bool completions_only_;
  uint64_t steps_ = 0;
  std::vector<State> states_;
  std::vector<uint32_t> found_;  // the last state of each path
  std::vector<Position> positions_;
  std::vector<Choice> choices_;
  std::vector<Open> open_;
};

}  // namespace mivora
