// Who ranks and composes a first page, the built-in models or plugins, and what
// they are asked.

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "engine/input/engine.h"
#include "engine/pages/page_assembly.h"
#include "engine/pages/page_entries.h"
#include "platform/characters.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {
namespace {

// The reading of the page's first candidate for the whole input: "ni'hao".
std::string model_pinyin(const std::string& input, const TranslationResult& page) {
  for (const CandidateEntry& entry : page.entries) {
    if (!selects_whole_input(entry, input.size())) continue;
    const TextSelectionAction& action = *entry.text_action();
    if (action.variant_index >= action.variants.size()) continue;
    std::string reading = action.variants[action.variant_index].syllables;
    if (reading.empty()) continue;
    if (entry.candidate.bridged && !entry.candidate.input_code.empty()) {
      return entry.candidate.input_code;
    }
    std::replace(reading.begin(), reading.end(), ':', '\'');
    return reading;
  }
  return {};
}

void forget_answer(PluginPageMemory& memory) {
  memory.applied_key.clear();
  memory.applied_texts.clear();
  memory.applied_entries.clear();
}

void forget_query(PluginPageMemory& memory) {
  memory.pending_query.reset();
  memory.pending_key.clear();
}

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

bool Engine::rank_plugin_active() const {
  return runtime_state_ && rank_plugin && !private_input_ &&
         plugin_chosen(runtime_state_->config, ModelScenario::rank) && rank_plugin->active();
}

// A chosen plugin takes its work away from the built-in model, even while it does
// not run.
bool Engine::stage_active(ModelScenario scenario, bool plugin, CompositionScheme scheme) const {
  if (scenario == ModelScenario::next || !runtime_state_) return false;
  const Config& settings = runtime_state_->config;
  if (!plugin) return settings.vexa.enable && !plugin_chosen(settings, scenario);
  if (scenario == ModelScenario::rank) return rank_plugin_active();
  return method_traits_for(scheme).pinyin_family && compose_plugin && !private_input_ &&
         plugin_chosen(settings, scenario) && compose_plugin->active();
}

ProviderInfo Engine::stage_info(ModelScenario scenario, bool plugin) const {
  if (scenario == ModelScenario::next || !plugin) return builtin_provider_info(scenario);
  if (!runtime_state_) return plugin_provider_info(scenario, {});
  const Config::PluginsConfig& plugins = runtime_state_->config.plugins;
  return plugin_provider_info(scenario,
                              scenario == ModelScenario::rank ? plugins.rank : plugins.compose);
}

ProviderInfo Engine::serving_provider(ModelScenario scenario, CompositionScheme) const {
  const bool plugin = scenario != ModelScenario::next && runtime_state_ &&
                      plugin_chosen(runtime_state_->config, scenario);
  return stage_info(scenario, plugin);
}

std::shared_ptr<const PluginRankQuery> Engine::make_plugin_query(const CompositionState& state,
                                                                 const TranslationResult& page,
                                                                 const std::vector<size_t>& indices,
                                                                 ContextRole role) const {
  const MethodTraits& method = method_traits_for(state.scheme);
  auto query = std::make_shared<PluginRankQuery>();
  query->scheme = method.name;
  query->input = state.input;
  if (method.model_pinyin != 0) query->pinyin = model_pinyin(state.input, page);
  const std::string context = vexa_context(state);
  query->context =
      last_characters(context, static_cast<size_t>(role_chars(runtime_state_->config, role)));
  for (const size_t index : indices) {
    const Candidate& candidate = page.entries[index].candidate;
    query->candidates.push_back({candidate.text, candidate.kind == kSentence});
  }
  return query;
}

// Whether the order that a plugin gave the first page still stands.
bool Engine::page_plugin_applied() const {
  const std::string key = continuation_key();
  const auto answers = [&key](const PluginPageMemory& memory) {
    return !memory.applied_key.empty() && memory.applied_key == key;
  };
  if (answers(compose_page_memory) &&
      stage_active(ModelScenario::compose, true, context_.composition.scheme)) {
    return true;
  }
  return answers(rank_page_memory) && rank_plugin_active();
}

void Engine::choose_stages(PageAssembly& work) {
  const CompositionScheme scheme = work.state.scheme;
  work.builtin_rank = stage_active(ModelScenario::rank, false, scheme);
  work.builtin_compose = stage_active(ModelScenario::compose, false, scheme);
  work.rank_plugin = stage_active(ModelScenario::rank, true, scheme);
  work.compose_plugin = stage_active(ModelScenario::compose, true, scheme);
  forget_query(rank_page_memory);
  forget_query(compose_page_memory);
  if (!work.rank_plugin) forget_answer(rank_page_memory);
  if (!work.compose_plugin) forget_answer(compose_page_memory);

  work.fuzzy = fuzzy_pinyin(scheme);
  if (work.builtin_compose && work.method.pinyin_family) {
    const PinyinResourceSet* pinyin = active_pinyin_resources();
    work.scorer = VexaRerank::instance().span_scorer(
        work.config, vexa_context(work.state), pinyin ? pinyin->syllabifier().erhua_key() : 'r');
  }
}

void Engine::run_model_stages(PageAssembly& work) {
  VexaRerank& models = VexaRerank::instance();
  const std::string& input = work.input();
  TranslationResult& page = work.page;
  const FuzzyPinyin* fuzzy = work.fuzzy ? &*work.fuzzy : nullptr;
  SpanScorer* scorer = work.scorer.get();
  const auto reading = [&] {  // of the page as it stands
    return work.method.model_pinyin == 2 ? model_pinyin(input, page) : std::string();
  };

  if (scorer) {
    if (!scorer->lattice() && !work.aux.active) {
      models.prepare_sentences(work.config, input, reading(), page, *scorer, fuzzy);
    }
    if (std::shared_ptr<ContinuationWork> later = models.take_continuation_work(*scorer)) {
      continuation_work = std::move(later);
      continuation_key_text = continuation_key(work.state);
    }
  }

  const ExactSpelling exact =
      work.method.pinyin_family && work.any_stage() ? exact_spelling(input) : ExactSpelling();
  const BridgedReadings bridged =
      work.method.segment_readings ? BridgedReadings(page) : BridgedReadings({});
  if (work.builtin_rank || work.builtin_compose) {
    const VexaApplyOptions options{.pinyin = work.method.pinyin_family,
                                   .scored = scorer && scorer->scored(),
                                   .exact = exact,
                                   .rank = work.builtin_rank,
                                   .compose = work.builtin_compose,
                                   .fuzzy = fuzzy};
    models.apply(work.config, vexa_context(work.state), input, page, reading(), options);
  }
  if (scorer && (scorer->scored() || !scorer->lattice())) {
    models.promote_model_sentence(work.config, input, page, *scorer, exact);
  }
  if (work.compose_plugin) compose_with_plugin(work.state, page, exact, &work.aux);
  if (!work.aux.active) move_extra_sentences_back(input, page.entries);
  if (work.rank_plugin) rank_with_plugin(work.state, page, exact);
  page.plugin_applied = (work.compose_plugin && !compose_page_memory.applied_key.empty()) ||
                        (work.rank_plugin && !rank_page_memory.applied_key.empty());
  bridged.follow(page);
}

}  // namespace mivora
