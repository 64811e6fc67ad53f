#pragma once

// The grid of candidates below the first page: its rows, its highlight and the cells that
// can be seen. Indexes are global: they count from the first candidate of all pages. The
// first row is the page itself.

#include <cstdint>
#include <functional>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/pages/expanded_panel.h"

namespace mivora {

class ExpandedGrid {
 public:
  // The page that a grid was opened for; below another one it means nothing.
  struct Page {
    uint64_t composition_revision = 0;
    uint64_t caret = 0;
    uint64_t lead_key = 0;  // see `Context::first_page_key`
    int32_t offset = 0;
    int32_t shown = 0;

    bool operator==(const Page&) const = default;
  };
  // Up to `count` candidates from `start` on, with their hints; sets `ended` when there
  // are no more.
  using Reader = std::function<std::vector<CandidateEntry>(int start, int count, bool* ended)>;

  static constexpr int kMostColumns = 10;

  // False when there is nothing to show below the page.
  bool open(const Page& page, int columns, const Reader& read);
  void close();
  // To the same column of another row, and along the row. False when nothing moved.
  bool move_rows(int delta, const Reader& read);
  bool step(int delta, const Reader& read);

  bool is_open() const { return open_; }
  const Page& page() const { return page_; }
  uint64_t revision() const { return revision_; }  // rises with every visible change, never falls
  int columns() const { return columns_; }
  int first_index() const { return page_.offset + page_.shown; }  // below the page
  int highlighted() const { return highlighted_; }
  int highlighted_row() const { return row_of(highlighted_); }
  const CandidateEntry* highlighted_cell() const;  // null on the page itself
  int index_in_row(int place) const;               // of the highlighted row; -1 when it is shorter
  void describe(ExpandedCandidateView* view) const;

 private:
  int row_count() const { return static_cast<int>(row_starts_.size()); }
  int row_of(int index) const;
  int row_size(int row) const;
  int measured_end() const { return page_.offset + static_cast<int>(spans_.size()); }
  int span_at(int index) const;
  int column_of(int index) const;
  void break_rows();
  void load_cells(int row, const Reader& read);
  bool highlight(int index, const ExpandedGrid& before, const Reader& read);

  bool open_ = false;
  uint64_t revision_ = 0;
  Page page_;
  int32_t columns_ = 0;
  int32_t highlighted_ = -1;
  int32_t column_units_ = 0;  // kept when moving between rows
  int32_t scroll_row_ = 0;
  std::vector<int32_t> spans_;       // cells of each measured candidate
  std::vector<int32_t> row_starts_;  // row 0 starts at the page's offset
  int32_t first_loaded_ = 0;
  std::vector<CandidateEntry> cells_;
  bool has_more_ = false;
};

}  // namespace mivora
