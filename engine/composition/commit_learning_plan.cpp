/*
 * Turns a commit into learning events: one preference for each piece that can be learned and,
 * where it applies, one for the whole sentence. make_plan() feeds the confirmed segments and then
 * the chosen candidate to a PlanBuilder, in the order of the text, because the sentence is built
 * by appending. The three public functions differ in whether there is a chosen candidate and
 * whether it completes the input.
 */
#include "engine/composition/commit_learning_plan.h"

#include <string_view>
#include <utility>

#include "engine/candidates/entry_checks.h"
#include "engine/spelling/syllabifier.h"

namespace mivora {
namespace {

constexpr int kPinyinStore = 1;

// An index out of range gives null, and a piece without a variant teaches nothing and rules out
// the sentence.
const CandidateCanonicalVariant* variant_of(const std::vector<CandidateCanonicalVariant>& variants,
                                            size_t index) {
  return index < variants.size() ? &variants[index] : nullptr;
}

// The variant's own input code goes before the typed input; separators are removed from either.
std::string learned_code(const std::string& input, const CandidateCanonicalVariant& variant) {
  return without_separators(variant.input_code.empty() ? input : variant.input_code);
}

// One committed piece after the other. All pieces together are a sentence as long
// as each of them has a pinyin reading.
class PlanBuilder {
 public:
  explicit PlanBuilder(bool sentence) : sentence_(sentence) {}

  void add(const std::string& text, const std::string& input,
           const CandidateCanonicalVariant* variant) {
    add_preference(text, input, variant);
    // Once a piece fails, the sentence stays off and later pieces are no longer appended. Their
    // preferences are still learned.
    sentence_ = sentence_ && add_sentence_part(text, input, variant);
  }

  CommitLearningPlan finish() {
    // A whole that fails these checks loses only the sentence event; the events of its pieces
    // remain.
    if (sentence_ && is_valid_user_dict_text(whole_.text) && is_valid_user_dict_code(whole_.code) &&
        is_valid_user_dict_syllables(whole_.syllables)) {
      whole_.kind = kSentence;
      // Copied first, since the next line moves `whole_` away.
      std::string key = whole_.code;
      plan_.events.push_back({kPinyinStore, std::move(whole_), std::move(key)});
    }
    return std::move(plan_);
  }

 private:
  void add_preference(const std::string& text, const std::string& input,
                      const CandidateCanonicalVariant* variant) {
    // Sentence variants are skipped here; they can be learned only as part of the whole in
    // finish().
    if (!variant || variant->learning_store == 0 || variant->kind == kSentence) return;
    Candidate candidate;
    candidate.text = text;
    candidate.code = variant->code;
    candidate.syllables = variant->syllables;
    candidate.score = variant->score;
    candidate.source = static_cast<CandidateSource>(variant->source);
    candidate.kind = variant->kind;
    candidate.weight = variant->weight;
    plan_.events.push_back(
        {variant->learning_store, std::move(candidate), learned_code(input, *variant)});
  }

  bool add_sentence_part(const std::string& text, const std::string& input,
                         const CandidateCanonicalVariant* variant) {
    // All tests come before the first append, so a refused piece leaves `whole_` as it was.
    if (!variant || variant->learning_store != kPinyinStore ||
        variant->source != static_cast<int32_t>(CandidateSource::pinyin) ||
        variant->syllables.empty()) {
      return false;
    }
    whole_.text += text;
    whole_.code += learned_code(input, *variant);
    // Syllables of neighbouring pieces are joined by a colon, while text and code run on without
    // one.
    if (!whole_.syllables.empty()) whole_.syllables += ':';
    whole_.syllables += variant->syllables;
    return true;
  }

  bool sentence_;
  Candidate whole_;
  CommitLearningPlan plan_;
};

CommitLearningPlan make_plan(const CompositionState& state, const TextSelectionAction* action,
                             bool whole_candidate) {
  const CandidateCanonicalVariant* chosen =
      action ? variant_of(action->variants, action->variant_index) : nullptr;
  // A single ordinary word is no sentence; its preference event is enough. Earlier segments, or a
  // chosen variant that is itself a sentence, make it one.
  const bool sentence = whole_candidate && state.scheme == CompositionScheme::pinyin &&
                        (!state.segments.empty() || (chosen && chosen->kind == kSentence));
  PlanBuilder plan(sentence);
  for (const ConvertedSegment& segment : state.segments) {
    plan.add(segment.text, segment.input, variant_of(segment.variants, segment.variant_index));
  }
  // The chosen candidate is learned with just the part of the input it consumes.
  if (action) plan.add(action->text, state.input.substr(0, action->consumed), chosen);
  return plan.finish();
}

}  // namespace

CommitLearningPlan make_candidate_learning_plan(const CompositionState& state,
                                                const TextSelectionAction& action) {
  return make_plan(state, &action, true);
}

// Without an action only the confirmed segments teach; the letters committed as typed do not.
CommitLearningPlan make_raw_learning_plan(const CompositionState& state) {
  return make_plan(state, nullptr, false);
}

// The rest stays as typed, so there is no sentence even if every confirmed piece has a reading.
CommitLearningPlan make_partial_raw_learning_plan(const CompositionState& state,
                                                  const TextSelectionAction& action) {
  return make_plan(state, &action, false);
}

}  // namespace mivora
