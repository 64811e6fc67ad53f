// The grid of later candidates, opened below the page.

#include <algorithm>
#include <iterator>
#include <utility>

#include "engine/input/engine.h"

namespace mivora {
namespace {

constexpr int kMostColumns = 10;
constexpr int kVisibleRows = 5;
// The most that five rows can show, reached when every candidate takes a single cell.
constexpr int kLoadedCells = kMostColumns * kVisibleRows;
constexpr int kUnitsPerCell = 6;

// One past the last measured candidate, as a global index.
int measured_end(const ExpandedPanelState& grid) {
  return grid.row0_offset + static_cast<int>(grid.spans.size());
}

int row_count(const ExpandedPanelState& grid) { return static_cast<int>(grid.row_starts.size()); }

int span_at(const ExpandedPanelState& grid, int index) {
  // Spans are stored from the page's offset on, so a global index is shifted before the lookup.
  const bool measured = index >= grid.row0_offset && index < measured_end(grid);
  return measured ? grid.spans[index - grid.row0_offset] : 1;
}

int column_of(const ExpandedPanelState& grid, int index) {
  int column = 0;
  // Adds up the cells before the candidate in its row; the first of a row is at column 0.
  for (int i = grid.row_starts[expanded_row_of(grid, index)]; i < index; ++i) {
    column += span_at(grid, i);
  }
  return column;
}

int span_of(const CandidateEntry& entry, int columns) {
  const int units =
      expanded_candidate_units(entry.candidate.text, entry.comment, entry.candidate.recommended);
  // The upper limit keeps one long candidate within a row, which break_rows relies on: 70 units
  // would need 12 cells but get 10 in a grid of 10 columns.
  return std::clamp((units + kUnitsPerCell - 1) / kUnitsPerCell, 1, columns);
}

void break_rows(ExpandedPanelState& grid) {
  grid.row_starts.clear();
  int width = grid.columns;  // full, so that the first candidate opens a row
  for (int i = grid.row0_offset; i < measured_end(grid); ++i) {
    // A candidate is not split: when its cells don't fit in what is left, it opens the next row
    // and the rest stays blank.
    if (width + span_at(grid, i) > grid.columns) {
      grid.row_starts.push_back(i);
      width = 0;
    }
    width += span_at(grid, i);
  }
}

}  // namespace

// Tells whether opening is worth a try. It can be true while open_expanded_panel() still finds
// fewer than two rows and gives up.
bool Engine::can_expand() const {
  const TranslationResult& page = context_.translation;
  const int shown = context_.selectable_candidate_count();
  if (!context_.expand_on_down || !config() || !composing() || english_active_ ||
      !method_traits_for(context_.composition.scheme).candidate_pages || page.literal_page ||
      shown < 1) {
    return false;
  }
  // The global index of the first candidate after those shown.
  const int next = page.offset + shown;
  const PagingState& pool = context_.paging;
  // There is more if the page holds entries that aren't shown, if the pool is unfinished or
  // reaches past next, or if the pool doesn't belong to this page and so can't rule it out.
  return std::ssize(page.entries) > shown || !paging_state_current(shown, next) ||
         !pool.exhausted || next < pool.end();
}

void Engine::drop_stale_expanded_panel() {
  if (!expanded_panel_current()) context_.close_expanded_panel();
}

bool Engine::open_expanded_panel() {
  ExpandedPanelState& grid = context_.expanded;
  if (grid.open || !can_expand()) return false;
  // Taken out before the reset and put back, because a client that saw a later revision must not
  // meet an earlier one.
  const uint64_t revision = grid.revision;
  grid = {};
  grid.open = true;
  grid.revision = revision;
  grid.columns = std::clamp(config()->page_size, 1, kMostColumns);
  grid.row0_offset = context_.translation.offset;
  grid.row0_count = context_.selectable_candidate_count();
  grid.grid_offset = grid.row0_offset + grid.row0_count;
  // Columns and this first row have to be set before the cells are filled, which depends on both.
  grid.row_starts = {grid.row0_offset};
  // Revision, caret and lead key record which page the grid belongs to.
  grid.composition_revision = context_.composition.revision;
  grid.caret = context_.composition.cursor;
  grid.lead_key = paging_lead_key(context_, grid.row0_count);
  fill_expanded_cells(0);
  // A single row would merely repeat the page.
  if (row_count(grid) < 2) {
    grid = {};
    grid.revision = revision;
    return false;
  }
  // Passes a copy, since highlight_expanded() changes the grid and then compares it with the
  // previous state.
  return highlight_expanded(grid.row_starts[1], ExpandedPanelState(grid));
}

// Loads what can be seen when `row` is the first visible one, and measures what it
// has not met before.
void Engine::fill_expanded_cells(int row) {
  ExpandedPanelState& grid = context_.expanded;
  if (row < 0 || row >= row_count(grid)) return;
  const int start = grid.row_starts[row];
  const int measured = measured_end(grid);
  const int loaded = static_cast<int>(grid.cells.size());
  // Skips the read when the window is full, or when it already ends at the last candidate there
  // is.
  if (start == grid.first_index && loaded > 0 &&
      (loaded == kLoadedCells || (!grid.has_more && start + loaded == measured))) {
    return;
  }

  bool ended = false;
  std::vector<CandidateEntry> cells = read_candidates(start, kLoadedCells + 1, &ended);
  std::vector<std::string> hints = shown_hints(cells);
  // Hints have to be in place before measuring, because span_of counts their width.
  for (size_t i = 0; i < cells.size(); ++i) cells[i].comment = std::move(hints[i]);
  const int end = start + static_cast<int>(cells.size());
  // Just a read that reaches the measured end can tell whether more follows; one further up leaves
  // has_more alone.
  if (end >= measured) {
    for (int i = measured; i < end; ++i) {
      grid.spans.push_back(span_of(cells[i - start], grid.columns));
    }
    grid.has_more = !ended;
    // All rows are broken anew, since the last one may have had room for new candidates. Complete
    // rows come out the same.
    break_rows(grid);
  }
  // The extra candidate was read for its span and isn't shown.
  if (cells.size() > kLoadedCells) cells.pop_back();
  grid.first_index = start;
  grid.cells = std::move(cells);
}

void Engine::show_expanded_row(int row) {
  int32_t& top = context_.expanded.scroll_row;
  // Keeps the row among the five visible ones with the least scrolling: row 6 under top row 0
  // makes the top 2. The negative lower limit for early rows does no harm, as the top itself
  // starts at 0.
  top = std::clamp(top, row - kVisibleRows + 1, row);
  fill_expanded_cells(top);
}

// `previous` is the grid before the move, and comes back when there is no such
// candidate.
bool Engine::highlight_expanded(int index, const ExpandedPanelState& previous) {
  ExpandedPanelState& grid = context_.expanded;
  if (!grid.open || index < grid.row0_offset || index >= measured_end(grid)) {
    // Also undoes what the caller loaded or scrolled on the way.
    grid = previous;
    return false;
  }
  show_expanded_row(expanded_row_of(grid, index));
  grid.highlighted = index;
  // Neither highlight nor scrolling changed, so clients needn't draw again and the revision stays.
  if (index == previous.highlighted && grid.scroll_row == previous.scroll_row) return false;
  // On the page itself the context's own highlight follows, counted from the start of the page.
  if (index < grid.grid_offset) context_.set_highlighted(index - grid.row0_offset);
  ++grid.revision;
  return true;
}

// To the candidate that stands in the same column.
bool Engine::move_expanded_row(int row) {
  ExpandedPanelState& grid = context_.expanded;
  if (row < 0 || !grid.open) return false;
  // Saved before any loading, so that a failed move leaves no trace.
  const ExpandedPanelState previous = grid;
  // The row below may be unread as yet; loading from the last known row completes that row and
  // finds the next ones.
  if (row >= row_count(grid) && grid.has_more) fill_expanded_cells(row_count(grid) - 1);
  if (row >= row_count(grid)) {
    grid = previous;
    return false;
  }
  show_expanded_row(row);
  int target = grid.row_starts[row];
  const int last = target + expanded_row_size(grid, row) - 1;
  // Walks right until the cells passed exceed the wanted column: for column 3 and spans 2, 1, 2
  // the sums 2 and 3 go on, and 5 stops at the third candidate.
  int units = span_at(grid, target);
  while (target < last && units <= grid.column_units) units += span_at(grid, ++target);
  return highlight_expanded(target, previous);
}

bool Engine::step_expanded_highlight(int delta) {
  ExpandedPanelState& grid = context_.expanded;
  if (!grid.open) return false;
  const ExpandedPanelState previous = grid;
  const int target = grid.highlighted + delta;
  if (target >= measured_end(grid) && grid.has_more) fill_expanded_cells(row_count(grid) - 1);
  if (!highlight_expanded(target, previous)) return false;
  // Set after a successful step and not by row moves, so that going down and up again returns to
  // the same column.
  grid.column_units = column_of(grid, target);
  return true;
}

bool Engine::expanded_panel_action(ExpandedPanelAction action, int visible_count) {
  // Zero or less keeps the earlier count. Count and permission come first, because can_expand()
  // depends on them.
  if (visible_count > 0) context_.visible_count = visible_count;
  context_.expand_on_down = expand_allowed();
  drop_stale_expanded_panel();
  switch (action) {
    case ExpandedPanelAction::open:
      return open_expanded_panel();
    case ExpandedPanelAction::close: {
      // Read before closing, so that the caller learns whether there was a grid to close.
      const bool open = context_.expanded.open;
      context_.close_expanded_panel();
      return open;
    }
    case ExpandedPanelAction::next:
      return step_expanded_highlight(1);
    case ExpandedPanelAction::previous:
      return step_expanded_highlight(-1);
  }
  return false;
}

bool Engine::select_global(int index) {
  drop_stale_expanded_panel();
  const int place = index - context_.translation.offset;
  // An open grid keeps the row length it was opened with, which decides where the page ends and
  // the grid begins.
  const int shown =
      context_.expanded.open ? context_.expanded.row0_count : context_.selectable_candidate_count();
  if (place >= 0 && place < shown) {
    if (!select_candidate(place)) return false;
    context_.close_expanded_panel();
    return true;
  }
  if (!select_grid_candidate(index)) return false;
  // While letters remain to be converted, the learning plan waits.
  if (!composing()) apply_commit_learning_plan();
  return true;
}

// Statistics count a choice within its block: a row of the grid, or a later page.
bool Engine::select_grid_candidate(int index) {
  if (!config()) return false;
  const bool in_grid = expanded_panel_current();
  const int origin = in_grid ? context_.expanded.grid_offset
                             : context_.translation.offset + context_.selectable_candidate_count();
  const int width =
      in_grid ? context_.expanded.columns : std::clamp(config()->page_size, 1, kMostColumns);
  if (index < origin) return false;
  // With origin 5 and width 5, index 13 has place 3 in the block that starts at 10.
  const int place = (index - origin) % width;
  const std::vector<CandidateEntry> block = read_candidates(index - place, width);
  // The block can come back shorter than asked when the candidates run out.
  if (place >= std::ssize(block)) return false;
  if (!dispatch_entry_selection(block[place], pick_of(block, place), key_deadline())) return false;
  context_.close_expanded_panel();
  return true;
}

ExpandedCandidateView Engine::expanded_candidate_view() const {
  const ExpandedPanelState& grid = context_.expanded;
  ExpandedCandidateView view;
  view.revision = grid.revision;
  view.allowed = context_.expand_on_down;
  if (!expanded_panel_current()) {
    // This method is const and can't close a stale grid, so it reports the number that closing
    // will bring.
    if (grid.open) ++view.revision;  // the next call closes it
    view.expandable = can_expand();
    return view;
  }
  view.expandable = view.open = true;
  view.columns = grid.columns;
  view.row0_offset = grid.row0_offset;
  view.row0_count = grid.row0_count;
  view.grid_offset = grid.grid_offset;
  view.highlighted = grid.highlighted;
  view.first_index = grid.first_index;
  view.scroll_row = grid.scroll_row;
  view.known_rows = row_count(grid);
  view.has_more = grid.has_more;
  // Places are worked out from global indexes, so rows count from the page and not from the first
  // loaded cell.
  for (int i = 0; i < std::ssize(grid.cells); ++i) {
    const int index = grid.first_index + i;
    Candidate candidate = grid.cells[i].candidate;
    candidate.comment = grid.cells[i].comment;
    view.candidates.push_back(std::move(candidate));
    view.places.push_back(
        {expanded_row_of(grid, index), column_of(grid, index), span_at(grid, index)});
  }
  return view;
}

}  // namespace mivora
