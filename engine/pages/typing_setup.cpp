/*
 * Answers what the current mode, style and shared runtime mean for reading typed letters. `pinyin`
 * picks the active resource set, and the other resource-dependent answers build on it, so its null
 * result before initialization also guards their use of `runtime`.
 */
#include "engine/pages/typing_setup.h"

#include "engine/dict/dict.h"
#include "engine/spelling/fuzzy_picks.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/translate/typed_reading_matcher.h"

namespace mivora {

CompositionScheme TypingSetup::scheme_for_mode(InputMode mode) {
  return mode == InputMode::wubi ? CompositionScheme::wubi : CompositionScheme::pinyin;
}

std::shared_ptr<const PinyinResourceSet> TypingSetup::pinyin() const {
  if (!runtime) return nullptr;
  // A session set to shuangpin falls back to the main set when the runtime has no separate
  // shuangpin resources.
  const bool shuangpin = pinyin_style == PinyinStyle::shuangpin && runtime->shuangpin;
  return shuangpin ? runtime->shuangpin : runtime->full_pinyin;
}

// The kind of the resources decides, not the style: the main set may itself be a shuangpin scheme,
// and then this is true even with the full style.
bool TypingSetup::types_shuangpin() const {
  const std::shared_ptr<const PinyinResourceSet> resources = pinyin();
  return input_mode == InputMode::pinyin && resources &&
         resources->kind() == PinyinSchemeKind::shuangpin;
}

const MethodTraits& TypingSetup::method_for(CompositionScheme scheme) const {
  return method_traits(input_method(scheme, types_shuangpin()));
}

std::optional<FuzzyPinyin> TypingSetup::fuzzy_pinyin(CompositionScheme scheme) const {
  const std::shared_ptr<const PinyinResourceSet> resources = pinyin();
  if (!resources || !runtime->query_policy.fuzzy || !method_for(scheme).fuzzy_pinyin) {
    return std::nullopt;
  }
  return FuzzyPinyin(*resources, runtime->query_policy.fuzzy_groups,
                     runtime->pinyin_dict->fuzzy_picks()->units());
}

// Models and plugins put nothing else before candidates that are spelled exactly as typed.
ExactSpelling TypingSetup::exact_spelling(const std::string& input) const {
  const std::shared_ptr<const PinyinResourceSet> resources = pinyin();
  const bool matters =
      resources && (runtime->config.vexa.exact_pinyin_first ||
                    (input.size() == 2 && method_for(CompositionScheme::pinyin).two_letter_exact));
  if (!matters) return {};
  const PinyinQueryPolicy& policy = runtime->query_policy;
  const auto matcher = std::make_shared<const TypedReadingMatcher>(
      *resources, input,
      TypedReadingOptions{.fuzzy = policy.fuzzy, .fuzzy_groups = policy.fuzzy_groups});
  // The function holds the resources as well as the matcher built from them, so they stay alive
  // even if the setup moves on to another runtime.
  return [resources, matcher](const Candidate& candidate) {
    return candidate.source == CandidateSource::pinyin && matcher->matches(candidate.syllables);
  };
}

}  // namespace mivora
