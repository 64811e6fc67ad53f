// How the letters of one query may be read.

#include "engine/dict/dict.h"
#include "engine/input/engine.h"
#include "engine/spelling/fuzzy_picks.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/translate/typed_reading_matcher.h"

namespace mivora {

std::optional<FuzzyPinyin> Engine::fuzzy_pinyin(CompositionScheme scheme) const {
  const PinyinResourceSet* resources = active_pinyin_resources();
  if (!resources || !runtime_state_->query_policy.fuzzy ||
      !method_traits_for(scheme).fuzzy_pinyin) {
    return std::nullopt;
  }
  return FuzzyPinyin(*resources, runtime_state_->query_policy.fuzzy_groups,
                     runtime_state_->pinyin_dict->fuzzy_picks()->units());
}

// Models and plugins put nothing else before candidates that are spelled exactly
// as typed. Empty when that does not matter.
ExactSpelling Engine::exact_spelling(const std::string& input) const {
  const std::shared_ptr<const PinyinResourceSet> resources = active_pinyin_resources_ptr();
  if (!resources || !(runtime_state_->config.vexa.exact_pinyin_first ||
                      (input.size() == 2 && pinyin_method().two_letter_exact))) {
    return {};
  }
  const PinyinQueryPolicy& policy = runtime_state_->query_policy;
  const auto matcher = std::make_shared<const TypedReadingMatcher>(
      *resources, input,
      TypedReadingOptions{.fuzzy = policy.fuzzy, .fuzzy_groups = policy.fuzzy_groups});
  return [resources, matcher](const Candidate& candidate) {
    return candidate.source == CandidateSource::pinyin && matcher->matches(candidate.syllables);
  };
}

}  // namespace mivora
