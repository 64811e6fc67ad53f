/*
 * Turns the fit between typed letters and a reading into numbers that candidates can be sorted by.
 * A segmented path is first classed by the kinds of its syllables; `fallback_score` then joins
 * that tier with syllable count, weight and path score, and places the word in one of three bands.
 * Apart from this, `best_layout` lays a reading over the letters by dynamic programming, and the
 * two credibility functions run it with different prices. The functions keep no state between
 * calls.
 */
#include "engine/translate/ranking.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/candidates/text_limit.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/translate/path_filters.h"

namespace mivora::pinyin_internal {

namespace {

constexpr double kFuzzyPrice = 2300;  // of one fuzzy unit, in thousandths

constexpr double kScoreUnit = 500'000;
constexpr double kScoreOffset = 10;
// One less than the 15,000,000 between two bases, so no word climbs into the next band: 30,000,000
// + 14,999,999 is still below 45,000,000.
constexpr double kBandWidth = 14'999'999;
constexpr int32_t kRareWeight = 100;

constexpr float kFuzzyOdds = 1.6094379f;       // ln 5
constexpr float kCompletionOdds = 2.3025851f;  // ln 10

bool uses_kind(const SegmentedPath& path, SpellingKind kind) {
  return std::find(path.kinds.begin(), path.kinds.end(), kind) != path.kinds.end();
}

size_t character_size(char lead) {
  // Length in bytes of a UTF-8 character, told from its lead byte: "儿" starts with 0xE5 and takes
  // 3.
  const auto byte = static_cast<uint8_t>(lead);
  return byte < 0x80 ? 1 : byte < 0xE0 ? 2 : byte < 0xF0 ? 3 : 4;
}

template <typename Score>
struct SpellingPrices {
  // Returned as it is, whereas the other prices are subtracted.
  Score nothing;               // when the letters cannot spell the reading
  Score shortened;             // a syllable typed by its initial
  Score although_whole;        // and more where its full letters stand there
  bool lone_r_for_er = false;  // at the end, at no price
};

// The best way to lay all syllables over all typed letters.
template <typename Score>
Score best_layout(std::string_view typed, std::string_view reading,
                  const SpellingPrices<Score>& prices) {
  constexpr Score kUnreached = std::numeric_limits<Score>::lowest();
  // `best[i]` is the best value at which the syllables so far cover exactly the first `i` letters.
  // For "nh" over "ni:hao" at 693 per shortened syllable, "ni" sets `best[1]` to -693, then "hao"
  // sets `best[2]` to -1386.
  std::vector<Score> best(typed.size() + 1, kUnreached);
  best[0] = 0;
  size_t furthest = 0;  // nothing beyond is reached
  for (size_t from = 0; from <= reading.size();) {
    const size_t colon = std::min(reading.find(':', from), reading.size());
    const std::string_view syllable = reading.substr(from, colon - from);
    const bool first = from == 0;
    // Steps past the end only behind the last syllable. After a trailing colon `from` equals the
    // size, so one more, empty syllable is read and the reading is refused; an empty reading ends
    // the same way.
    from = colon + 1;
    const bool last = from > reading.size();
    if (syllable.empty()) return prices.nothing;
    const bool letter = is_letter_unit(syllable);
    const bool double_initial = syllable.size() > 2 && syllable[1] == 'h' &&
                                (syllable[0] == 'z' || syllable[0] == 'c' || syllable[0] == 's');
    const size_t reached = furthest;
    furthest = 0;
    // From the back, so that each position is read before it is written to.
    for (size_t at = std::min(reached, typed.size()) + 1; at-- > 0;) {
      const Score before = best[at];
      // Each syllable has to use up at least one letter. If the old value stayed, a syllable could
      // be skipped for free.
      best[at] = kUnreached;
      // The test also keeps prices from being subtracted from the lowest value, which would
      // overflow an integer score.
      if (before == kUnreached || at == typed.size()) continue;
      const std::string_view rest = typed.substr(at);
      const auto take = [&](size_t length, Score price) {
        best[at + length] = std::max(best[at + length], before - price);
        furthest = std::max(furthest, at + length);
      };
      // A letter unit never counts as whole, so it pays the shortened price but not the surcharge:
      // "txu" for "t:xu" costs 693.
      const bool whole = !letter && rest.starts_with(syllable);
      // With the span prices, reading just the "n" of a typed "ni" as the syllable "ni" costs 693
      // + 2996 = 3689.
      const Score price = prices.shortened + (whole ? prices.although_whole : Score{0});
      if (whole) take(syllable.size(), 0);
      // A syllable of one letter that is no letter unit is left out here: its initial is already
      // its full spelling.
      if (rest[0] == syllable[0] && (letter || syllable.size() > 1)) take(1, price);
      // "zh", "ch" and "sh" count as one initial, so both letters cost no more than the first
      // alone.
      if (double_initial && rest.starts_with(syllable.substr(0, 2))) take(2, price);
      if (prices.lone_r_for_er && last && !first && syllable == "er" && rest[0] == 'r') take(1, 0);
    }
  }
  return best[typed.size()] == kUnreached ? prices.nothing : best[typed.size()];
}

size_t syllable_count(std::string_view reading) {
  return reading.empty() ? 0 : 1 + std::count(reading.begin(), reading.end(), ':');
}

}  // namespace

PathMatchTier classify_path(const SegmentedPath& path) {
  // The order of the tests matters: a completion outweighs whatever else the path holds, and an
  // initial outweighs a fuzzy syllable. A path without kinds is Exact.
  if (uses_kind(path, kCompletion)) return PathMatchTier::Completion;
  const bool fuzzy = uses_kind(path, kFuzzySpelling);
  if (uses_kind(path, kPartialSpelling)) {
    return fuzzy || uses_kind(path, kExactSpelling) ? PathMatchTier::Mixed : PathMatchTier::Partial;
  }
  return fuzzy ? PathMatchTier::Fuzzy : PathMatchTier::Exact;
}

bool path_uses_initial(const SegmentedPath& path) { return uses_kind(path, kPartialSpelling); }

bool path_uses_fuzzy(const SegmentedPath& path) { return uses_kind(path, kFuzzySpelling); }

bool has_initial_before_full_syllable(const SegmentedPath& path) {
  // Without an initial this is the end, the range below is empty and the answer is false. "n"
  // before "hao" gives true, "ni" before "h" false.
  const auto initial = std::find(path.kinds.begin(), path.kinds.end(), kPartialSpelling);
  return std::any_of(initial, path.kinds.end(),
                     [](uint8_t kind) { return kind == kExactSpelling || kind == kFuzzySpelling; });
}

uint32_t erhua_mask(const SegmentedPath& path) {
  uint32_t mask = 0;
  // The mask has 32 bits, and shifting by more would be undefined.
  const size_t count = std::min<size_t>({path.syllables.size(), path.spans.size(), 32});
  for (size_t i = 0; i < count; ++i) {
    if (path.syllables[i] == "er" && path.spans[i] == 1) mask |= uint32_t{1} << i;
  }
  return mask;
}

std::string initials_key(const SegmentedPath& path) {
  std::string key;
  for (const std::string& syllable : path.syllables) {
    // One empty syllable voids the whole key.
    if (syllable.empty()) return {};
    key += syllable[0];
  }
  return key;
}

bool reads_as_syllables(const std::string& input, const std::vector<SegmentedPath>& paths) {
  return std::any_of(paths.begin(), paths.end(), [&input](const SegmentedPath& path) {
    // Fuzzy syllables still count as whole ones here.
    return !uses_kind(path, kPartialSpelling) && !uses_kind(path, kCompletion) &&
           path_consumes_entire_input(input, path);
  });
}

int64_t fuzzy_path_penalty(const FuzzyPinyin& fuzzy, const std::string& input,
                           const SegmentedPath& path) {
  const size_t count = std::min({path.syllables.size(), path.kinds.size(), path.spans.size()});
  double units = 0;
  size_t position = 0;
  // `substr` throws when it starts behind the end, hence the check on `position`. It moves on for
  // syllables of every kind, so that the next one sees its own letters. One and a half units cost
  // 3450.
  for (size_t i = 0; i < count && position <= input.size(); ++i) {
    const std::string_view typed = std::string_view(input).substr(position, path.spans[i]);
    if (path.kinds[i] == kFuzzySpelling) units += fuzzy.syllable_units(typed, path.syllables[i]);
    position += path.spans[i];
  }
  return static_cast<int64_t>(units * kFuzzyPrice);
}

size_t candidate_syllable_count(const Candidate& candidate) {
  return syllable_count(candidate.syllables);
}

bool is_single_character(std::string_view text) {
  return !text.empty() && text.size() <= 4 &&
         std::all_of(text.begin() + 1, text.end(), [](char byte) { return (byte & 0xC0) == 0x80; });
}

bool spells_input(std::string_view input, std::string_view reading) {
  std::string letters(reading);
  std::erase(letters, ':');
  return spelled_exactly(input, letters);
}

bool contains_text(const std::vector<Candidate>& candidates, const std::string& text) {
  return std::any_of(candidates.begin(), candidates.end(),
                     [&text](const Candidate& candidate) { return candidate.text == text; });
}

void keep_erhua_characters(std::vector<Candidate>* candidates, uint32_t mask) {
  if (mask == 0) return;
  std::erase_if(*candidates, [mask](const Candidate& candidate) {
    std::string_view rest = candidate.text;
    for (size_t i = 0; i < 32 && !rest.empty(); ++i) {
      const std::string_view character = rest.substr(0, character_size(rest[0]));
      // Character `i` is held against syllable `i`. With mask 2, "花园" goes because its second
      // character is not "儿". A text that ends before the marked place stays.
      if ((mask >> i & 1) != 0 && character != "儿") return true;
      rest.remove_prefix(character.size());
    }
    return false;
  });
}

void remove_oversized_candidates(std::vector<Candidate>* candidates) {
  std::erase_if(*candidates, [](const Candidate& candidate) {
    return candidate.text.size() > kMaxCandidateText;
  });
}

bool contains_ids(const std::vector<std::vector<uint32_t>>& paths,
                  const std::vector<uint32_t>& ids) {
  return std::find(paths.begin(), paths.end(), ids) != paths.end();
}

std::optional<int32_t> fallback_score(std::string_view text, std::string_view reading,
                                      int32_t weight, PathMatchTier tier, size_t syllables,
                                      float path_score, bool reads_as_syllables, bool uses_initial,
                                      bool uses_fuzzy) {
  // 100 itself is still rare, 101 is not.
  const bool rare = weight <= kRareWeight;
  int32_t base = kWholeBase;
  bool far_fetched = uses_initial && uses_fuzzy;
  // Another length is tested first, so it decides the band even for a completion. Shortened tiers
  // drop to the middle band only if the input also reads as whole syllables; otherwise a word for
  // mere initials stays in the top band, unless a fuzzy syllable joins them.
  if (syllable_count(reading) != syllables) {
    base = kOtherLengthBase;
    far_fetched = uses_initial;
  } else if (tier == PathMatchTier::Completion ||
             (reads_as_syllables &&
              (tier == PathMatchTier::Partial || tier == PathMatchTier::Mixed))) {
    base = kShortenedBase;
    far_fetched = uses_initial;
  } else if (far_fetched) {
    base = kOtherLengthBase;
  }
  if (rare && far_fetched) return std::nullopt;

  float bonus = path_score;
  // Takes about 804,719 points off the score, the completion odds below about 1,151,293.
  if (tier == PathMatchTier::Fuzzy) bonus -= kFuzzyOdds;
  if (tier == PathMatchTier::Completion) bonus -= kCompletionOdds;
  const double frequency = weight < 0 ? 0 : std::log(weight + 1.0);
  // Weight 101 gives ln 102 = 4.62497; with 10 added and times 500,000 that is 7,312,486. The
  // clamp comes before the cast, so an extreme path score cannot overflow.
  const double value = std::round((frequency + bonus + kScoreOffset) * kScoreUnit);
  const auto score = static_cast<int32_t>(std::clamp(value, 0.0, kBandWidth));
  // A rare single character gets no base and at most 149,999, which puts it below all bands. At
  // weight 0 it has 5,000,000 / 100 = 50,000.
  return rare && is_single_character(text) ? score / 100 : base + score;
}

bool rank_fallback_candidate(Candidate* candidate, PathMatchTier tier, size_t syllables,
                             float path_score, bool reads_as_syllables, bool uses_initial,
                             bool uses_fuzzy) {
  const std::optional<int32_t> score =
      fallback_score(candidate->text, candidate->syllables, candidate->weight, tier, syllables,
                     path_score, reads_as_syllables, uses_initial, uses_fuzzy);
  // A refused candidate keeps the score it had.
  if (score) candidate->score = *score;
  return score.has_value();
}

float typed_credibility(std::string_view typed, std::string_view reading) {
  // The prices not named stay at zero and a lone "r" is not accepted. A result of 0 can therefore
  // mean a full spelling or none at all.
  return best_layout<float>(typed, reading, {.nothing = 0, .shortened = 0.6931472f});
}

int64_t typed_span_credibility(std::string_view typed, std::string_view reading) {
  constexpr int64_t kNothing = std::numeric_limits<int64_t>::lowest();
  constexpr int64_t kLoneSyllable = 2303;
  const int64_t best = best_layout<int64_t>(
      typed, reading,
      {.nothing = kNothing, .shortened = 693, .although_whole = 2996, .lone_r_for_er = true});
  const bool shortened_syllable =
      reading.find(':') == std::string_view::npos && typed.size() < reading.size();
  // A lone syllable cut short pays extra: "n" for "ni" gives -693 - 2303 = -2996. `kNothing` must
  // pass unchanged, since subtracting from the lowest value would overflow.
  return best != kNothing && shortened_syllable ? best - kLoneSyllable : best;
}

}  // namespace mivora::pinyin_internal
