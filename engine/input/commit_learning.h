#pragma once

// What the last commit taught, so that a Backspace right after it can take it back.

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "engine/composition/commit_learning_plan.h"
#include "engine/lexicon/candidate_preference.h"
#include "engine/pages/typing_setup.h"

namespace mivora {

class Dict;

class CommitLearning {
 public:
  void learn(const CommitLearningPlan& plan, const TypingSetup& setup);
  void revoke(const TypingSetup& setup);
  void forget() { *this = {}; }  // what was learned stays
  bool revocable() const { return !receipts_.empty() || !typo_key_.empty(); }

 private:
  std::vector<std::pair<std::shared_ptr<Dict>, CandidatePreferenceReceipt>> receipts_;
  std::string typo_key_;
};

}  // namespace mivora
