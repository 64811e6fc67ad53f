// Who ranks and composes a first page, the built-in models or plugins, and what
// they are asked.

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "engine/pages/page_assembly.h"
#include "engine/pages/page_entries.h"
#include "engine/pages/page_maker.h"
#include "platform/characters.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {
namespace {

// Shuangpin words that were found by their full pinyin are still learned under
// that pinyin once a model has changed how they are read.
class BridgedReadings {
 public:
  explicit BridgedReadings(const TranslationResult& page) {
    for (const CandidateEntry& entry : page.entries) {
      const Candidate& candidate = entry.candidate;
      if (entry.text_action() && candidate.bridged && !candidate.input_code.empty()) {
        codes_.insert(candidate.input_code);
      }
    }
  }

  void follow(TranslationResult& page) const {
    if (codes_.empty()) return;
    for (CandidateEntry& entry : page.entries) {
      TextSelectionAction* action = entry.text_action();
      std::string code = entry.candidate.syllables;
      if (!action || code.empty()) continue;
      std::erase_if(code, [](char c) { return c == ':' || c == '\''; });
      for (CandidateCanonicalVariant& variant : action->variants) {
        if (codes_.contains(variant.input_code)) variant.input_code = code;
      }
    }
  }

 private:
  std::unordered_set<std::string> codes_;
};

}  // namespace

void PageMaker::choose_stages(PageAssembly& work) {
  const CompositionScheme scheme = work.state.scheme;
  // A chosen plugin takes its work away from the built-in model, even while it does not run.
  const auto builtin = [&work](ModelScenario scenario) {
    return work.config.vexa.enable && !plugin_chosen(work.config, scenario);
  };
  work.builtin_rank = builtin(ModelScenario::rank);
  work.builtin_compose = builtin(ModelScenario::compose);
  work.rank_plugin = plugins_.active(ModelScenario::rank, scheme);
  work.compose_plugin = plugins_.active(ModelScenario::compose, scheme);
  plugins_.rank_page_memory.forget_query();
  plugins_.compose_page_memory.forget_query();
  if (!work.rank_plugin) plugins_.rank_page_memory.forget_answer();
  if (!work.compose_plugin) plugins_.compose_page_memory.forget_answer();

  work.fuzzy = setup_.fuzzy_pinyin(scheme);
  if (work.builtin_compose && work.method.pinyin_family) {
    const std::shared_ptr<const PinyinResourceSet> pinyin = setup_.pinyin();
    work.scorer =
        VexaRerank::instance().span_scorer(work.config, memory_.vexa_context(work.state),
                                           pinyin ? pinyin->syllabifier().erhua_key() : 'r');
  }
}

void PageMaker::run_model_stages(PageAssembly& work) {
  VexaRerank& models = VexaRerank::instance();
  const std::string& input = work.input();
  TranslationResult& page = work.page;
  const FuzzyPinyin* fuzzy = work.fuzzy ? &*work.fuzzy : nullptr;
  SpanScorer* scorer = work.scorer.get();
  const auto reading = [&] {  // of the page as it stands
    return work.method.model_pinyin == 2 ? model_pinyin(input, page.entries) : std::string();
  };

  if (scorer) {
    if (!scorer->lattice() && !work.aux.active) {
      models.prepare_sentences(work.config, input, reading(), page, *scorer, fuzzy);
    }
    if (std::shared_ptr<ContinuationWork> later = models.take_continuation_work(*scorer)) {
      continuation_work = std::move(later);
      continuation_key_text = memory_.continuation_key(work.state);
    }
  }

  const ExactSpelling exact = work.method.pinyin_family && work.any_stage()
                                  ? setup_.exact_spelling(input)
                                  : ExactSpelling();
  const BridgedReadings bridged =
      work.method.segment_readings ? BridgedReadings(page) : BridgedReadings({});
  if (work.builtin_rank || work.builtin_compose) {
    const VexaApplyOptions options{.pinyin = work.method.pinyin_family,
                                   .scored = scorer && scorer->scored(),
                                   .exact = exact,
                                   .rank = work.builtin_rank,
                                   .compose = work.builtin_compose,
                                   .fuzzy = fuzzy};
    models.apply(work.config, memory_.vexa_context(work.state), input, page, reading(), options);
  }
  if (scorer && (scorer->scored() || !scorer->lattice())) {
    models.promote_model_sentence(work.config, input, page, *scorer, exact);
  }
  if (work.compose_plugin) plugins_.compose_with_plugin(work.state, page, exact, work.aux);
  if (!work.aux.active) move_extra_sentences_back(input, page.entries);
  if (work.rank_plugin) plugins_.rank_with_plugin(work.state, page, exact);
  page.plugin_applied =
      (work.compose_plugin && !plugins_.compose_page_memory.applied_key.empty()) ||
      (work.rank_plugin && !plugins_.rank_page_memory.applied_key.empty());
  bridged.follow(page);
}

}  // namespace mivora
