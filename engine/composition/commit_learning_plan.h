#pragma once

// What a commit teaches. Made before the composition is cleared, applied by the
// engine afterwards.

#include <cstdint>
#include <string>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/composition/composition.h"

namespace mivora {

struct CandidatePreferenceLearningEvent {
  int32_t learning_store = 0;  // 1 pinyin, 2 wubi
  Candidate candidate;         // with the learned values filled in
  std::string key;             // the input code it is learned under
};

struct CommitLearningPlan {
  std::vector<CandidatePreferenceLearningEvent> events;
  std::string typo_key;  // typed input that is no typo after all
};

CommitLearningPlan make_candidate_learning_plan(const CompositionState& state,
                                                const TextSelectionAction& action);
CommitLearningPlan make_raw_learning_plan(const CompositionState& state);
// For a commit that confirms a prefix and commits the rest as typed.
CommitLearningPlan make_partial_raw_learning_plan(const CompositionState& state,
                                                  const TextSelectionAction& action);

}  // namespace mivora
