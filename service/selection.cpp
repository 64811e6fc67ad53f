// Choices by mouse or number, changes of focus, and candidates that changed in the
// background.

#include <algorithm>
#include <utility>

#include "engine/input/output_composer.h"
#include "service/glosses.h"
#include "service/session_entry.h"
#include "service/session_manager.h"

namespace mivora {
namespace {

constexpr int32_t kMostRankRefreshes = 4;  // after one key

ProcessKeyResult shown(SessionEntry& entry, ProcessResult outcome, IPCStatus status) {
  ProcessKeyResult result;
  result.status = status;
  result.result = outcome;
  fill_session_presentation(entry, result);
  return result;
}

void take_commit(SessionEntry& entry, const CommitText& commit, ProcessKeyResult& result) {
  result.result = ProcessResult::committed;
  result.commit_text =
      OutputComposer::transform(commit.text, plain_output_options(entry), commit.source);
}

// The grid has room for the glosses of the highlighted row.
void add_row_glosses(SessionEntry& entry, ExpandedCandidateView& view) {
  const size_t cells = std::min(view.candidates.size(), view.places.size());
  const int64_t highlighted = int64_t{view.highlighted} - view.first_index;
  if (highlighted < 0 || static_cast<size_t>(highlighted) >= cells) return;
  const int32_t row = view.places[static_cast<size_t>(highlighted)].row;
  if (row < 0) return;
  CandidateGlosses glosses(entry);
  for (size_t i = 0; i < cells; ++i) {
    if (view.places[i].row == row) view.candidates[i].gloss = glosses.of(view.candidates[i]);
  }
  // Once for each state of the grid, however often it is drawn.
  if (glosses.can_ask() && std::exchange(entry.translated_view, view.revision) != view.revision) {
    glosses.ask();
  }
}

}  // namespace

void SessionManager::align_and_advance(SessionEntry& entry) {
  const CandidateStateToken before = candidate_state(entry);
  align_session_to_global(entry);
  advance_candidate_revision(entry, before);
}

ProcessKeyResult SessionManager::select_candidate(uint32_t session, int32_t index,
                                                  uint64_t revision, bool global) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return invalid_session_result();
  align_and_advance(*entry);
  if (!global && !entry->composing() && index >= 0 &&
      static_cast<size_t>(index) < entry->next_words.size()) {
    return commit_next_word(session, *entry, static_cast<size_t>(index), false,
                            plain_output_options(*entry));
  }
  if (entry->candidate_revision != 0 && revision != entry->candidate_revision) {
    return shown(*entry, ProcessResult::rejected, IPCStatus::stale_candidates);
  }
  Engine& engine = entry->engine;
  if (engine.context().translation.literal_page && !entry->can(kClientAuxSuffix)) {
    return shown(*entry, ProcessResult::rejected, IPCStatus::ok);
  }

  const CandidateStateToken before = candidate_state(*entry);
  ProcessKeyResult result;
  if (!(global ? engine.select_global(index) : engine.select_candidate(index))) {
    result.status = IPCStatus::failed;
    result.result = ProcessResult::rejected;
  } else if (!entry->composing()) {
    take_commit(*entry, engine.take_commit_text_with_source(), result);
  }
  const std::optional<CandidatePick> pick = std::exchange(engine.pending_pick, std::nullopt);
  if (pick) ExperienceLog::instance().record_pick(*pick);
  advance_candidate_revision(*entry, before);
  fill_session_presentation(*entry, result);
  track_input(*entry, nullptr, true, result, pick);
  schedule_continuation(session, *entry);
  entry->rank_refreshes = 0;
  schedule_plugin_rank(session, *entry);
  return result;
}

ProcessKeyResult SessionManager::commit_composition(uint32_t session) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return invalid_session_result();
  align_and_advance(*entry);
  clear_next_words(*entry);
  const CandidateStateToken before = candidate_state(*entry);
  ProcessKeyResult result;
  const CommitText commit = entry->engine.commit_composition_with_source();
  if (!commit.text.empty()) take_commit(*entry, commit, result);
  advance_candidate_revision(*entry, before);
  fill_session_presentation(*entry, result);
  return result;
}

ProcessKeyResult SessionManager::clear_composition(uint32_t session) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return invalid_session_result();
  clear_next_words(*entry);
  const CandidateStateToken before = candidate_state(*entry);
  entry->engine.clear_composition();
  advance_candidate_revision(*entry, before);
  return shown(*entry, ProcessResult::accepted, IPCStatus::ok);
}

ProcessKeyResult SessionManager::focus_in(uint32_t session) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return invalid_session_result();
  align_and_advance(*entry);
  return shown(*entry, ProcessResult::accepted, IPCStatus::ok);
}

ProcessKeyResult SessionManager::focus_out(uint32_t session) {
  ProcessKeyResult result = clear_composition(session);
  // A new key makes these again, and hundreds of fields may stay open.
  if (const LockedSession entry(lookup_session(session)); entry) entry->engine.release_memory();
  return result;
}

ProcessKeyResult SessionManager::refresh_candidates(uint32_t session) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return invalid_session_result();
  const std::string key = std::exchange(entry->continuation_text, {});
  if (!entry->composing()) {
    if (!entry->next_words.empty()) align_session_to_global(*entry);
    ProcessKeyResult result;
    fill_next_words_presentation(*entry, result);
    if (!result.predicting) {
      result.status = IPCStatus::failed;
      result.result = ProcessResult::rejected;
    }
    return result;
  }
  if (!key.empty()) {
    const CandidateStateToken before = candidate_state(*entry);
    if (entry->engine.refresh_continuation(key)) {
      advance_candidate_revision(*entry, before);
      if (entry->rank_refreshes < kMostRankRefreshes && schedule_plugin_rank(session, *entry)) {
        ++entry->rank_refreshes;
      }
    }
  }
  return shown(*entry, ProcessResult::accepted, IPCStatus::ok);
}

ProcessKeyResult SessionManager::expanded_panel_action(uint32_t session, ExpandedPanelAction action,
                                                       uint32_t visible_count,
                                                       bool expanded_supported) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return invalid_session_result();
  const bool known = action >= ExpandedPanelAction::open && action <= ExpandedPanelAction::previous;
  if (!known || !entry->composing()) {
    return shown(*entry, ProcessResult::rejected, IPCStatus::failed);
  }
  const CandidateStateToken before = candidate_state(*entry);
  entry->engine.expand_on_down_allowed = expanded_supported && entry->can(kClientExpandedPanel);
  entry->engine.expanded_panel_action(action, static_cast<int>(visible_count));
  advance_candidate_revision(*entry, before);
  return shown(*entry, ProcessResult::accepted, IPCStatus::ok);
}

bool SessionManager::expanded_candidate_view(uint32_t session, ExpandedCandidateView* view) {
  const LockedSession entry(lookup_session(session));
  if (!entry || !view) return false;
  *view = entry->engine.expanded_candidate_view();
  view->candidate_revision = entry->candidate_revision;
  if (view->open && glosses_wanted(entry->config())) {
    add_row_glosses(*entry, *view);
  }
  return true;
}

}  // namespace mivora
