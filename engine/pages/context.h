#pragma once

// The input context of one session: its composition, the pages shown so far with
// their highlight, requests that a processor leaves for the key road, and the
// text waiting to be committed.
//
// Owned by one Engine and used under the session's lock.

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/candidates/text_edges.h"
#include "engine/candidates/translation.h"
#include "engine/composition/commit_learning_plan.h"
#include "engine/composition/composition.h"
#include "engine/pages/expanded_grid.h"
#include "formats/key_event.h"

namespace mivora {

// What a tap of a modifier key or Caps Lock does.
enum class SwitchAction : int32_t {
  none = 0,
  inline_ascii = 1,
  code = 2,
  clear = 3,
  set_ascii_mode = 4,
  unset_ascii_mode = 5,
  candidate = 6,
  append = 7,
  // Carried out by the engine:
  toggle_style = 8,
  toggle_punct = 9,
  toggle_shape = 10,
  toggle_voice = 11,
};

enum class CommitSource : int32_t {
  plain = 0,      // the only text that output forms may still change
  candidate = 1,  // a chosen candidate
  raw = 2,        // the input as typed
  direct = 3,     // characters that the key road commits itself
};

struct CommitText {
  std::string text;
  CommitSource source = CommitSource::plain;
};

struct PageHistoryEntry {
  TranslationResult page;
  int32_t shown = 0;
};

struct CandidateNavigation {
  bool forward = false;
  bool keep_position = false;  // back onto the last entry shown
};

// The composition as it was before inline English began.
struct CompositionOrigin {
  CompositionScheme scheme = CompositionScheme::pinyin;
  std::string input;
  size_t cursor = 0;
};

class Context {
 public:
  // Pages
  const CandidateEntry* candidate_entry(int index) const;
  const Candidate* candidate(int index) const;
  int selectable_candidate_count() const;
  const CandidateEntry* highlighted_entry() const;  // the grid's cell comes first
  const CandidateEntry* expanded_highlight_cell() const;
  const TranslationResult& first_page_translation() const;
  int first_page_shown(int fallback) const;
  // Identifies the first page as it was shown; later pages and the grid belong to one.
  uint64_t first_page_key(int shown) const;
  std::vector<CandidateEntry> published_candidates(int count) const;
  int aux_error_literal_index() const;

  void update_candidates(CandidatePage&& page);
  void update_translation(TranslationResult&& page);
  bool apply_next_page(TranslationResult&& next, int shown);
  bool apply_previous_page(bool keep_position);
  void replace_candidate_sequence(TranslationResult&& page);
  void replace_composition(CompositionState&& state, TranslationResult&& page);
  void update_current_extent(CandidateExtent extent, bool complete);
  void clear_translation();
  void reset_pagination();
  void reset();

  // Highlight, and requests that the key road takes after a processor ran
  void set_highlighted(int index);
  void move_to_next_candidate();
  void move_to_previous_candidate();
  void cycle_highlight(bool backward);
  bool request_candidate_selection(int index);
  std::optional<int32_t> take_requested_candidate_selection();
  void request_next_page();
  void request_previous_page(bool keep_position);
  std::optional<CandidateNavigation> take_candidate_navigation();

  // Editing
  bool set_preedit(std::string text);
  bool insert_preedit(char c) { return composition.insert(c); }
  bool erase_preedit_before_cursor() { return composition.erase_before_cursor(); }
  bool erase_preedit_at_cursor() { return composition.erase_at_cursor(); }
  bool move_preedit_cursor_left() { return composition.move_cursor_left(); }
  bool move_preedit_cursor_right() { return composition.move_cursor_right(); }
  bool move_preedit_cursor_home() { return composition.move_cursor_home(); }
  bool move_preedit_cursor_end() { return composition.move_cursor_end(); }
  bool edit_preedit(const KeyEvent& key);
  void clear_preedit();

  bool set_ime_scheme(CompositionScheme scheme);
  bool start_composition(CompositionScheme scheme, std::string input, size_t cursor);
  bool enter_inline_ascii(bool remember);
  bool restore_composition_origin();

  // Commits: each leaves the text in `commit_text`, or returns it
  bool commit_candidate(int index);
  bool commit_entry(const CandidateEntry& entry);
  bool commit_selection(const TextSelectionAction& action);
  bool finalize_raw(CommitSource source);
  CommitLearningPlan raw_learning_plan() const;
  std::string commit() { return commit_with_source(nullptr).text; }
  CommitText commit_with_source(const CandidateEntry* entry);
  CommitLearningPlan take_commit_learning_plan();
  void note_commit(const std::string& text);

  // Values that the key road refreshes before a key
  int32_t visible_count = 0;                       // candidates that the window shows; 0: no limit
  SwitchAction caps_binding = SwitchAction::none;  // what Caps Lock does
  char page_up_key = 0;
  char page_down_key = 0;
  bool expand_on_down = false;
  char last_ascii_key = 0;  // the last that the client received

  std::string commit_text;
  CommitSource commit_source = CommitSource::plain;
  CommitLearningPlan learning_plan;

  CompositionState composition;
  CompositionScheme ime_scheme = CompositionScheme::pinyin;  // pinyin or wubi
  TranslationResult translation;
  std::vector<PageHistoryEntry> page_history;
  int32_t pending_highlight = 0;  // from 1; 0 for none
  std::optional<int32_t> requested_selection;
  std::optional<CandidateNavigation> navigation;
  uint64_t page_sequence = 0;  // rises whenever the pages shown so far count no more
  ExpandedGrid grid;
  std::optional<CompositionOrigin> origin;
  WordSpacing spacing;
  std::string typo_input;  // the input for which a page offered corrections

  // Which mark comes next for keys that alternate. Lives as long as the context.
  std::unordered_map<std::string, bool> punctuation_pair_open;
  std::unordered_map<std::string, uint32_t> punctuation_alternative;

 private:
  void install(TranslationResult&& page);
  void finish_commit(CommitSource source);
};

}  // namespace mivora
