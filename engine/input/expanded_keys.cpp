// Keys while the grid of later candidates is open.

#include "engine/config/config.h"
#include "engine/input/key_press.h"

namespace mivora {

// Steers the open grid of later candidates by key, with its state kept in context_.expanded.
// handle_expanded_key first checks through expanded_panel_current that the grid still fits the
// composition and page, and otherwise closes it, leaving a plain Down to open a new one. An empty
// Step hands the key on to the next handler, while a result ends its way. Arrows, paging and cycle
// keys move the highlight, and digits and Space choose a cell or leave it to the page.
bool Engine::expand_allowed() const {
  return expand_on_down_allowed && runtime_state_ &&
         runtime_state_->config.style_layout == "horizontal" &&
         runtime_state_->config.expand_on_down;
}

bool Engine::expanded_panel_current() const {
  const ExpandedPanelState& grid = context_.expanded;
  return grid.open && context_.expand_on_down && composing() && !english_active_ &&
         grid.composition_revision == context_.composition.revision &&
         grid.caret == context_.composition.cursor &&
         grid.row0_offset == context_.translation.offset &&
         grid.lead_key == paging_lead_key(context_, grid.row0_count);
}

Engine::Step Engine::handle_expanded_key(const KeyEvent& key) {
  if (key.key_up || is_modifier_key(key.vk)) return {};
  const bool plain = !(key.modifiers & kAnyModifier);
  if (!expanded_panel_current()) {
    context_.close_expanded_panel();
    const bool opened = key.vk == kVkDown && plain && open_expanded_panel();
    return opened ? Step(ProcessResult::accepted) : Step();
  }

  const ExpandedPanelState& grid = context_.expanded;
  // The row is worked out once, before a move, and both the arrows and the digits below count from
  // it.
  const int row = expanded_row_of(grid, grid.highlighted);
  const PageKey page = plain || key.vk == kVkPageUp || key.vk == kVkPageDown
                           ? page_key(key, context_)
                           : PageKey::none;
  if (page == PageKey::down || (plain && key.vk == kVkDown)) {
    move_expanded_row(row + 1);
    return ProcessResult::accepted;
  }
  if (page == PageKey::up || (plain && key.vk == kVkUp)) {
    // Up in the top row closes the grid; a paging key there is taken but does nothing.
    if (row > 0) {
      move_expanded_row(row - 1);
    } else if (key.vk == kVkUp) {
      context_.close_expanded_panel();
    }
    return ProcessResult::accepted;
  }
  if (plain && (key.vk == kVkLeft || key.vk == kVkRight)) {
    step_expanded_highlight(key.vk == kVkLeft ? -1 : 1);
    return ProcessResult::accepted;
  }
  if (is_cycle_key(key)) {
    step_expanded_highlight(key.modifiers & kShiftModifier ? -1 : 1);
    return ProcessResult::accepted;
  }
  if (plain && key.vk == kVkEscape) {
    context_.close_expanded_panel();
    return ProcessResult::accepted;
  }

  const bool control = key.modifiers & kControlModifier;
  const int digit = digit_index(key.vk);
  if (digit >= 0 && !(key.modifiers & (kShiftModifier | kAltModifier)) &&
      (!control || learning_number_keys())) {
    const bool translates = learning_number_keys() && control != learning_number_keys_swapped();
    const bool in_row = digit < expanded_row_size(grid, row);
    // A row that starts at 14 gives digit index 2 the list index 16. Digits past the row's end get
    // -1 and are taken without a choice.
    const int index = in_row ? grid.row_starts[row] + digit : -1;
    if (in_row && row == 0 && index < grid.grid_offset) return {};  // the page's own
    if (control || translates) held_command_key_ = key.vk;
    if (!in_row) return ProcessResult::accepted;
    if (!translates) return choose_expanded(index);
    // This index counts from the start of the list, as the one passed to choose_expanded does.
    pending_translation_index = index;
    return ProcessResult::commit_translation;
  }
  if (key.vk == kVkSpace && !(key.modifiers & kCommandModifiers)) {
    if (grid.highlighted < grid.grid_offset) return {};  // the page's highlight is there too
    return choose_expanded(grid.highlighted);
  }

  // The rest of the key road sees the page, but a mark still commits this cell.
  if (const CandidateEntry* cell = context_.expanded_highlight_cell()) expanded_pick_ = *cell;
  // Closing comes after the copy above, since the highlighted cell is looked up in the open grid.
  context_.close_expanded_panel();
  return {};
}

ProcessResult Engine::choose_expanded(int index) {
  return select_global(index) && !composing() ? ProcessResult::committed : ProcessResult::accepted;
}

}  // namespace mivora
