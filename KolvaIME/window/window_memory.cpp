/*
 * Carries gloss heights, the grid's shape and its scroll position from one layout to the next:
 * prepare writes them into the input, record takes them from the result.
 */
#include "KolvaIME/window/window_memory.h"

#include <algorithm>

namespace kolva {

void CandidateWindowMemory::prepare(CandidateWindowInput* input, const CandidateStyle& style) {
  const int key = input->expandedPanelOpens(style) ? input->expanded->row0Offset : -1;
  // Closing the grid, or opening it on another row, forgets all but keptGlossLines. gridRows is
  // then 0, which makes record ask fitGridRows for the new grid.
  if (key == -1 || key != row0Offset) *this = {.keptGlossLines = keptGlossLines};
  row0Offset = key;

  input->minGlossLines = keptGlossLines;
  input->minExpandedGlossLines = keptExpandedGlossLines;
  input->expandedPanelWidth = panelWidth;
  input->expandedGridRows = gridRows;
  input->expandedFirstRow = firstRow;
}

bool CandidateWindowMemory::record(
    const CandidateWindowLayout& layout,
    const std::function<int(const CandidateWindowLayout&)>& fitGridRows) {
  if (!layout.expandedOpen) {
    keptGlossLines = std::max(keptGlossLines, layout.glossLines);
    return false;
  }
  keptExpandedGlossLines = std::max(keptExpandedGlossLines, layout.glossLines);
  panelWidth = layout.panelWidth;
  if (gridRows == 0) {
    gridRows = fitGridRows(layout);
    // firstRow waits for the repeated layout, because this one was scrolled for another number of
    // rows.
    if (gridRows != layout.gridRows) return true;
  }
  firstRow = layout.firstRow;
  return false;
}

void CandidateWindowMemory::hidden() { keptGlossLines = keptExpandedGlossLines = 0; }

}  // namespace kolva
