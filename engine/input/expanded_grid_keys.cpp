// Opening the grid of later candidates, moving in it, and choosing one of its cells.

#include <algorithm>
#include <iterator>
#include <utility>

#include "engine/config/config.h"
#include "engine/input/key_press.h"
#include "engine/pages/shape_code_hints.h"

namespace mivora {

// Lays out the candidates after the current page as rows of a grid, and moves through and chooses
// them by key or by a direct action. Before acting, handle_expanded_key and expanded_panel_action
// ask expanded_panel_current whether the open grid still belongs to the page it was opened on, and
// close it if not. Moves go through follow_grid, which keeps the page's own highlight in step.
// Choices meet in select_global, which sends them either to the page or to the later cells. Grid
// indexes count from the start of the candidate list, not from the page.
bool Engine::expand_allowed() const {
  return expand_on_down_allowed && config() && config()->style_layout == "horizontal" &&
         config()->expand_on_down;
}

ExpandedGrid::Page Engine::grid_page(int shown) const {
  // Together these values identify the page that a grid belongs to. expanded_panel_current builds
  // them afresh, so a change of revision, cursor, leading key or offset makes an open grid stale.
  return {context_.composition.revision, context_.composition.cursor,
          context_.first_page_key(shown), context_.translation.offset, shown};
}

bool Engine::expanded_panel_current() const {
  const ExpandedGrid& grid = context_.grid;
  // The page is rebuilt with the grid's own shown count, so that field cannot cause a mismatch.
  return grid.is_open() && context_.expand_on_down && composing() && !english_word_.active() &&
         grid.page() == grid_page(grid.page().shown);
}

bool Engine::can_expand() const {
  const TranslationResult& page = context_.translation;
  const int shown = context_.selectable_candidate_count();
  if (!context_.expand_on_down || !config() || !composing() || english_word_.active() ||
      !setup_.method_for(context_.composition.scheme).candidate_pages || page.literal_page ||
      shown < 1) {
    return false;
  }
  // Entries held beyond the shown ones are enough: 9 entries with 5 shown open the grid without
  // asking later_pages_. Otherwise the question is about the first index after the shown ones.
  return std::ssize(page.entries) > shown || later_pages_.may_have_more(shown, page.offset + shown);
}

ExpandedGrid::Reader Engine::grid_reader() {
  return [this](int start, int count, bool* ended) {
    std::vector<CandidateEntry> cells = read_candidates(start, count, ended);
    std::vector<std::string> hints = shown_hints(cells);
    // The hint replaces the comment that the entry came with, so shown_hints must give one hint
    // for each cell, in the same order.
    for (size_t i = 0; i < cells.size(); ++i) cells[i].comment = std::move(hints[i]);
    return cells;
  };
}

bool Engine::open_expanded_panel() {
  if (!can_expand()) return false;
  const ExpandedGrid::Page page = grid_page(context_.selectable_candidate_count());
  // can_expand has already refused a null config, so it can be dereferenced here.
  return follow_grid(context_.grid.open(page, config()->page_size, grid_reader()));
}

// The first row is the page itself, whose highlight goes along.
bool Engine::follow_grid(bool moved) {
  const ExpandedGrid& grid = context_.grid;
  if (moved && grid.highlighted() < grid.first_index()) {
    // The page counts its highlight from its own start, the grid from that of the list: with
    // offset 10, cell 12 is place 2 on the page.
    context_.set_highlighted(grid.highlighted() - grid.page().offset);
  }
  return moved;
}

Engine::Step Engine::handle_expanded_key(const KeyEvent& key) {
  // Releases and modifiers leave the grid alone, so letting go of the Down key that opened it does
  // not close it.
  if (key.key_up || is_modifier_key(key.vk)) return {};
  const bool plain = !(key.modifiers & kAnyModifier);
  ExpandedGrid& grid = context_.grid;
  if (!expanded_panel_current()) {
    grid.close();
    const bool opened = key.vk == kVkDown && plain && open_expanded_panel();
    return opened ? Step(ProcessResult::accepted) : Step();
  }

  const PageKey page = plain || key.vk == kVkPageUp || key.vk == kVkPageDown
                           ? page_key(key, context_)
                           : PageKey::none;
  if (page == PageKey::down || (plain && key.vk == kVkDown)) {
    follow_grid(grid.move_rows(1, grid_reader()));
    return ProcessResult::accepted;
  }
  if (page == PageKey::up || (plain && key.vk == kVkUp)) {
    // In the top row Up closes the grid, while a paging key is taken without effect.
    if (grid.highlighted_row() > 0) {
      follow_grid(grid.move_rows(-1, grid_reader()));
    } else if (key.vk == kVkUp) {
      grid.close();
    }
    return ProcessResult::accepted;
  }
  if (plain && (key.vk == kVkLeft || key.vk == kVkRight)) {
    follow_grid(grid.step(key.vk == kVkLeft ? -1 : 1, grid_reader()));
    return ProcessResult::accepted;
  }
  if (is_cycle_key(key)) {
    follow_grid(grid.step(key.modifiers & kShiftModifier ? -1 : 1, grid_reader()));
    return ProcessResult::accepted;
  }
  if (plain && key.vk == kVkEscape) {
    grid.close();
    return ProcessResult::accepted;
  }

  const bool control = key.modifiers & kControlModifier;
  const int digit = digit_index(key.vk);
  if (digit >= 0 && !(key.modifiers & (kShiftModifier | kAltModifier)) &&
      (!control || learning_number_keys())) {
    // Unswapped, Control with a digit asks for the translation and the digit alone chooses;
    // swapped, the two trade places.
    const bool translates = learning_number_keys() && control != learning_number_keys_swapped();
    const int index = grid.index_in_row(digit);
    if (index >= 0 && grid.highlighted_row() == 0 && index < grid.first_index()) {
      return {};  // the page's own
    }
    if (control || translates) held_command_key_ = key.vk;
    // A digit past the end of the row is still taken, so it goes no further along the key road.
    if (index < 0) return ProcessResult::accepted;
    if (!translates) return choose_expanded(index);
    pending_translation_index = index;
    return ProcessResult::commit_translation;
  }
  if (key.vk == kVkSpace && !(key.modifiers & kCommandModifiers)) {
    if (grid.highlighted() < grid.first_index()) return {};  // the page's highlight is there too
    return choose_expanded(grid.highlighted());
  }

  // The rest of the key road sees the page, but a mark still commits this cell.
  if (const CandidateEntry* cell = context_.expanded_highlight_cell()) expanded_pick_ = *cell;
  // The cell has to be copied before the grid closes. process_key drops the copy once this key is
  // done.
  grid.close();
  return {};
}

ProcessResult Engine::choose_expanded(int index) {
  // A failed choice, or one that leaves something to compose, still counts as taken.
  return select_global(index) && !composing() ? ProcessResult::committed : ProcessResult::accepted;
}

bool Engine::expanded_panel_action(ExpandedPanelAction action, int visible_count) {
  if (visible_count > 0) context_.visible_count = visible_count;
  context_.expand_on_down = expand_allowed();
  ExpandedGrid& grid = context_.grid;
  // A stale grid is closed before the action, so a close action that finds one returns false.
  if (!expanded_panel_current()) grid.close();
  switch (action) {
    case ExpandedPanelAction::open:
      return open_expanded_panel();
    case ExpandedPanelAction::close: {
      const bool open = grid.is_open();
      grid.close();
      return open;
    }
    case ExpandedPanelAction::next:
      return follow_grid(grid.step(1, grid_reader()));
    case ExpandedPanelAction::previous:
      return follow_grid(grid.step(-1, grid_reader()));
  }
  return false;
}

bool Engine::select_global(int index) {
  ExpandedGrid& grid = context_.grid;
  if (!expanded_panel_current()) grid.close();
  const int place = index - context_.translation.offset;
  // An open grid keeps the shown count it was opened with, so the border between page and later
  // cells stays where the first row ends.
  const int shown = grid.is_open() ? grid.page().shown : context_.selectable_candidate_count();
  const bool on_page = place >= 0 && place < shown;
  if (!(on_page ? select_candidate(place) : select_grid_candidate(index))) return false;
  grid.close();
  if (!on_page && !composing()) apply_commit_learning_plan();
  return true;
}

// Statistics count a choice within its block: a row of the grid, or a later page.
bool Engine::select_grid_candidate(int index) {
  if (!config()) return false;
  const ExpandedGrid& grid = context_.grid;
  const int origin = grid.is_open()
                         ? grid.first_index()
                         : context_.translation.offset + context_.selectable_candidate_count();
  const int width = grid.is_open() ? grid.columns()
                                   : std::clamp(config()->page_size, 1, ExpandedGrid::kMostColumns);
  if (index < origin) return false;
  // Rounds down to the start of the block. With origin 5 and width 5, index 12 has place 2, so
  // cells 10 to 14 are read and the third is chosen.
  const int place = (index - origin) % width;
  const std::vector<CandidateEntry> block = read_candidates(index - place, width);
  return place < std::ssize(block) &&
         dispatch_entry_selection(block[place], pick_of(block, place), key_deadline());
}

ExpandedCandidateView Engine::expanded_candidate_view() const {
  const ExpandedGrid& grid = context_.grid;
  ExpandedCandidateView view;
  view.revision = grid.revision();
  view.allowed = context_.expand_on_down;
  if (!expanded_panel_current()) {
    // A const method cannot close the stale grid, so it reports the revision that closing will
    // bring.
    if (grid.is_open()) ++view.revision;  // the next call closes it
    view.expandable = can_expand();
    return view;
  }
  view.expandable = view.open = true;
  grid.describe(&view);
  return view;
}

}  // namespace mivora
