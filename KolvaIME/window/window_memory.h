#pragma once

#include <functional>

#include "KolvaIME/window/window_layout.h"

namespace kolva {

// What one layout leaves for the next: the window does not change its height while
// the user pages, and an open grid keeps its shape.
//
// For every layout: `prepare` the input, lay out, `record` the layout.
struct CandidateWindowMemory {
  int keptGlossLines = 0;
  int keptExpandedGlossLines = 0;
  double panelWidth = 0;
  int gridRows = 0;
  int firstRow = -1;
  int row0Offset = -1;  // the page row that the grid was opened on; -1: closed

  void prepare(CandidateWindowInput* input, const CandidateStyle& style);
  // `fitGridRows` tells how many rows of a new grid fit beside the caret. True when
  // the window must be laid out once more, with that many.
  bool record(const CandidateWindowLayout& layout,
              const std::function<int(const CandidateWindowLayout&)>& fitGridRows);
  void hidden();

  bool operator==(const CandidateWindowMemory&) const = default;
};

}  // namespace kolva
