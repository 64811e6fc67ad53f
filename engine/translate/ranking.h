#pragma once

// What a word is worth, given how the typed letters spell it. Plain functions on
// candidates and segmentations.

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/candidates/candidate_list.h"
#include "engine/spelling/syllabifier.h"

namespace mivora {

class FuzzyPinyin;

namespace pinyin_internal {

// Whole words, words for shortened letters, and words that are longer or shorter
// than the typed reading keep out of each other's way.
inline constexpr int32_t kWholeBase = 60'000'000;
inline constexpr int32_t kShortenedBase = 45'000'000;
inline constexpr int32_t kOtherLengthBase = 30'000'000;
inline constexpr int32_t kLowestSentence = kShortenedBase;

enum class PathMatchTier : uint8_t {
  Exact = 0,
  Fuzzy = 1,       // some syllable under a fuzzy rule
  Partial = 2,     // nothing but initials
  Mixed = 3,       // initials among whole syllables
  Completion = 4,  // runs on behind the typed letters
};

PathMatchTier classify_path(const SegmentedPath& path);
bool path_uses_initial(const SegmentedPath& path);
bool path_uses_fuzzy(const SegmentedPath& path);
bool has_initial_before_full_syllable(const SegmentedPath& path);
uint32_t erhua_mask(const SegmentedPath& path);  // syllables "er" typed with one key
std::string initials_key(const SegmentedPath& path);
bool reads_as_syllables(const std::string& input, const std::vector<SegmentedPath>& paths);
int64_t fuzzy_path_penalty(const FuzzyPinyin& fuzzy, const std::string& input,
                           const SegmentedPath& path);

size_t candidate_syllable_count(const Candidate& candidate);
bool is_single_character(std::string_view text);
bool spells_input(std::string_view input, std::string_view reading);
bool contains_text(const std::vector<Candidate>& candidates, const std::string& text);
void keep_erhua_characters(std::vector<Candidate>* candidates, uint32_t mask);
void remove_oversized_candidates(std::vector<Candidate>* candidates);
bool contains_ids(const std::vector<std::vector<uint32_t>>& paths,
                  const std::vector<uint32_t>& ids);

// The score of a dictionary word found for a path of `syllables` syllables. Nothing:
// the word is too far-fetched to show.
std::optional<int32_t> fallback_score(std::string_view text, std::string_view reading,
                                      int32_t weight, PathMatchTier tier, size_t syllables,
                                      float path_score, bool reads_as_syllables, bool uses_initial,
                                      bool uses_fuzzy);
// Sets it. False when there is none.
bool rank_fallback_candidate(Candidate* candidate, PathMatchTier tier, size_t syllables,
                             float path_score, bool reads_as_syllables, bool uses_initial,
                             bool uses_fuzzy);

// How well shortened letters stand for a reading: 0 when typed in full, negative
// for what was left out. The first is a natural logarithm, 0 when nothing fits;
// the second counts thousandths, the lowest value when nothing fits.
float typed_credibility(std::string_view typed, std::string_view reading);
int64_t typed_span_credibility(std::string_view typed, std::string_view reading);

}  // namespace pinyin_internal
}  // namespace mivora
