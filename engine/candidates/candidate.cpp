/*
 * Wraps a candidate with the action that choosing it performs, and with the one variant under
 * which it can be learned.
 */
#include "engine/candidates/candidate.h"

#include <utility>

namespace mivora {

bool english_candidate_text(const Candidate& candidate) {
  return candidate.source == CandidateSource::english || candidate.literal;
}

CandidateEntry make_text_candidate_entry(Candidate candidate, size_t consumed,
                                         std::string_view input_code_override) {
  TextSelectionAction action;
  action.text = candidate.text;
  action.consumed = consumed;
  action.space_before = action.space_after = english_candidate_text(candidate);
  // The only variant, so the action's default index of 0 points at it.
  CandidateCanonicalVariant& variant = action.variants.emplace_back();
  variant.source = static_cast<int32_t>(candidate.source);
  variant.kind = candidate.kind;
  variant.input_code =
      input_code_override.empty() ? std::string_view(candidate.input_code) : input_code_override;
  variant.code = candidate.code;
  variant.syllables = candidate.syllables;
  variant.score = candidate.score;
  variant.weight = candidate.weight;
  // Decided by source alone: an English or symbol candidate gets 0 whatever its kind.
  variant.learning_store = candidate.source == CandidateSource::pinyin ? 1
                           : candidate.source == CandidateSource::wubi ? 2
                                                                       : 0;
  CandidateEntry entry;
  // The action and this comment copy from the candidate, so they must be filled before it is
  // moved.
  entry.comment = candidate.comment;
  entry.candidate = std::move(candidate);
  entry.action = std::move(action);
  return entry;
}

}  // namespace mivora
