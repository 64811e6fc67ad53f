#pragma once

// The expanded grid: the page row and further rows of candidates in columns. The
// engine says which candidate stands where and how far the grid has scrolled; this
// lays it out.

#include <string>
#include <vector>

#include "KolvaIME/values/candidate_values.h"
#include "KolvaIME/window/candidate_rows.h"
#include "KolvaIME/window/layout_config.h"
#include "KolvaIME/window/text_measuring.h"

namespace kolva {

namespace ExpandedPanelLimits {
inline constexpr int candidateCapacity = 50;
inline constexpr int visibleRows = 5;  // with the page row
inline constexpr int visibleGridRows = 4;
inline constexpr int minGridRows = 2;
inline constexpr int maximumColumns = 10;
}  // namespace ExpandedPanelLimits

struct ExpandedLayoutRequest {
  const std::vector<CandidateItem>& row0;  // the items of the page
  const ExpandedPanelInput& view;
  const std::string& fontName;
  int fontSize = 14;  // typographic points
  const LayoutConfig& config;
  bool letterLabels = false;
  TypeScale typeScale = {};
  int minGlossLines = 0;
  int pageTotal = 1;
  double panelWidth = 0;  // 0 or less: as wide as the candidates need
  int gridRows = ExpandedPanelLimits::visibleGridRows;
  int firstRow = 0;
};

struct ExpandedLayoutResult {
  std::vector<CandidateRow> rows;
  int row0Count = 0;
  bool row0Shown = true;
  int highlighted = -1;  // index into `rows`
  double width = 0;
  double height = 0;
  double rowHeight = 0;
  int glossLines = 0;
  double panelWidth = 0;
  int firstRow = 0;
  int gridRows = 0;
  double gridRowPitch = 0;
  Rect expandButtonRect;
  Rect scrollbarTrackRect;
  Rect scrollbarThumbRect;

  bool operator==(const ExpandedLayoutResult&) const = default;
};

ExpandedLayoutResult calculateExpandedLayout(const ExpandedLayoutRequest& request,
                                             const TextMeasuring& measurer);

constexpr double expandedButtonWidth() { return PageNavigationMetrics::standard.buttonWidth; }

// Cells are as wide as six of these units, so that pinyin comments of the usual
// length fit.
double expandedUnitWidth(const FontSpec& textFont, const FontSpec& commentFont,
                         const RoundedMeasurer& measurer);
// Thousandths of an em.
int expandedHintAdvance(char32_t character);

}  // namespace kolva
