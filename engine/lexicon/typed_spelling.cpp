#include "engine/lexicon/typed_spelling.h"

#include <algorithm>
#include <array>
#include <utility>

namespace mivora {
namespace {

constexpr float kShortenedPenalty = 0.6931472f;   // ln 2
constexpr float kUnfinishedPenalty = 2.9957323f;  // ln 20
constexpr size_t kMaxLetters = 64;                // of a stored reading

// The best way to have typed the syllables so far with the letters before `at`.
// Nothing is initialised: this runs for thousands of readings at every key.
struct Way {
  size_t at;
  float score;
  int32_t abbreviated;
  bool partial;
};

class Ways {
 public:
  void clear() { count_ = 0; }
  bool empty() const { return count_ == 0; }
  const Way* begin() const { return ways_.data(); }
  const Way* end() const { return ways_.data() + count_; }

  void add(const Way& way) {
    for (size_t i = 0; i < count_; ++i) {
      if (ways_[i].at != way.at) continue;
      if (way.score > ways_[i].score) ways_[i] = way;
      return;
    }
    ways_[count_++] = way;
  }

 private:
  std::array<Way, kMaxLetters + 1> ways_;  // one for each position
  size_t count_ = 0;
};

}  // namespace

TypedSpellingMatch match_typed_spelling(std::string_view typed, std::string_view syllables) {
  // Every typed letter stands for one of the reading.
  if (typed.empty() || typed.size() > std::min(kMaxLetters, syllables.size())) return {};
  Ways buffers[2];
  Ways* ways = &buffers[0];
  Ways* next = &buffers[1];
  ways->add({0, 0, 0, false});
  for (bool first = true, last = false; !last; first = false) {
    const size_t colon = syllables.find(':');
    const std::string_view part = syllables.substr(0, colon);
    last = colon == std::string_view::npos;
    if (!last) syllables.remove_prefix(colon + 1);
    const size_t initial =
        part.size() >= 3 && part[1] == 'h' && (part[0] == 'z' || part[0] == 'c' || part[0] == 's')
            ? 2
            : 1;
    next->clear();
    for (const Way& way : *ways) {
      const std::string_view rest = typed.substr(way.at);
      if (rest.empty() || part.empty() || rest[0] != part[0]) {
        // The r of a final "er" stands for all of it: "huar".
        if (last && !first && part == "er" && rest.starts_with('r')) {
          next->add({way.at + 1, way.score, way.abbreviated, false});
        }
        continue;
      }
      if (rest.starts_with(part)) {
        next->add({way.at + part.size(), way.score, way.abbreviated, false});
      }
      for (size_t letters = 1; letters <= initial && letters < part.size(); ++letters) {
        if (!rest.starts_with(part.substr(0, letters))) break;
        next->add({way.at + letters, way.score - kShortenedPenalty, way.abbreviated + 1, false});
      }
      if (last && rest.size() > initial && rest.size() < part.size() && part.starts_with(rest)) {
        next->add({typed.size(), way.score - kUnfinishedPenalty, way.abbreviated, true});
      }
    }
    if (next->empty()) return {};
    std::swap(ways, next);
  }
  for (const Way& way : *ways) {
    if (way.at == typed.size()) return {true, way.score, way.abbreviated, way.partial};
  }
  return {};
}

}  // namespace mivora
