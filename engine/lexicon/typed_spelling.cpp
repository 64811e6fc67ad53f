#include "engine/lexicon/typed_spelling.h"

#include <algorithm>
#include <array>

namespace mivora {
namespace {

constexpr float kShortenedPenalty = 0.6931472f;   // ln 2
constexpr float kUnfinishedPenalty = 2.9957323f;  // ln 20
constexpr size_t kMaxLetters = 64;                // of a stored reading

// The best way to have typed the syllables so far with letters up to a position.
struct State {
  bool reached = false;
  float score = 0;
  int32_t abbreviated = 0;
  bool partial = false;
};
using States = std::array<State, kMaxLetters + 1>;  // by typed position

void reach(State* state, const State& way) {
  if (!state->reached || way.score > state->score) *state = way;
}

}  // namespace

TypedSpellingMatch match_typed_spelling(std::string_view typed, std::string_view syllables) {
  // Every typed letter stands for one of the reading.
  if (typed.empty() || typed.size() > std::min(kMaxLetters, syllables.size())) return {};
  const auto syllable_count = std::count(syllables.begin(), syllables.end(), ':') + 1;
  if (typed.size() < static_cast<size_t>(syllable_count)) return {};

  States states;
  states[0].reached = true;
  size_t earliest = 0;  // no state before it is reached
  for (bool first = true, last = false; !last; first = false) {
    const size_t colon = syllables.find(':');
    const std::string_view part = syllables.substr(0, colon);
    last = colon == std::string_view::npos;
    if (!last) syllables.remove_prefix(colon + 1);
    const bool two_letters = part.size() >= 3 && (part.starts_with("zh") ||
                                                  part.starts_with("ch") || part.starts_with("sh"));
    const size_t initial = two_letters ? 2 : 1;

    // Each way consumes a letter or more, so walking back never reads a new state.
    size_t next_earliest = typed.size() + 1;
    for (size_t at = typed.size() + 1; at-- > earliest;) {
      const State from = states[at];
      states[at].reached = false;
      if (!from.reached) continue;
      const std::string_view rest = typed.substr(at);
      const auto go = [&](size_t letters, const State& way) {
        reach(&states[at + letters], way);
        next_earliest = std::min(next_earliest, at + letters);
      };
      if (!part.empty() && rest.starts_with(part)) go(part.size(), from);
      State shortened = from;
      shortened.score -= kShortenedPenalty;
      ++shortened.abbreviated;
      for (size_t letters = 1; letters <= initial && letters < part.size(); ++letters) {
        if (rest.starts_with(part.substr(0, letters))) go(letters, shortened);
      }
      if (!last) continue;
      if (!first && part == "er" && rest.starts_with('r')) go(1, from);
      if (rest.size() < part.size() && rest.size() > initial && part.starts_with(rest)) {
        State unfinished = from;
        unfinished.score -= kUnfinishedPenalty;
        unfinished.partial = true;
        go(rest.size(), unfinished);
      }
    }
    if (next_earliest > typed.size()) return {};
    earliest = next_earliest;
  }
  const State& end = states[typed.size()];
  if (!end.reached) return {};
  return {true, end.score, end.abbreviated, end.partial};
}

}  // namespace mivora
