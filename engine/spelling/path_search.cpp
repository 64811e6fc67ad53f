/*
 * Searches a syllable graph for its best paths with a best-first search under exact upper limits.
 * Each run first computes, from the end backwards, the most that can still be gained from every
 * position, then extends the state with the highest bound until enough paths are found. States are
 * links to their parents in states_, so paths share their beginnings. Several runs with different
 * edges may add to the same found_, and take() then ranks the paths, drops repeated ones and
 * builds the results.
 */
#include "engine/spelling/path_search.h"

#include <algorithm>
#include <functional>

#include "engine/candidates/query_budget.h"

namespace mivora {
namespace {

// Stands for the parent of a first state, and in take() also for a free slot.
constexpr uint32_t kRoot = UINT32_MAX;
// A mark that is tested by equality before any sum, so nothing may be added to it.
constexpr float kUnreachable = -1e30f;
constexpr size_t kMaxExpansions = 8192;
constexpr uint64_t kStepsPerClock = 32;
// Spans are handed out as uint16_t, so longer edges are left out of the search.
constexpr uint32_t kMaxSpan = UINT16_MAX;

uint32_t hash_of(std::string_view syllable) {
  uint32_t hash = 0;
  for (const char c : syllable) hash = hash * 33 + static_cast<uint8_t>(c);
  return hash;
}

}  // namespace

bool PathSearch::allowed(Edges edges, const SyllableEdge& edge) {
  switch (edges) {
    case Edges::all:
      return true;
    case Edges::no_partial:
      return edge.kind != kPartialSpelling;
    case Edges::no_letters:
      return !is_letter_unit(edge.syllable);
  }
  return false;
}

// Going backwards, the best of each edge's end is already final when its start needs it. Returns
// false when no allowed edges lead from 0 to `end`.
bool PathSearch::bound_positions(Edges edges, uint32_t end) {
  positions_.assign(end + 1, {kUnreachable, 0, 0, false});
  positions_[end].best = 0;
  for (uint32_t start = end; start-- > 0;) {
    float& best = positions_[start].best;
    for (const SyllableEdge& edge : graph_.from(start)) {
      if (edge.end > end || edge.end - start > kMaxSpan || !allowed(edges, edge)) continue;
      const float rest = positions_[edge.end].best;
      if (rest != kUnreachable) best = std::max(best, edge.weight + edge.frequency + rest);
    }
  }
  return positions_[0].best != kUnreachable;
}

// Fills a position's choices on the first visit in a run. All are added before another position is
// opened, so they lie side by side and first_choice with choice_count describes them.
void PathSearch::open_position(Edges edges, uint32_t end, uint32_t start) {
  Position& position = positions_[start];
  if (position.opened) return;
  position.opened = true;
  position.first_choice = static_cast<uint32_t>(choices_.size());
  const auto all = graph_.edges();
  for (const SyllableEdge& edge : graph_.from(start)) {
    // Must be the same test as in bound_positions, or the totals would not fit the edges offered
    // here.
    if (edge.end > end || edge.end - start > kMaxSpan || !allowed(edges, edge)) continue;
    const float rest = positions_[edge.end].best;
    if (rest == kUnreachable) continue;
    const bool letter = is_letter_unit(edge.syllable);
    const bool partial = edge.kind == kPartialSpelling || edge.kind == kCompletion;
    // A lone consonant is partial but not unfinished, so it may stand beside other letters; any
    // other partial or completed syllable may not.
    const bool lone_consonant = letter && edge.kind == kPartialSpelling;
    const int flags = (letter ? kHasLetter : 0) | (partial ? kHasPartialKind : 0) |
                      (partial && !lone_consonant ? kHasUnfinished : 0) |
                      (edge.kind == kFuzzySpelling ? kHasFuzzyKind : 0);
    // The index is a difference of pointers, which needs graph_.from() to give parts of
    // graph_.edges().
    choices_.push_back({edge.weight + edge.frequency + rest,
                        static_cast<uint32_t>(&edge - all.data()), static_cast<uint8_t>(flags)});
  }
  position.choice_count = static_cast<uint32_t>(choices_.size()) - position.first_choice;
  std::sort(choices_.begin() + position.first_choice, choices_.end(),
            [](const Choice& a, const Choice& b) {
              // Equal totals go by edge index, because std::sort alone would leave their order
              // open.
              return a.total != b.total ? a.total > b.total : a.edge < b.edge;
            });
}

uint32_t PathSearch::position_of(uint32_t state) const {
  return state == kRoot ? 0 : graph_.edges()[states_[state].edge].end;
}

bool PathSearch::open_next(uint32_t parent, uint32_t start, uint32_t choice, Open* opened) {
  // A copy, because push_back below may move states_. The bound is what the parent has gained plus
  // the most this choice can still bring.
  const State before = parent == kRoot ? State{kRoot, 0, 0, 0, 0, 0, 0, 0} : states_[parent];
  const Position& position = positions_[start];
  for (; choice < position.choice_count; ++choice) {
    const Choice& next = choices_[position.first_choice + choice];
    const uint8_t flags = before.flags | next.flags;
    // Lone letters and unfinished syllables do not mix.
    if ((flags & kHasLetter) && (flags & kHasUnfinished)) continue;
    const SyllableEdge& edge = graph_.edges()[next.edge];
    *opened = {before.total + next.total, static_cast<uint32_t>(states_.size())};
    states_.push_back({parent, choice, next.edge, before.depth + 1,
                       before.total + edge.weight + edge.frequency, before.score + edge.weight,
                       before.hash * 0x01000193 ^ hash_of(edge.syllable), flags});
    return true;
  }
  return false;
}

void PathSearch::push(const Open& next) {
  open_.push_back(next);
  std::push_heap(open_.begin(), open_.end());
}

PathSearch::Open PathSearch::pop() {
  std::pop_heap(open_.begin(), open_.end());
  const Open best = open_.back();
  open_.pop_back();
  return best;
}

// Reads the clock on the first step and then on every 32nd, to keep it cheap. steps_ goes on
// across runs.
bool PathSearch::out_of_time() {
  ++steps_;
  if (!deadline_ || !deadline_->enabled) return false;
  return (steps_ == 1 || steps_ % kStepsPerClock == 0) && deadline_->passed();
}

bool PathSearch::run(Edges edges, uint32_t end, size_t most) {
  if (found_.size() >= most || !bound_positions(edges, end)) return true;
  // Choices and waiting states belong to the positions of one run. states_ must stay, since found_
  // holds indexes into it from earlier runs.
  choices_.clear();
  open_.clear();
  if (out_of_time()) return false;
  open_position(edges, end, 0);
  Open current, next;
  bool following = open_next(kRoot, 0, 0, &current);
  for (size_t expansions = 1; following || !open_.empty();) {
    if (out_of_time()) return false;
    if (!following) current = pop();
    const uint32_t parent = states_[current.state].parent;
    // Before a state goes on, its next sibling takes its place among those waiting. It continues
    // after the state's own choice, as open_next may have skipped some before it.
    if (open_next(parent, position_of(parent), states_[current.state].choice + 1, &next)) {
      push(next);
    }

    following = false;
    const uint32_t position = position_of(current.state);
    // No waiting state has a higher bound, so paths arrive by falling total within a run. The
    // bounds ignore the rule against mixing letters with unfinished syllables, so they can be too
    // high but not too low.
    if (position == end) {
      found_.push_back(current.state);
      if (found_.size() >= most) return true;
      continue;
    }
    // Reaching the limit ends the run with the paths found so far and, unlike running out of time,
    // returns true.
    if (++expansions > kMaxExpansions) return true;
    open_position(edges, end, position);
    // Every choice here would break the mixing rule, so this path ends; its siblings still wait in
    // the heap.
    if (!open_next(current.state, position, 0, &next)) continue;
    // Mostly the best way on is the best of all, and needs no place in the heap.
    following = open_.empty() || next.bound >= open_.front().bound;
    if (following) {
      current = next;
    } else {
      push(next);
    }
  }
  return true;
}

// Compares from the last syllable back. Meeting in the same state, or both at kRoot, means that
// all before it is shared, so the walk can stop.
bool PathSearch::same_syllables(uint32_t a, uint32_t b) const {
  if (states_[a].depth != states_[b].depth) return false;
  const auto edges = graph_.edges();
  for (; a != b; a = states_[a].parent, b = states_[b].parent) {
    if (edges[states_[a].edge].syllable != edges[states_[b].edge].syllable) return false;
  }
  return true;
}

// The parent links run from the last edge to the first, so the edges are filled in from the back.
// The score sums weights only, while the search went by weight plus frequency.
SegmentedPath PathSearch::path(uint32_t state, std::vector<const SyllableEdge*>* edges) const {
  SegmentedPath path;
  path.score = states_[state].score;
  const size_t count = states_[state].depth;
  edges->resize(count);
  for (size_t i = count; i-- > 0; state = states_[state].parent) {
    (*edges)[i] = &graph_.edges()[states_[state].edge];
  }
  path.syllables.reserve(count);
  for (const SyllableEdge* edge : *edges) path.syllables.emplace_back(edge->syllable);
  if (!with_details_) return path;
  path.kinds.resize(count);
  path.spans.resize(count);
  for (size_t i = 0; i < count; ++i) {
    path.kinds[i] = static_cast<uint8_t>((*edges)[i]->kind);
    path.spans[i] = static_cast<uint16_t>((*edges)[i]->end - (*edges)[i]->start);
  }
  return path;
}

std::vector<SegmentedPath> PathSearch::take() const {
  auto kind_class = [&](const State& state) {
    if (!with_details_) return 0;
    return state.flags & kHasPartialKind ? 2 : state.flags & kHasFuzzyKind ? 1 : 0;
  };
  std::vector<uint32_t> ranked;
  ranked.reserve(found_.size());
  // With completions_only_ the last edge alone decides whether a path stays.
  for (const uint32_t state : found_) {
    const bool wanted =
        !completions_only_ || graph_.edges()[states_[state].edge].kind == kCompletion;
    if (wanted) ranked.push_back(state);
  }
  // Exact paths come before fuzzy ones and those before partial ones, whatever their scores.
  // Without details all share one class and the score decides. Equal paths keep the order in which
  // they were found.
  std::stable_sort(ranked.begin(), ranked.end(), [&](uint32_t a, uint32_t b) {
    const int class_a = kind_class(states_[a]);
    const int class_b = kind_class(states_[b]);
    return class_a != class_b ? class_a < class_b : states_[a].score > states_[b].score;
  });

  std::vector<SegmentedPath> paths;
  paths.reserve(ranked.size());
  // Probing for a new path ends only at a free slot, so there must be fewer paths than slots. With
  // the default limit at most 256 paths meet 512 slots; a larger `most` in run() would need a
  // larger table.
  std::vector<uint32_t> seen(2 * kMaxPaths, kRoot);  // by hash
  std::vector<const SyllableEdge*> edges;
  for (const uint32_t state : ranked) {
    size_t slot = states_[state].hash % seen.size();
    while (seen[slot] != kRoot && !same_syllables(seen[slot], state)) {
      slot = (slot + 1) % seen.size();
    }
    // The same syllables can come from different edges. The better ranked path is already in, so
    // this one is dropped.
    if (seen[slot] != kRoot) continue;
    seen[slot] = state;
    paths.push_back(path(state, &edges));
  }
  return paths;
}

}  // namespace mivora
