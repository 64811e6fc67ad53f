/*
 * Decides whether typed letters can spell a reading by walking the reading's syllables through a
 * graph of the letters. The graph is built once in the constructor, and each question only follows
 * its edges. `FrontReadingMatchers` keeps one such matcher for each length of the input that was
 * asked about.
 */
#include "engine/translate/typed_reading_matcher.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace mivora {

// The graph is built from the member, since `typed` has been moved from by then; `typed_` must
// therefore stay declared before `graph_`.
TypedReadingMatcher::TypedReadingMatcher(const PinyinResourceSet& resources, std::string typed,
                                         const TypedReadingOptions& options)
    : typed_(std::move(typed)),
      complete_tail_(options.complete_tail),
      graph_(resources.syllabifier().build_graph(
          typed_, {.fuzzy = options.fuzzy,
                   .fuzzy_groups = options.fuzzy ? options.fuzzy_groups : uint16_t{0},
                   .complete_tail = options.complete_tail})) {}

// Keeps all the places in the letters that the syllables so far can reach. For "nihao" and
// "ni:hao" they go from 0 to 2 to 5, the end, so the reading fits.
bool TypedReadingMatcher::matches(std::string_view reading) const {
  if (typed_.empty() || reading.empty()) return false;
  // A shortened syllable counts only if it is a letter unit, or if it ends the input while the
  // tail may be unfinished.
  const auto fits = [this](const SyllableEdge& edge) {
    return edge.kind == kExactSpelling || edge.kind == kFuzzySpelling ||
           (edge.kind == kPartialSpelling && is_letter_unit(edge.syllable)) ||
           (complete_tail_ && edge.end == typed_.size());
  };
  std::vector<size_t> current{0};
  std::vector<size_t> next;
  for (size_t from = 0; from <= reading.size();) {
    const size_t colon = std::min(reading.find(':', from), reading.size());
    const std::string_view syllable = reading.substr(from, colon - from);
    from = colon + 1;
    next.clear();
    for (const size_t position : current) {
      // The letters are used up and the reading goes on: "nihao" may be the beginning of
      // "ni:hao:ma".
      if (complete_tail_ && position == typed_.size()) return true;
      for (const SyllableEdge& edge : graph_.from(position)) {
        if (edge.syllable != syllable || !fits(edge)) continue;
        if (std::find(next.begin(), next.end(), edge.end) == next.end()) next.push_back(edge.end);
      }
    }
    if (next.empty()) return false;
    current.swap(next);
  }
  return std::find(current.begin(), current.end(), typed_.size()) != current.end();
}

bool FrontReadingMatchers::matches(size_t length, std::string_view reading) {
  auto matcher = by_length_.find(length);
  if (matcher == by_length_.end()) {
    // A front part is followed by more letters, so its last syllable must be complete.
    const TypedReadingOptions options{policy_.fuzzy, policy_.fuzzy_groups, length == input_.size()};
    matcher =
        by_length_
            .emplace(length, TypedReadingMatcher(resources_, input_.substr(0, length), options))
            .first;
  }
  return matcher->second.matches(reading);
}

}  // namespace mivora
