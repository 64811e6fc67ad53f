/*
 * Reads typed keys as syllables in two steps. build_graph() walks the input from left to right and
 * turns index matches at reachable positions into edges; segment() then has PathSearch pick
 * readings from that graph. The two yes-or-no questions need no ranking, so they carry sets of
 * reachable positions along the edges instead. Each edge ends behind its start and the edges are
 * sorted by start, so one forward pass settles what can be reached.
 */
#include "engine/spelling/syllabifier.h"

#include <algorithm>

#include "engine/spelling/path_search.h"
#include "engine/spelling/syllable_frequencies.h"

namespace mivora {
namespace {

constexpr char kSeparator = '\'';
constexpr float kCompletionPrice = 0.6931472f;  // ln 2
constexpr std::string_view kErhua = "er";
constexpr size_t kShorterPaths = 64;  // kept free for those that stop before lone letters

size_t skip_separators(std::string_view input, size_t position) {
  while (position < input.size() && input[position] == kSeparator) ++position;
  return position;
}

// Decides whether a lone erhua key may follow in the middle of the input. Partial spellings and
// completions are refused, as are syllables without a vowel and an "er" that covers a single byte.
bool can_take_erhua(const SyllableEdge& edge) {
  if (edge.kind != kExactSpelling && edge.kind != kFuzzySpelling) return false;
  if (edge.syllable == kErhua && edge.end - edge.start == 1) return false;
  return edge.syllable.find_first_of("aeiouv") != std::string_view::npos;
}

}  // namespace

SyllableGraph Syllabifier::build_graph(std::string_view input,
                                       const SyllabifierOptions& options) const {
  SyllableGraph graph;
  if (input.empty() || !index_.has_spellings()) return graph;
  const size_t size = input.size();
  std::vector<SyllableEdge>& edges = graph.edges_;
  std::vector<bool> reached(size + 1);
  std::vector<bool> takes_erhua(size + 1);  // a syllable ends there that "er" may follow
  reached[0] = true;
  graph.first_.reserve(size + 1);
  size_t next_end = 0;  // in `options.ends`
  // Compares only with the next known end behind the current start, so no syllable can jump over
  // one: with ends {2, 4, 5} a syllable from 0 must end at 2.
  const auto may_end = [&](size_t end) {
    return options.ends.empty() ||
           (next_end < options.ends.size() && end == options.ends[next_end]);
  };

  for (size_t start = 0; start < size; ++start) {
    // Recorded even for unreachable starts, because from() looks edges up by position.
    graph.first_.push_back(static_cast<uint32_t>(edges.size()));
    if (!reached[start]) continue;
    while (next_end < options.ends.size() && options.ends[next_end] <= start) ++next_end;
    const std::string_view rest = input.substr(start);
    // Also marks the end as reachable, so call it only for an edge that is kept.
    auto edge_to = [&](size_t end, std::string_view syllable, uint32_t kind, float weight) {
      reached[end] = true;
      return SyllableEdge{syllable, static_cast<uint32_t>(start), static_cast<uint32_t>(end), kind,
                          weight,   syllable_frequency(syllable)};
    };

    index_.visit_prefixes(rest, options.fuzzy, options.fuzzy_groups,
                          [&](const SpellingsIndex::View& match) {
                            if (match.end == 0) return;
                            // In "xi'an" the match "xi" ends at 2 and its edge at 3, where "an"
                            // begins.
                            const size_t end = skip_separators(input, start + match.end);
                            if (!may_end(end)) return;
                            edges.push_back(edge_to(end, match.syllable, match.kind, match.weight));
                            if (can_take_erhua(edges.back())) takes_erhua[end] = true;
                          });

    if (start > 0 && erhua_key_ != 0 && input[start] == erhua_key_) {
      const size_t end = skip_separators(input, start + 1);
      // When the key closes the input, any reachable position will do; elsewhere the syllable
      // before it must allow it. Edges that end here were added at earlier starts, so the flag is
      // final.
      if (may_end(end) && (end == size || takes_erhua[start])) {
        // Inserted by end rather than appended, since the partition below relies on that order.
        const auto place =
            std::upper_bound(edges.begin() + graph.first_[start], edges.end(), end,
                             [](size_t at, const SyllableEdge& edge) { return at < edge.end; });
        const SyllableEdge edge = edge_to(end, kErhua, kExactSpelling, 0);
        if (can_take_erhua(edge)) takes_erhua[end] = true;
        edges.insert(place, edge);
      }
    }

    if (!options.complete_tail || !may_end(size)) continue;
    // An index, not an iterator, because adding completions may move the vector. From here on
    // stand the edges that already reach the end.
    const size_t to_end = std::partition_point(edges.begin() + graph.first_[start], edges.end(),
                                               [&](const auto& edge) { return edge.end < size; }) -
                          edges.begin();
    index_.visit_completions(
        rest, options.fuzzy, options.fuzzy_groups, [&](const SpellingsIndex::View& match) {
          if (match.kind != kExactSpelling && match.kind != kFuzzySpelling) return;
          // If "h" already reads as a partial "hao", that syllable isn't added again, while "hua"
          // still is.
          const bool known =
              std::any_of(edges.begin() + to_end, edges.end(),
                          [&](const auto& edge) { return edge.syllable == match.syllable; });
          if (known) return;
          edges.push_back(
              edge_to(size, match.syllable, kCompletion, match.weight - kCompletionPrice));
        });
  }
  graph.first_.push_back(static_cast<uint32_t>(edges.size()));
  return graph;
}

SegmentResult Syllabifier::segment(std::string_view input, const QueryDeadline* deadline,
                                   const SyllabifierOptions& options) const {
  using Edges = PathSearch::Edges;
  SegmentResult result;
  const SyllableGraph graph = build_graph(input, options);
  if (graph.empty()) return result;

  // Keys at the end may be unreadable; the search then aims for the furthest point that an edge
  // reaches.
  uint32_t furthest = 0;
  bool has_partial = false;
  bool has_other = false;
  for (const SyllableEdge& edge : graph.edges()) {
    furthest = std::max(furthest, edge.end);
    (edge.kind == kPartialSpelling ? has_partial : has_other) = true;
  }
  // Partial syllables are many and would crowd out the readings without them.
  const bool whole_first = has_partial && has_other;

  // Where only lone letters lead to the end, readings that stop before them count too.
  std::vector<bool> reached(input.size() + 1);
  reached[0] = true;
  uint32_t furthest_syllable = 0;
  for (const SyllableEdge& edge : graph.edges()) {
    if (!reached[edge.start] || is_letter_unit(edge.syllable)) continue;
    reached[edge.end] = true;
    furthest_syllable = std::max(furthest_syllable, edge.end);
  }
  // Take "xit" with "t" known only as a letter: syllables reach 2, the letter 3.
  const bool stops_early = furthest_syllable > 0 && furthest_syllable < furthest;
  const size_t most = PathSearch::kMaxPaths - (stops_early ? kShorterPaths : 0);

  PathSearch search(graph, deadline, options);
  // The runs add to the same search, and one that is out of time stops those after it.
  bool in_time = (!whole_first || search.run(Edges::no_partial, furthest, most)) &&
                 search.run(Edges::all, furthest, most);
  if (in_time && stops_early) {
    in_time = (!whole_first || search.run(Edges::no_partial, furthest_syllable)) &&
              search.run(Edges::no_letters, furthest_syllable);
  }

  result.truncated = result.timed_out = !in_time;
  result.paths = search.take();
  return result;
}

bool Syllabifier::has_fuzzy_path(std::string_view input, const SyllabifierOptions& options) const {
  const SyllableGraph graph = build_graph(input, options);
  // A position can be in both sets: plain if some path there uses no fuzzy edge, fuzzy if some
  // path uses one.
  std::vector<bool> plain(input.size() + 1);
  std::vector<bool> fuzzy(input.size() + 1);
  plain[0] = true;
  for (const SyllableEdge& edge : graph.edges()) {
    if (edge.kind == kFuzzySpelling) {
      if (plain[edge.start] || fuzzy[edge.start]) fuzzy[edge.end] = true;
    } else {
      if (plain[edge.start]) plain[edge.end] = true;
      if (fuzzy[edge.start]) fuzzy[edge.end] = true;
    }
  }
  return fuzzy[input.size()];
}

bool Syllabifier::matches_without_fuzzy(std::string_view input, std::string_view reading) const {
  if (input.empty() || reading.empty()) return true;
  const SyllableGraph graph = build_graph(input, {.complete_tail = true});
  // The positions reachable after the syllables compared so far. For "zhongg" and "zhong:guo" they
  // go from {0} to {5} to {6}, given a partial "g" for "guo".
  std::vector<bool> current(input.size() + 1);
  current[0] = true;
  for (size_t from = 0; from <= reading.size();) {
    // The input is used up, so it spells a beginning of the reading.
    if (current[input.size()]) return true;
    const size_t colon = std::min(reading.find(':', from), reading.size());
    const std::string_view syllable = reading.substr(from, colon - from);
    from = colon + 1;
    std::vector<bool> next(input.size() + 1);
    for (const SyllableEdge& edge : graph.edges()) {
      if (current[edge.start] && edge.syllable == syllable) next[edge.end] = true;
    }
    current = std::move(next);
  }
  return current[input.size()];
}

std::string without_separators(std::string_view text) {
  std::string letters(text);
  std::erase(letters, kSeparator);
  return letters;
}

}  // namespace mivora
