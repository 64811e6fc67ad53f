/*
 * Lays out candidates in rows of cells, reading them through a callback as the user moves down.
 * Spans are measured once and kept for everything met so far, while the cells themselves are held
 * for just the visible window. Every move saves the whole grid first, may load more, and ends in
 * highlight(), which either accepts the target or puts the saved grid back. The revision survives
 * each reset, so that a client can tell one state from the next.
 */
#include "engine/pages/expanded_grid.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace mivora {
namespace {

constexpr int kVisibleRows = 5;
// Five rows of ten one-cell candidates are the most that can be seen at once.
constexpr int kLoadedCells = ExpandedGrid::kMostColumns * kVisibleRows;
constexpr int kUnitsPerCell = 6;

int span_of(const CandidateEntry& entry, int columns) {
  const int units =
      expanded_candidate_units(entry.candidate.text, entry.comment, entry.candidate.recommended);
  // Rounds up to whole cells: 13 units take 3 cells. A candidate wider than the grid is cut to one
  // full row, so that it still fits.
  return std::clamp((units + kUnitsPerCell - 1) / kUnitsPerCell, 1, columns);
}

}  // namespace

int ExpandedGrid::row_of(int index) const {  // 0 before the first row
  // With rows starting at 0, 5 and 9, index 7 has two starts at or before it and so lies in row 1.
  const auto behind = std::upper_bound(row_starts_.begin(), row_starts_.end(), index);
  return std::max(0, static_cast<int>(behind - row_starts_.begin()) - 1);
}

int ExpandedGrid::row_size(int row) const {
  if (row < 0 || row >= row_count()) return 0;
  // The last row has no successor and ends where measuring stopped; it can grow with the next
  // load.
  return (row + 1 < row_count() ? row_starts_[row + 1] : measured_end()) - row_starts_[row];
}

int ExpandedGrid::span_at(int index) const {
  const bool measured = index >= page_.offset && index < measured_end();
  return measured ? spans_[index - page_.offset] : 1;
}

int ExpandedGrid::column_of(int index) const {
  int column = 0;
  for (int i = row_starts_[row_of(index)]; i < index; ++i) column += span_at(i);
  return column;
}

void ExpandedGrid::break_rows() {
  row_starts_.clear();
  int width = columns_;  // full, so that the first candidate opens a row
  for (int i = page_.offset; i < measured_end(); ++i) {
    // With 5 columns and spans 2, 2, 2, 1 the third candidate would reach 6, so rows start at the
    // first and the third.
    if (width + span_at(i) > columns_) {
      row_starts_.push_back(i);
      width = 0;
    }
    width += span_at(i);
  }
}

bool ExpandedGrid::open(const Page& page, int columns, const Reader& read) {
  if (open_) return false;
  const uint64_t revision = revision_;
  *this = {};
  open_ = true;
  revision_ = revision;
  page_ = page;
  columns_ = std::clamp(columns, 1, kMostColumns);
  // A provisional first row, without which load_cells would refuse row 0.
  row_starts_ = {page.offset};
  load_cells(0, read);
  if (row_count() < 2) {
    *this = {};
    // Nothing became visible, so the old revision is restored unchanged.
    revision_ = revision;
    return false;
  }
  // The copy matters: highlight() compares with the old state, and a reference to this grid would
  // change along with it.
  return highlight(row_starts_[1], ExpandedGrid(*this), read);
}

void ExpandedGrid::close() {
  if (!open_) return;
  const uint64_t revision = revision_ + 1;
  *this = {};
  revision_ = revision;
}

// Loads what can be seen when `row` is the first visible one, and measures what it
// has not met before.
void ExpandedGrid::load_cells(int row, const Reader& read) {
  if (row < 0 || row >= row_count()) return;
  const int start = row_starts_[row];
  const int measured = measured_end();
  const int loaded = static_cast<int>(cells_.size());
  // The window is already loaded when it is full, or when it reaches the end of all candidates.
  if (start == first_loaded_ && loaded > 0 &&
      (loaded == kLoadedCells || (!has_more_ && start + loaded == measured))) {
    return;
  }

  bool ended = false;
  // One more than is kept: if fifty single cells fill five rows of ten, the extra one opens a
  // sixth, and a move down can find it.
  std::vector<CandidateEntry> cells = read(start, kLoadedCells + 1, &ended);
  const int end = start + static_cast<int>(cells.size());
  if (end >= measured) {
    // Spans are appended just for new indexes; reading an earlier stretch again leaves spans and
    // rows as they are.
    for (int i = measured; i < end; ++i) spans_.push_back(span_of(cells[i - start], columns_));
    has_more_ = !ended;
    break_rows();
  }
  if (cells.size() > kLoadedCells) cells.pop_back();
  first_loaded_ = start;
  cells_ = std::move(cells);
}

// `before` is the grid before the move, and comes back when there is no such candidate.
bool ExpandedGrid::highlight(int index, const ExpandedGrid& before, const Reader& read) {
  if (!open_ || index < page_.offset || index >= measured_end()) {
    *this = before;
    return false;
  }
  const int row = row_of(index);
  // Scrolls as little as possible: from top row 0, row 7 moves the top to 3, and row 2 then moves
  // it to 2.
  scroll_row_ = std::clamp(scroll_row_, row - kVisibleRows + 1, row);
  load_cells(scroll_row_, read);
  highlighted_ = index;
  if (index == before.highlighted_ && scroll_row_ == before.scroll_row_) return false;
  ++revision_;
  return true;
}

bool ExpandedGrid::move_rows(int delta, const Reader& read) {
  const int row = highlighted_row() + delta;
  if (row < 0 || !open_) return false;
  const ExpandedGrid before = *this;
  // Reads from the start of the last row, since new candidates may still fit into it.
  if (row >= row_count() && has_more_) load_cells(row_count() - 1, read);
  if (row >= row_count()) {
    *this = before;
    return false;
  }
  scroll_row_ = std::clamp(scroll_row_, row - kVisibleRows + 1, row);
  load_cells(scroll_row_, read);
  int target = row_starts_[row];
  const int last = target + row_size(row) - 1;
  // Stops at the candidate that covers the kept column. For column 4 and spans 2, 2, 3 that is the
  // third, which covers 4 to 6. A shorter row gives its last candidate.
  int units = span_at(target);
  while (target < last && units <= column_units_) units += span_at(++target);
  return highlight(target, before, read);
}

bool ExpandedGrid::step(int delta, const Reader& read) {
  if (!open_) return false;
  const ExpandedGrid before = *this;
  const int target = highlighted_ + delta;
  if (target >= measured_end() && has_more_) load_cells(row_count() - 1, read);
  if (!highlight(target, before, read)) return false;
  // Just a step along the row sets the column, so passing through a short row doesn't lose it.
  column_units_ = column_of(target);
  return true;
}

const CandidateEntry* ExpandedGrid::highlighted_cell() const {
  // The pointer leads into the loaded cells and doesn't outlive the next load.
  const int cell = highlighted_ - first_loaded_;
  const bool below_page = open_ && highlighted_ >= first_index();
  return below_page && cell >= 0 && cell < std::ssize(cells_) ? &cells_[cell] : nullptr;
}

int ExpandedGrid::index_in_row(int place) const {
  const int row = highlighted_row();
  return place >= 0 && place < row_size(row) ? row_starts_[row] + place : -1;
}

// Appends the candidates, so the view should come in empty; its revision and open state are left
// to the caller.
void ExpandedGrid::describe(ExpandedCandidateView* view) const {
  view->columns = columns_;
  view->row0_offset = page_.offset;
  view->row0_count = page_.shown;
  view->grid_offset = first_index();
  view->highlighted = highlighted_;
  view->first_index = first_loaded_;
  view->scroll_row = scroll_row_;
  view->known_rows = row_count();
  view->has_more = has_more_;
  for (int i = 0; i < std::ssize(cells_); ++i) {
    const int index = first_loaded_ + i;
    Candidate candidate = cells_[i].candidate;
    candidate.comment = cells_[i].comment;
    view->candidates.push_back(std::move(candidate));
    view->places.push_back({row_of(index), column_of(index), span_at(index)});
  }
}

}  // namespace mivora
