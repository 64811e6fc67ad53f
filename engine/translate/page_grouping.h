#pragma once

// The order of candidates that are not equally welcome: long words that only begin
// with the typed syllables, rare characters, and words for the front of the input.

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/candidates/translation.h"

namespace mivora::pinyin_internal {

constexpr int kLeadingExtensions = 3;  // words of another length that stay in front

// The first three words of another length stay; later ones go behind everything
// else, and rare characters behind those. What the user placed never moves.
void defer_extension_candidates(std::vector<Candidate>* candidates);

// Orders a mixed page the same way, and puts words for the input's front behind
// the first ten for the whole input.
void group_parts_after_leading_wholes(size_t input_length, std::vector<CandidateEntry>* entries);

// One past the page's last entry. A first page may stretch for repeated readings
// of one sentence.
int pinyin_page_end(const TranslationRequest& request, const std::vector<CandidateEntry>& entries);

// Scored as a word whose syllables are more or fewer than those typed.
bool in_extension_band(int32_t score);
inline bool in_extension_band(const Candidate& candidate) {
  return in_extension_band(candidate.score);
}

// A character that few readers know, unless the user has chosen it.
bool is_rare_character(const Candidate& candidate);

// A composed sentence for exactly `length` typed bytes.
bool groupable_sentence(const CandidateEntry& entry, size_t length);

}  // namespace mivora::pinyin_internal
