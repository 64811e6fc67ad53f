/*
 * Records what a commit teaches and keeps enough to take it back. learn counts fuzzy syllables,
 * stores preferences in the dictionary each event names and adds a typo suppression; the receipts
 * and the key it keeps are what revoke works from. One commit is held at a time, and the fuzzy
 * counts leave no receipt, so revoke does not touch them.
 */
#include "engine/input/commit_learning.h"

#include <algorithm>
#include <optional>

#include "engine/dict/dict.h"
#include "engine/spelling/fuzzy_picks.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/spelling/typo_suppressions.h"

namespace mivora {
namespace {

enum LearningStore : int32_t { kPinyinStore = 1, kWubiStore = 2 };

void count_fuzzy_syllables(const CommitLearningPlan& plan, const TypingSetup& setup) {
  const std::optional<FuzzyPinyin> fuzzy = setup.fuzzy_pinyin(CompositionScheme::pinyin);
  if (!fuzzy) return;
  const bool sentence = std::any_of(plan.events.begin(), plan.events.end(), [](const auto& event) {
    return event.candidate.kind == kSentence;
  });
  for (const CandidatePreferenceLearningEvent& event : plan.events) {
    if (event.learning_store != kPinyinStore || event.candidate.source != CandidateSource::pinyin) {
      continue;
    }
    // When the plan holds a sentence, the sentence alone is counted and the other events are
    // passed over.
    if (sentence && event.candidate.kind != kSentence) continue;
    fuzzy->count_commit(*setup.runtime->pinyin_dict->fuzzy_picks(), event.key,
                        event.candidate.syllables);
  }
}

}  // namespace

void CommitLearning::learn(const CommitLearningPlan& plan, const TypingSetup& setup) {
  // A plan with nothing in it leaves the previous lesson in place, still revocable.
  if (plan.events.empty() && plan.typo_key.empty()) return;
  forget();
  count_fuzzy_syllables(plan, setup);
  const std::shared_ptr<Dict>& pinyin = setup.runtime->pinyin_dict;
  for (const CandidatePreferenceLearningEvent& event : plan.events) {
    // Any other store gives null, and its event is skipped. The shared pointer goes into the
    // receipts too, so the dictionary lives as long as they do.
    const std::shared_ptr<Dict> dict = event.learning_store == kPinyinStore ? pinyin
                                       : event.learning_store == kWubiStore
                                           ? setup.runtime->wubi_dict
                                           : nullptr;
    CandidatePreferenceReceipt receipt;
    if (dict && event.candidate.source != CandidateSource::symbol &&
        event.candidate.source != CandidateSource::other &&
        dict->record_candidate_preference(event.candidate, event.key, &receipt)) {
      receipts_.emplace_back(dict, std::move(receipt));
    }
  }
  // The key is kept just when add reports success, so that revoke removes what this commit added
  // and no more.
  if (!plan.typo_key.empty() && pinyin->typo_suppressions()->add(plan.typo_key)) {
    typo_key_ = plan.typo_key;
  }
}

void CommitLearning::revoke(const TypingSetup& setup) {
  for (const auto& [dict, receipt] : receipts_) dict->revoke_candidate_preference(receipt);
  if (!typo_key_.empty() && setup.runtime) {
    setup.runtime->pinyin_dict->typo_suppressions()->remove(typo_key_);
  }
  // Without this a second call would revoke the same receipts again.
  forget();
}

}  // namespace mivora
