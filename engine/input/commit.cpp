// Choosing candidates, handing out committed text, and learning from it.

#include <algorithm>
#include <utility>

#include "engine/aux/aux_code_table.h"
#include "engine/config/config.h"
#include "engine/dict/dict.h"
#include "engine/input/engine.h"
#include "engine/pages/aux_input.h"
#include "engine/spelling/fuzzy_picks.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/spelling/typo_suppressions.h"
#include "platform/ascii.h"

namespace mivora {
namespace {

constexpr size_t kLongestHint = 63;  // bytes that a client shows

bool is_one_character(const std::string& text, char32_t* character) {
  size_t pos = 0;
  if (text.empty()) return false;
  *character = utf8_code_point_at(text, &pos);
  return pos == text.size();
}

}  // namespace

CandidatePick Engine::pick_of(const std::vector<CandidateEntry>& block, int index) {
  const auto recommended =
      std::find_if(block.begin(), block.end(),
                   [](const CandidateEntry& entry) { return entry.candidate.recommended; });
  CandidatePick pick;
  pick.index = static_cast<uint32_t>(index);
  pick.recommended = block[index].candidate.recommended;
  pick.block_recommended = recommended != block.end();
  pick.plugin_ranked = pick.block_recommended && recommended->candidate.recommended_by_plugin;
  return pick;
}

bool Engine::dispatch_candidate_selection(int index, const QueryDeadline& deadline) {
  const CandidateEntry* entry = context_.candidate_entry(index);
  return entry && dispatch_entry_selection(CandidateEntry(*entry),
                                           pick_of(context_.translation.entries, index), deadline);
}

bool Engine::select_candidate(int index) {
  const CandidateEntry* entry = context_.candidate_entry(index);
  const bool english_word =
      entry && english_active_ && entry->candidate.source == CandidateSource::english;
  if (!dispatch_candidate_selection(index, key_deadline())) return false;
  if (composing()) return true;
  if (english_word) context_.commit_text += english_auto_space();
  apply_commit_learning_plan();
  return true;
}

bool Engine::finalize_selection(const CandidateEntry& entry) {
  if (!context_.commit_entry(entry)) return false;
  skip_next_remember_ =
      entry.candidate.source == CandidateSource::other && !entry.candidate.literal;
  return true;
}

std::optional<CandidateEntry> Engine::candidate_at(int index) {
  if (index < context_.translation.offset) return std::nullopt;
  std::vector<CandidateEntry> found = read_candidates(index, 1);
  if (found.empty()) return std::nullopt;
  return std::move(found.front());
}

ProcessResult Engine::commit_translation(int index, const std::string& text, bool spaced_language) {
  const std::optional<CandidateEntry> entry = candidate_at(index);
  const TextSelectionAction* action = entry ? entry->text_action() : nullptr;
  const std::string input = context_.composition.input;
  if (!action || text.empty() || action->consumed > input.size()) return ProcessResult::accepted;

  const bool english_word = std::exchange(english_active_, false);
  const std::string rest = english_word ? std::string() : input.substr(action->consumed);
  std::string committed = context_.composition.converted_text(context_.spacing) + text;
  if (spaced_language && runtime_state_->config.auto_space && rest.empty()) committed += ' ';

  reset_composition_state();
  context_.close_expanded_panel();
  if (context_.start_composition(scheme_for_mode(input_mode_), rest, rest.size())) {
    TranslationResult page = translate_current_composition(key_deadline());
    if (page.status != TranslationStatus::nothing) context_.update_translation(std::move(page));
  }
  context_.commit_text = std::move(committed);
  context_.commit_source = CommitSource::candidate;
  return ProcessResult::committed;
}

void Engine::apply_commit_learning_plan() {
  const CommitLearningPlan plan = context_.take_commit_learning_plan();
  if (!runtime_state_ || !runtime_state_->config.candidate_learning || private_input_ ||
      (plan.events.empty() && plan.typo_key.empty())) {
    return;
  }
  commit_learning_ = {};
  const std::shared_ptr<Dict>& pinyin = runtime_state_->pinyin_dict;

  if (const std::optional<FuzzyPinyin> fuzzy = fuzzy_pinyin(CompositionScheme::pinyin)) {
    const bool sentence =
        std::any_of(plan.events.begin(), plan.events.end(),
                    [](const auto& event) { return event.candidate.kind == kSentence; });
    for (const CandidatePreferenceLearningEvent& event : plan.events) {
      if (event.learning_store != 1 || event.candidate.source != CandidateSource::pinyin) continue;
      if (sentence && event.candidate.kind != kSentence) continue;
      fuzzy->count_commit(*pinyin->fuzzy_picks(), event.key, event.candidate.syllables);
    }
  }
  for (const CandidatePreferenceLearningEvent& event : plan.events) {
    const std::shared_ptr<Dict> dict = event.learning_store == 1   ? pinyin
                                       : event.learning_store == 2 ? runtime_state_->wubi_dict
                                                                   : nullptr;
    CandidatePreferenceReceipt receipt;
    if (dict && event.candidate.source != CandidateSource::symbol &&
        event.candidate.source != CandidateSource::other &&
        dict->record_candidate_preference(event.candidate, event.key, &receipt)) {
      commit_learning_.receipts.emplace_back(dict, std::move(receipt));
    }
  }
  if (!plan.typo_key.empty() && pinyin->typo_suppressions()->add(plan.typo_key)) {
    commit_learning_.typo_key = plan.typo_key;
  }
  commit_learning_.active =
      !commit_learning_.receipts.empty() || !commit_learning_.typo_key.empty();
}

void Engine::revoke_last_commit_learning() {
  const CommitLearningSession taught = std::exchange(commit_learning_, CommitLearningSession{});
  for (const auto& [dict, receipt] : taught.receipts) dict->revoke_candidate_preference(receipt);
  if (!taught.typo_key.empty() && runtime_state_) {
    runtime_state_->pinyin_dict->typo_suppressions()->remove(taught.typo_key);
  }
}

CommitText Engine::take_commit_text_with_source() {
  CommitText commit{std::exchange(context_.commit_text, {}), context_.commit_source};
  remember_commit(commit.text);
  if (composing()) {
    context_.commit_source = CommitSource::plain;
  } else {
    reset_composition_state();
  }
  return commit;
}

std::string Engine::get_commit_text() {
  std::string text = std::move(context_.commit_text);
  reset_composition_state();
  remember_commit(text);
  return text;
}

CommitText Engine::commit_composition_with_source() {
  CommitText commit = context_.commit_with_source(nullptr);
  remember_commit(commit.text);
  apply_commit_learning_plan();
  ascii_composer_.finish_temporary_ascii();
  return commit;
}

std::string Engine::commit_raw_composition() {
  if (!context_.finalize_raw(CommitSource::raw)) return {};
  apply_commit_learning_plan();
  return get_commit_text();
}

void Engine::clear() {
  reset_composition_state();
  held_command_key_ = swallowed_repeat_key_ = 0;
}

void Engine::clear_composition() { clear(); }

std::string Engine::english_auto_space() const {
  return runtime_state_ && runtime_state_->config.english_spaced() ? " " : "";
}

bool Engine::aux_data_ready() const {
  AuxScheme scheme;
  const Config* settings = config();
  if (!settings || !parse_aux_scheme(settings->advanced.aux_code_scheme, &scheme)) return false;
  const std::shared_ptr<const AuxCodeTable> table = AuxCodeTable::shared();
  return table && table->ready_for(settings->advanced.aux_code_scheme);
}

std::string Engine::typed_aux_code() const {
  const CompositionState& composition = context_.composition;
  size_t split = 0;
  if (!config() || !effective_aux_constraint(*config(), composition, &split).active) return {};
  return composition.aux_active ? composition.aux_letters : composition.input.substr(split);
}

size_t Engine::typed_aux_input_bytes() const {
  return context_.composition.aux_active ? 0 : typed_aux_code().size();
}

std::vector<std::string> Engine::shown_hints(const std::vector<CandidateEntry>& entries) const {
  std::vector<std::string> hints;
  hints.reserve(entries.size());
  for (const CandidateEntry& entry : entries) hints.push_back(entry.comment);

  const std::string typed = typed_aux_code();
  const Config* settings = config();
  const bool show = settings && settings->advanced.aux_code && settings->advanced.aux_code_show &&
                    context_.composition.scheme == CompositionScheme::pinyin;
  if ((typed.empty() && !show) || !aux_data_ready()) return hints;
  AuxScheme scheme = AuxScheme::components;
  AuxMatchMode mode = AuxMatchMode::last;
  parse_aux_scheme(settings->advanced.aux_code_scheme, &scheme);
  parse_aux_match_mode(settings->advanced.aux_code_match, &mode);
  const std::shared_ptr<const AuxCodeTable> table = AuxCodeTable::shared();
  const std::string letters = kolva::platform::ascii_lower(typed);

  for (size_t i = 0; i < entries.size(); ++i) {
    const Candidate& candidate = entries[i].candidate;
    if (candidate.literal) continue;
    if (!typed.empty() && table->match(candidate.text, letters, scheme, mode).matched) {
      hints[i] = aux_code_hint_with(hints[i], typed);
      continue;
    }
    char32_t character = 0;
    if (!show || !is_one_character(candidate.text, &character) || character < 0x80) continue;
    const std::vector<std::string_view> codes = table->codes(character, scheme);
    if (codes.empty()) continue;
    std::string hint(codes.front());
    if (!hints[i].empty()) hint += " · " + hints[i];
    if (hint.size() <= kLongestHint) hints[i] = std::move(hint);
  }
  return hints;
}

}  // namespace mivora
