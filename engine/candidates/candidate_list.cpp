/*
 * Merges candidates by text and orders them; merging compares texts one by one and keeps places,
 * so a sort must follow it.
 */
#include "engine/candidates/candidate_list.h"

#include <algorithm>
#include <utility>

namespace mivora {

void sort_candidates(std::vector<Candidate>* candidates) {
  std::sort(candidates->begin(), candidates->end(), [](const Candidate& a, const Candidate& b) {
    if (a.score != b.score) return a.score > b.score;
    if (a.text.size() != b.text.size()) return a.text.size() < b.text.size();
    return a.text < b.text;
  });
}

void merge_candidate_by_score(std::vector<Candidate>* candidates, Candidate candidate) {
  for (Candidate& known : *candidates) {
    if (known.text != candidate.text) continue;
    // The whole candidate is replaced, not just its score; on a tie the earlier one stays.
    if (known.score < candidate.score) known = std::move(candidate);
    return;
  }
  candidates->push_back(std::move(candidate));
}

}  // namespace mivora
