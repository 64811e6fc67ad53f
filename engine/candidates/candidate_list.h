#pragma once

// Lists of candidates that several sources fill: one of each text, best first.

#include <vector>

#include "engine/candidates/candidate.h"

namespace mivora {

// By falling score, then the shorter text, then the text's bytes.
void sort_candidates(std::vector<Candidate>* candidates);

// Belongs to the candidate before it, as an emoji to its word.
inline bool is_follower(const CandidateEntry& entry) {
  return entry.candidate.source == CandidateSource::symbol;
}

// Takes the place of a candidate with the same text only when its score is higher.
void merge_candidate_by_score(std::vector<Candidate>* candidates, Candidate candidate);

}  // namespace mivora
