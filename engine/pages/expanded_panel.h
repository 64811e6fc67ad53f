#pragma once

// The grid of later candidates as clients see it and act on it. Indexes are global: they
// count from the first candidate of all pages.

#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/candidates/candidate.h"

namespace mivora {

enum class ExpandedPanelAction : int32_t { open = 1, close = 2, next = 3, previous = 4 };

struct ExpandedCellPlace {
  int32_t row = 0;
  int32_t column = 0;
  int32_t span = 0;
};

struct ExpandedCandidateView {
  uint64_t revision = 0;
  uint64_t candidate_revision = 0;  // filled by the session manager
  bool allowed = false;
  bool expandable = false;
  bool open = false;
  int32_t columns = 0;
  int32_t row0_offset = 0;
  int32_t row0_count = 0;
  int32_t grid_offset = 0;
  int32_t highlighted = -1;
  int32_t first_index = 0;
  int32_t scroll_row = 0;
  int32_t known_rows = 0;
  bool has_more = false;
  std::vector<Candidate> candidates;
  std::vector<ExpandedCellPlace> places;  // one for each candidate
};

// One choice, for the usage statistics.
struct CandidatePick {
  uint32_t index = 0;  // within its block
  bool recommended = false;
  bool block_recommended = false;  // some candidate of the block was
  bool plugin_ranked = false;      // and a plugin recommended it
};

// Widths in sixths of a cell.
int expanded_candidate_units(std::string_view text, std::string_view hint, bool recommended);
int expanded_hint_units(std::string_view hint);
int expanded_hint_advance(char32_t code_point);

}  // namespace mivora
