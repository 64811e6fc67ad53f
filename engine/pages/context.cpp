#include "engine/pages/context.h"

#include <algorithm>
#include <utility>

#include "engine/pages/paging_admission.h"
#include "platform/fnv1a.h"

namespace mivora {
namespace {

void append_shown(const TranslationResult& page, int count, std::vector<CandidateEntry>* out) {
  const int shown = std::clamp(count, 0, static_cast<int>(page.entries.size()));
  out->insert(out->end(), page.entries.begin(), page.entries.begin() + shown);
}

bool has_correction(const TranslationResult& page) {
  return std::any_of(page.entries.begin(), page.entries.end(), [](const CandidateEntry& entry) {
    const TextSelectionAction* action = entry.text_action();
    return action && !action->corrected_positions.empty();
  });
}

bool is_lower_case_word(const std::string& text) {
  return !text.empty() &&
         std::all_of(text.begin(), text.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

}  // namespace

// Pages

const CandidateEntry* Context::candidate_entry(int index) const {
  return index >= 0 && index < static_cast<int>(translation.entries.size())
             ? &translation.entries[index]
             : nullptr;
}

const Candidate* Context::candidate(int index) const {
  const CandidateEntry* entry = candidate_entry(index);
  return entry ? &entry->candidate : nullptr;
}

int Context::selectable_candidate_count() const {
  const int count = static_cast<int>(translation.entries.size());
  return visible_count > 0 ? std::min<int>(visible_count, count) : count;
}

const CandidateEntry* Context::expanded_highlight_cell() const {
  const ExpandedGrid::Page& page = grid.page();
  const bool current = composition.is_composing() &&
                       composition.revision == page.composition_revision &&
                       composition.cursor == page.caret && translation.offset == page.offset;
  return current ? grid.highlighted_cell() : nullptr;
}

const CandidateEntry* Context::highlighted_entry() const {
  const CandidateEntry* cell = expanded_highlight_cell();
  return cell ? cell : candidate_entry(translation.highlight);
}

const TranslationResult& Context::first_page_translation() const {
  return page_history.empty() ? translation : page_history.front().page;
}

int Context::first_page_shown(int fallback) const {
  return page_history.empty() ? fallback : page_history.front().shown;
}

uint64_t Context::first_page_key(int shown) const {
  const TranslationResult& first = first_page_translation();
  uint64_t key = kolva::platform::kFnv1aBasis;
  const auto add = [&key](std::string part) {
    key = kolva::platform::fnv1a64(part += '\xff', key);
  };
  for (const CandidateEntry& entry : first.entries) add(paging_identity(entry));
  add("|");
  for (const CandidateEntry& entry : first.later_entries) add(paging_identity(entry));
  add(std::to_string(first_page_shown(shown)));
  return key;
}

std::vector<CandidateEntry> Context::published_candidates(int count) const {
  std::vector<CandidateEntry> published;
  for (const PageHistoryEntry& former : page_history) {
    append_shown(former.page, former.shown, &published);
  }
  append_shown(translation, count, &published);
  return published;
}

int Context::aux_error_literal_index() const {
  if (!translation.literal_page) return -1;
  for (int i = 0; i < selectable_candidate_count(); ++i) {
    if (translation.entries[i].candidate.literal) return i;
  }
  return -1;
}

void Context::install(TranslationResult&& page) {
  const int wanted = std::exchange(pending_highlight, 0);
  translation = std::move(page);
  if (has_correction(translation)) typo_input = composition.input;

  int32_t& highlight = translation.highlight;
  const int count = static_cast<int>(translation.entries.size());
  if (count == 0 || translation.literal_page) {
    highlight = -1;
  } else if (wanted >= 1) {
    highlight = std::min(wanted, count) - 1;
  } else if (highlight < 0 || highlight >= selectable_candidate_count()) {
    highlight = 0;
  }
}

void Context::update_candidates(CandidatePage&& page) {
  update_translation(make_translation_result(std::move(page), composition.input.size()));
}

void Context::update_translation(TranslationResult&& page) { install(std::move(page)); }

bool Context::apply_next_page(TranslationResult&& next, int shown) {
  if (shown < 1 || next.entries.empty() || next.page != translation.page + 1 ||
      next.offset != translation.offset + shown) {
    return false;
  }
  page_history.push_back({std::move(translation), shown});
  install(std::move(next));
  return true;
}

bool Context::apply_previous_page(bool keep_position) {
  if (page_history.empty()) return false;
  PageHistoryEntry former = std::move(page_history.back());
  page_history.pop_back();
  pending_highlight = keep_position ? former.shown : 0;
  install(std::move(former.page));
  return true;
}

void Context::replace_candidate_sequence(TranslationResult&& page) {
  page_history.clear();
  ++page_sequence;
  visible_count = 0;
  install(std::move(page));
}

void Context::replace_composition(CompositionState&& state, TranslationResult&& page) {
  composition = std::move(state);
  navigation.reset();
  pending_highlight = 0;
  replace_candidate_sequence(std::move(page));
}

void Context::update_current_extent(CandidateExtent extent, bool complete) {
  const int32_t known = extent.state == ExtentState::exhausted
                            ? translation.offset + static_cast<int32_t>(translation.entries.size())
                            : translation.extent.known_count;
  translation.extent = {std::max(extent.known_count, known), extent.state};
  translation.extent_complete = complete;
}

void Context::clear_translation() {
  translation = {};
  navigation.reset();
}

void Context::reset_pagination() {
  translation.page = 0;
  translation.offset = 0;
  visible_count = 0;
  page_history.clear();
  ++page_sequence;
  pending_highlight = 0;
  navigation.reset();
}

void Context::reset() {
  clear_preedit();
  commit_text.clear();
  clear_translation();
  reset_pagination();
  commit_source = CommitSource::plain;
  learning_plan = {};
  requested_selection.reset();
  typo_input.clear();
}

// Highlight and requests

void Context::set_highlighted(int index) {
  if (translation.literal_page || index < 0 || index >= selectable_candidate_count()) return;
  translation.highlight = index;
}

void Context::move_to_next_candidate() {
  const int count = selectable_candidate_count();
  if (count < 1 || translation.literal_page) return;
  if (translation.highlight < count - 1) {
    ++translation.highlight;
  } else {
    request_next_page();
  }
}

void Context::move_to_previous_candidate() {
  if (selectable_candidate_count() < 1 || translation.literal_page) return;
  if (translation.highlight > 0) {
    --translation.highlight;
  } else {
    request_previous_page(true);
  }
}

void Context::cycle_highlight(bool backward) {
  const int count = selectable_candidate_count();
  if (count < 1 || translation.literal_page) return;
  int32_t& highlight = translation.highlight;
  if (highlight < 0 || highlight >= count) {
    highlight = backward ? count - 1 : 0;
  } else {
    highlight = (highlight + (backward ? count - 1 : 1)) % count;
  }
}

bool Context::request_candidate_selection(int index) {
  if (index < 0 || index >= selectable_candidate_count()) return false;
  requested_selection = index;
  return true;
}

std::optional<int32_t> Context::take_requested_candidate_selection() {
  return std::exchange(requested_selection, std::nullopt);
}

void Context::request_next_page() {
  if (selectable_candidate_count() >= 1) navigation = CandidateNavigation{true, false};
}

void Context::request_previous_page(bool keep_position) {
  if (!page_history.empty()) navigation = CandidateNavigation{false, keep_position};
}

std::optional<CandidateNavigation> Context::take_candidate_navigation() {
  return std::exchange(navigation, std::nullopt);
}

// Editing

bool Context::set_preedit(std::string text) {
  const size_t end = text.size();
  return composition.set_active_input(std::move(text), end);
}

bool Context::edit_preedit(const KeyEvent& key) {
  if (key.key_up || key.modifiers & (kControlModifier | kAltModifier) ||
      !composition.is_composing()) {
    return false;
  }
  switch (key.vk) {
    case kVkBack:
      erase_preedit_before_cursor();
      break;
    case kVkEnd:
      move_preedit_cursor_end();
      break;
    case kVkHome:
      move_preedit_cursor_home();
      break;
    case kVkLeft:
      move_preedit_cursor_left();
      break;
    case kVkRight:
      move_preedit_cursor_right();
      break;
    case kVkDelete:
      erase_preedit_at_cursor();
      break;
    default:
      return false;
  }
  if (!composition.is_composing()) clear_translation();
  return true;
}

void Context::clear_preedit() {
  composition.cancel();
  composition.set_scheme(ime_scheme);
  origin.reset();
}

bool Context::set_ime_scheme(CompositionScheme scheme) {
  if (scheme != CompositionScheme::pinyin && scheme != CompositionScheme::wubi) return false;
  composition.set_scheme(scheme);
  ime_scheme = scheme;
  return true;
}

bool Context::start_composition(CompositionScheme scheme, std::string input, size_t cursor) {
  if (input.empty() || cursor > input.size()) return false;
  const char lead = input.front();
  if (scheme == CompositionScheme::uv && (cursor < 1 || (lead != 'u' && lead != 'v'))) return false;
  if (scheme == CompositionScheme::symbol && (cursor < 1 || lead != '/')) return false;

  CompositionState started = composition;
  started.cancel();
  started.set_scheme(scheme);
  if (!started.set_active_input(std::move(input), cursor)) return false;
  composition = std::move(started);
  if (scheme == CompositionScheme::pinyin || scheme == CompositionScheme::wubi) ime_scheme = scheme;
  origin.reset();
  commit_source = scheme == CompositionScheme::english ? CommitSource::raw : CommitSource::plain;
  return true;
}

bool Context::enter_inline_ascii(bool remember) {
  if (!composition.is_composing() || composition.scheme == CompositionScheme::english) return false;
  origin.reset();
  if (remember) {
    origin = CompositionOrigin{composition.scheme, composition.input, composition.cursor};
  }
  if (composition.aux_active && !composition.aux_to_text()) composition.drop_aux();
  composition.set_scheme(CompositionScheme::english);
  commit_source = CommitSource::raw;
  return true;
}

bool Context::restore_composition_origin() {
  if (composition.scheme != CompositionScheme::english || !origin) return false;
  size_t cursor = composition.cursor;
  if (composition.input == origin->input) {
    cursor = std::min(composition.input.size(), origin->cursor);
  } else if (origin->scheme == CompositionScheme::symbol ||
             origin->scheme == CompositionScheme::uv || !is_lower_case_word(composition.input)) {
    return false;
  }
  composition.set_scheme(origin->scheme);
  origin.reset();
  if (!composition.set_active_input(composition.input, cursor)) return false;
  commit_source = CommitSource::plain;
  return true;
}

// Commits

void Context::finish_commit(CommitSource source) {
  composition.set_scheme(ime_scheme);
  commit_source = source;
  clear_translation();
  origin.reset();
}

bool Context::commit_candidate(int index) {
  const CandidateEntry* entry = candidate_entry(index);
  return entry && commit_entry(*entry);
}

bool Context::commit_entry(const CandidateEntry& entry) {
  const TextSelectionAction* action = entry.text_action();
  if (!action || action->consumed != composition.input.size()) return false;
  CommitLearningPlan plan = make_candidate_learning_plan(composition, *action);
  if (!composition.finalize_candidate(*action, commit_text, spacing)) return false;
  finish_commit(CommitSource::candidate);
  learning_plan = std::move(plan);
  return true;
}

bool Context::commit_selection(const TextSelectionAction& action) {
  if (!composition.finalize_candidate(action, commit_text, spacing)) return false;
  finish_commit(CommitSource::candidate);
  return true;
}

bool Context::finalize_raw(CommitSource source) {
  CommitLearningPlan plan = raw_learning_plan();
  if (!composition.finalize_raw(commit_text, spacing)) return false;
  finish_commit(source);
  learning_plan = std::move(plan);
  return true;
}

CommitLearningPlan Context::raw_learning_plan() const {
  CommitLearningPlan plan = make_raw_learning_plan(composition);
  if (!typo_input.empty() && typo_input == composition.input) plan.typo_key = typo_input;
  return plan;
}

CommitText Context::commit_with_source(const CandidateEntry* entry) {
  CommitText commit;
  if (!commit_text.empty()) {
    commit = {std::exchange(commit_text, {}), commit_source};
  } else {
    CommitLearningPlan plan;
    bool committed = false;
    if (!entry) entry = highlighted_entry();
    const TextSelectionAction* action = entry ? entry->text_action() : nullptr;
    if (action && !translation.literal_page) {
      if (action->consumed == composition.input.size()) {
        plan = make_candidate_learning_plan(composition, *action);
        committed = composition.finalize_candidate(*action, commit.text, spacing);
      } else {
        CompositionState rest = composition;
        plan = make_partial_raw_learning_plan(composition, *action);
        committed = rest.confirm_prefix(*action) && rest.finalize_raw(commit.text, spacing);
        if (committed) composition = std::move(rest);
      }
      commit.source = CommitSource::candidate;
    }
    if (!committed) {
      const bool as_typed =
          translation.literal_page || composition.scheme == CompositionScheme::english;
      plan = raw_learning_plan();
      if (!composition.finalize_raw(commit.text, spacing)) return {{}, commit_source};
      commit.source = as_typed ? CommitSource::raw : CommitSource::plain;
    }
    learning_plan = std::move(plan);
  }

  if (!composition.is_composing()) composition.set_scheme(ime_scheme);
  clear_translation();
  reset_pagination();
  grid.close();
  commit_source = CommitSource::plain;
  origin.reset();
  return commit;
}

CommitLearningPlan Context::take_commit_learning_plan() {
  return std::exchange(learning_plan, CommitLearningPlan{});
}

void Context::note_commit(const std::string& text) {
  if (text.empty()) return;
  // English that is still being typed was too long for one commit: no gap in it.
  const bool goes_on =
      composition.is_composing() && composition.scheme == CompositionScheme::english;
  spacing.edge = goes_on ? TextEdge{} : last_edge(text, true);
}

}  // namespace mivora
