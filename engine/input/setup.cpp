// What an engine is made of, and how it changes while somebody types.

#include <algorithm>
#include <utility>

#include "engine/aux/aux_code_table.h"
#include "engine/dict/dict.h"
#include "engine/input/engine.h"
#include "engine/input/pinyin_processor.h"
#include "engine/input/wubi_processor.h"
#include "engine/input/wubi_translator.h"
#include "engine/schemes/shuangpin_pack.h"
#include "engine/spelling/pinyin_schemes.h"
#include "engine/symbols/symbol_table.h"
#include "engine/translate/pinyin_translator.h"
#include "formats/scheme_ref.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {
namespace {

std::string replace_ending(const std::string& path, std::string_view ending,
                           std::string_view replacement) {
  if (!path.ends_with(ending)) return {};
  return path.substr(0, path.size() - ending.size()).append(replacement);
}

// The layout that the settings name, from the files beside the dictionary.
std::shared_ptr<const PinyinResourceSet> load_shuangpin(const std::string& reference,
                                                        const std::string& folder,
                                                        const std::string& spellings_path) {
  const PinyinSchemeDescriptor& built_in = resolve_shuangpin_scheme(reference);
  if (normalize_shuangpin_scheme_ref(reference) == built_in.id) {
    auto set = PinyinResourceSet::create(std::string(built_in.id), built_in.kind,
                                         folder + std::string(built_in.spellings_file),
                                         PinyinSpellingRequirement::required);
    if (set) return set;
  }
  std::vector<std::string> syllables;
  if (!read_syllabary_file(spellings_path, &syllables)) return nullptr;
  SchemeRoots roots = default_shuangpin_roots();
  roots.builtin = folder + "schemes/shuangpin";
  return load_shuangpin_pack(reference, roots, syllables).resources;
}

bool same_aux_code(const Config& a, const Config& b) {
  return a.advanced.aux_code_scheme == b.advanced.aux_code_scheme &&
         a.advanced.aux_code_key == b.advanced.aux_code_key &&
         a.advanced.aux_code_match == b.advanced.aux_code_match;
}

}  // namespace

struct Engine::Held {
  CompositionState composition;
  std::string reading;  // what the keys were read as; empty when that does not matter
  bool english = false;
  int32_t page = 0;
  int32_t highlight = -1;
  std::optional<CompositionOrigin> origin;  // of English typed among Chinese
};

Engine::Engine() = default;
Engine::~Engine() = default;

bool Engine::initialize(std::shared_ptr<const EngineRuntimeState> state) {
  if (!state) return false;
  setup_.runtime = std::move(state);
  init_per_session(setup_.runtime->config);
  rebuild_pipeline(InputMode::pinyin, true);
  return true;
}

bool Engine::initialize(const std::string& dictionary_path, const std::string& settings_path) {
  auto dict = std::make_shared<Dict>(UserDictKind::pinyin);
  Config config;
  if (!dict->open(dictionary_path, {})) return false;
  if (!config.load(settings_path)) config = {};

  const std::string derived = derive_spellings_path(dictionary_path);
  const std::string folder = derived.substr(0, derived.find_last_of("/\\") + 1);
  const PinyinSchemeDescriptor& scheme = resolve_pinyin_scheme(config.pinyin_scheme);
  const bool full = scheme.kind == PinyinSchemeKind::full_pinyin;
  auto pinyin = PinyinResourceSet::create(
      std::string(scheme.id), scheme.kind,
      full ? derived : folder + std::string(scheme.spellings_file),
      full ? PinyinSpellingRequirement::optional : PinyinSpellingRequirement::required);
  auto shuangpin = full ? load_shuangpin(config.shuangpin_scheme, folder, derived) : nullptr;
  return initialize(EngineRuntimeState::create(config, std::move(dict), nullptr, std::move(pinyin),
                                               nullptr, std::move(shuangpin)));
}

std::string Engine::derive_spellings_path(const std::string& dictionary_path) {
  constexpr std::string_view kSpellings = ".spellings.bin";
  for (const std::string_view ending : {".dict.bin", ".dict.db"}) {
    std::string path = replace_ending(dictionary_path, ending, kSpellings);
    if (!path.empty()) return path;
  }
  return dictionary_path + std::string(kSpellings);
}

void Engine::init_per_session(const Config& config) {
  ascii_composer_.load_config(config);
  english_style_key_ = config.english_style;
  ascii_toggle_key_ = config.ascii_toggle;
  punct_toggle_key_ = config.punct_toggle;
  shape_toggle_key_ = config.shape_toggle;
  voice_input_key_ =
      config.voice_enable && !client_handles_voice_key_ ? config.voice_input : KeyboardShortcut{};
  english_word_mode = config.english.word_mode;
  setup_.pinyin_style = config.pinyin_style;
  VexaRerank::instance().preload(config);
}

QueryDeadline Engine::key_deadline() const {
  return query_deadline_ms > 0 ? QueryDeadline::after(std::chrono::milliseconds(query_deadline_ms))
                               : QueryDeadline{};
}

void Engine::rebuild_pipeline(InputMode mode, bool force) {
  if (!setup_.runtime) return;
  const EngineRuntimeState& state = *setup_.runtime;
  if (!state.wubi_dict) mode = InputMode::pinyin;
  if (!force && mode == setup_.input_mode) return;

  reset_composition_state();
  english_word_.end();
  setup_.input_mode = mode;
  context_.set_ime_scheme(TypingSetup::scheme_for_mode(mode));
  std::unique_ptr<ITranslator> translator;
  if (mode == InputMode::wubi) {
    auto wubi = std::make_unique<WubiTranslator>();
    wubi->set_dict(state.wubi_dict.get());
    translator = std::move(wubi);
    processor_ = std::make_unique<WubiProcessor>();
  } else {
    const Config::AdvancedConfig& advanced = state.config.advanced;
    PinyinProcessorOptions options;
    options.shuangpin = setup_.types_shuangpin();
    options.aux_enabled =
        parse_aux_scheme(advanced.aux_code_scheme, &options.aux_scheme) && advanced.aux_code;
    options.aux_lead_key = aux_lead_vk(advanced.aux_code_key);
    options.aux_scheme_name = advanced.aux_code_scheme;

    auto pinyin = std::make_unique<PinyinTranslator>();
    pinyin->set_dict(state.pinyin_dict.get());
    pinyin->bind_pinyin(setup_.pinyin(), state.query_policy);
    pinyin->set_typo_threshold(state.config.typo_composer_weight);
    if (options.shuangpin) {
      pinyin->set_shuangpin_bridge(state.full_pinyin, state.query_policy);
    }
    translator = std::move(pinyin);
    processor_ = std::make_unique<PinyinProcessor>(std::move(options));
  }
  translator->set_sentence_composition_enabled(sentence_composition_);
  translator->set_candidate_learning_enabled(state.config.candidate_learning);
  pages_.set_translator(std::move(translator));
}

std::string Engine::composition_reading() const {
  if (setup_.input_mode == InputMode::wubi) return "wubi";
  std::string reading = "pinyin";
  if (const PinyinResourceSet* resources = active_pinyin_resources()) {
    reading += ':' + resources->name() + ':' + std::to_string(static_cast<int>(resources->kind()));
  }
  return reading + ':' + std::to_string(static_cast<int>(setup_.pinyin_style));
}

std::optional<Engine::Held> Engine::hold_composition() const {
  const CompositionState& composition = context_.composition;
  Held held{composition,    {}, false, context_.translation.page, context_.translation.highlight,
            context_.origin};
  if (composition.input.empty() || composition.cursor > composition.input.size()) {
    return std::nullopt;
  }
  if (english_word_.active()) {
    held.english = composition.scheme == CompositionScheme::english && !context_.origin &&
                   !ascii_composer_.temporary;
    return held.english ? std::optional(held) : std::nullopt;
  }
  switch (composition.scheme) {
    case CompositionScheme::pinyin:
    case CompositionScheme::wubi:
    case CompositionScheme::english:
      held.reading = composition_reading();
      return held;
    case CompositionScheme::symbol:
    case CompositionScheme::uv:
      return composition.segments.empty() ? std::optional(held) : std::nullopt;
  }
  return std::nullopt;
}

void Engine::restore_composition(Held held, bool same_pipeline) {
  if (held.english) {
    if (same_pipeline && english_word_mode && config()->english.completion_in_ascii &&
        ascii_composer_.ascii_mode) {
      start_english(held.composition.input, held.composition.cursor);
    }
    return;
  }
  const bool same_reading = held.reading.empty() || held.reading == composition_reading();
  if (held.composition.scheme == CompositionScheme::english) {  // text, however pinyin is read
    context_.replace_composition(std::move(held.composition), {});
    context_.commit_source = CommitSource::raw;
    if (same_reading) context_.origin = std::move(held.origin);
    return;
  }
  if (!same_reading) return;

  const QueryDeadline deadline = key_deadline();
  TranslationResult page = translate_composition(held.composition, {.deadline = deadline});
  if (page.status == TranslationStatus::nothing) page = {};
  context_.replace_composition(std::move(held.composition), std::move(page));
  for (int32_t turned = 0; turned < held.page; ++turned) {
    if (!turn_to_next_page(deadline)) return;
  }
  const int count = context_.selectable_candidate_count();
  if (held.highlight >= 0 && count > 0) {
    context_.set_highlighted(std::min(held.highlight, count - 1));
  }
}

bool Engine::apply_runtime_state(std::shared_ptr<const EngineRuntimeState> state) {
  if (!state) return false;
  std::optional<Held> held = hold_composition();
  if (held) {
    const CompositionScheme scheme = held->composition.scheme;
    held->page = 0;
    held->highlight = -1;
    if (context_.origin || ascii_composer_.temporary ||
        (!held->english && scheme != TypingSetup::scheme_for_mode(setup_.input_mode))) {
      held.reset();
    }
  }
  replace_runtime_state(std::move(state), std::move(held), false);
  return true;
}

bool Engine::apply_runtime_state(std::shared_ptr<const EngineRuntimeState> state,
                                 bool keep_composition) {
  if (!keep_composition) return apply_runtime_state(std::move(state));
  if (!state) return false;
  replace_runtime_state(std::move(state), hold_composition(), true);
  return true;
}

// `keep_choices`: what the user switched in this session outlives settings that
// did not change it.
void Engine::replace_runtime_state(std::shared_ptr<const EngineRuntimeState> state,
                                   std::optional<Held> held, bool keep_choices) {
  const InputMode mode = setup_.input_mode;
  const PinyinStyle style = setup_.pinyin_style;
  const bool word_mode = english_word_mode;
  // The translator reads the old dictionaries until it is replaced.
  const std::shared_ptr<const EngineRuntimeState> old =
      std::exchange(setup_.runtime, std::move(state));
  const Config& now = setup_.runtime->config;
  init_per_session(now);
  if (old && keep_choices) {
    if (old->config.pinyin_style == now.pinyin_style) setup_.pinyin_style = style;
    if (old->config.english.word_mode == now.english.word_mode) english_word_mode = word_mode;
  }
  rebuild_pipeline(setup_.input_mode, true);
  if (!held) return;
  if (!old || !now.advanced.aux_code || !same_aux_code(old->config, now)) {
    held->composition.clear_aux();
  }
  restore_composition(std::move(*held), mode == setup_.input_mode && style == setup_.pinyin_style);
}

void Engine::switch_mode(InputMode mode) { rebuild_pipeline(mode, false); }

// What was typed is read anew.
void Engine::set_pinyin_style(PinyinStyle style) {
  if (style != PinyinStyle::shuangpin) style = PinyinStyle::full;
  if (style == setup_.pinyin_style) return;
  setup_.pinyin_style = style;
  if (setup_.input_mode != InputMode::pinyin) return;

  std::string typed;
  if (context_.composition.scheme == CompositionScheme::pinyin && !english_word_.active()) {
    for (const ConvertedSegment& segment : context_.composition.segments) typed += segment.input;
    typed += context_.composition.input;
  }
  rebuild_pipeline(InputMode::pinyin, true);
  if (!setup_.types_shuangpin()) std::erase(typed, ';');
  if (!pages_.translator() ||
      !context_.start_composition(CompositionScheme::pinyin, typed, typed.size())) {
    return;
  }
  TranslationResult page = translate_current_composition(key_deadline());
  if (page.status != TranslationStatus::nothing) context_.update_translation(std::move(page));
}

void Engine::set_sentence_composition_enabled(bool enabled) {
  sentence_composition_ = enabled;
  if (ITranslator* translator = pages_.translator())
    translator->set_sentence_composition_enabled(enabled);
}

void Engine::set_voice_key_from_client(bool client) {
  client_handles_voice_key_ = client;
  if (client) voice_input_key_ = {};
}

void Engine::clear_query_cache() {
  if (ITranslator* translator = pages_.translator()) translator->clear_query_cache();
}

void Engine::reset_composition_state() {
  plugins_.forget();
  later_pages_.clear();
  context_.reset();
  ascii_composer_.finish_temporary_ascii();
}

void Engine::finalize() {
  reset_composition_state();
  held_command_key_ = swallowed_repeat_key_ = 0;
  pages_.set_translator(nullptr);
  processor_.reset();
  setup_.runtime.reset();
}

}  // namespace mivora
