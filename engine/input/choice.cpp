// Choosing a candidate, wherever it was shown, and what follows from it.

#include <algorithm>
#include <utility>

#include "engine/composition/composition_presentation.h"
#include "engine/config/config.h"
#include "engine/input/engine.h"

namespace mivora {

// Reads block[index] unchecked, so the caller has to know that the index is in the block.
CandidatePick Engine::pick_of(const std::vector<CandidateEntry>& block, int index) {
  const auto recommended =
      std::find_if(block.begin(), block.end(),
                   [](const CandidateEntry& entry) { return entry.candidate.recommended; });
  CandidatePick pick;
  pick.index = static_cast<uint32_t>(index);
  pick.recommended = block[index].candidate.recommended;
  pick.block_recommended = recommended != block.end();
  // The test on the left guards the iterator, which may stand at the end of the block.
  pick.plugin_ranked = pick.block_recommended && recommended->candidate.recommended_by_plugin;
  return pick;
}

bool Engine::dispatch_candidate_selection(int index, const QueryDeadline& deadline) {
  const CandidateEntry* entry = context_.candidate_entry(index);
  // The entry is copied because a selection can replace the page that the pointer leads into. A
  // null entry stops the expression before pick_of uses the index.
  return entry && dispatch_entry_selection(CandidateEntry(*entry),
                                           pick_of(context_.translation.entries, index), deadline);
}

bool Engine::select_candidate(int index) {
  const CandidateEntry* entry = context_.candidate_entry(index);
  // Worked out before the dispatch, after which neither the entry nor the English word need exist
  // any more.
  const bool english_word =
      entry && english_word_.active() && entry->candidate.source == CandidateSource::english;
  if (!dispatch_candidate_selection(index, key_deadline())) return false;
  // Part of the input is still open, so there is no finished commit to add a space to or to learn
  // from.
  if (composing()) return true;
  if (english_word) context_.commit_text += english_auto_space();
  apply_commit_learning_plan();
  return true;
}

bool Engine::finalize_selection(const CandidateEntry& entry) {
  if (!context_.commit_entry(entry)) return false;
  // The flag is true for an entry from source other that is not literal; such text is not to be
  // remembered.
  memory_.skip_next_commit(entry.candidate.source == CandidateSource::other &&
                           !entry.candidate.literal);
  return true;
}

std::optional<CandidateEntry> Engine::candidate_at(int index) {
  // The index counts through the whole list, and what lies before the current page is not read
  // again.
  if (index < context_.translation.offset) return std::nullopt;
  std::vector<CandidateEntry> found = read_candidates(index, 1);
  if (found.empty()) return std::nullopt;
  return std::move(found.front());
}

ProcessResult Engine::commit_translation(int index, const std::string& text, bool spaced_language) {
  const std::optional<CandidateEntry> entry = candidate_at(index);
  const TextSelectionAction* action = entry ? entry->text_action() : nullptr;
  const std::string input = context_.composition.input;
  // A consumed length beyond the input would make substr throw. Here the result is accepted, and
  // nothing has changed.
  if (!action || text.empty() || action->consumed > input.size()) return ProcessResult::accepted;

  // Has to be read before end(), which closes the word.
  const bool english_word = english_word_.active();
  english_word_.end();
  // An English word uses up the whole input. Otherwise the unread part goes on: "nihao" with 2
  // consumed leaves "hao".
  const std::string rest = english_word ? std::string() : input.substr(action->consumed);
  // The segments converted so far are collected now, since the reset below takes the composition
  // away.
  std::string committed = context_.composition.converted_text(context_.spacing) + text;
  // The space waits until nothing is left to translate.
  if (spaced_language && config()->auto_space && rest.empty()) committed += ' ';

  reset_composition_state();
  context_.grid.close();
  // The rest is opened as a new composition with the caret at its end, and gets a page of its own.
  if (context_.start_composition(TypingSetup::scheme_for_mode(setup_.input_mode), rest,
                                 rest.size())) {
    TranslationResult page = translate_current_composition(key_deadline());
    if (page.status != TranslationStatus::nothing) context_.update_translation(std::move(page));
  }
  // Stored last, so that neither the reset nor the new composition can disturb the text to be
  // handed out.
  context_.commit_text = std::move(committed);
  context_.commit_source = CommitSource::candidate;
  return ProcessResult::committed;
}

bool Engine::dispatch_entry_selection(const CandidateEntry& entry, const CandidatePick& pick,
                                      const QueryDeadline& deadline) {
  pending_pick = pick;
  const TextSelectionAction* action = entry.text_action();
  if (!action) {
    // An entry without a text action has to hold a ReplaceActiveInputAction, or std::get throws.
    return replace_active_input(std::get<ReplaceActiveInputAction>(entry.action), deadline);
  }
  // Of "nihao", 5 consumed commits the entry; 2 confirms a prefix and composing goes on.
  if (action->consumed == context_.composition.input.size()) return finalize_selection(entry);
  // Changed as a copy: if the prefix is refused or no page is found, the context keeps its
  // composition.
  CompositionState rest = context_.composition;
  return rest.confirm_prefix(*action) && adopt_composition(std::move(rest), deadline);
}

bool Engine::replace_active_input(const ReplaceActiveInputAction& action,
                                  const QueryDeadline& deadline) {
  CompositionState replaced = context_.composition;
  return replaced.replace_active_input(action) && adopt_composition(std::move(replaced), deadline);
}

// Changes nothing when there is no page for the composition or no client could show it.
bool Engine::adopt_composition(CompositionState&& state, const QueryDeadline& deadline) {
  // Both tests read the state and so come before the move. The state and its page then go in
  // together, so that the candidates on show belong to the composition.
  TranslationResult page = translate_composition(state, {.deadline = deadline});
  if (page.status == TranslationStatus::nothing ||
      !derive_composition_presentation(state).fits_transport()) {
    return false;
  }
  context_.replace_composition(std::move(state), std::move(page));
  return true;
}

}  // namespace mivora
