#pragma once

// The whole candidate window as rectangles: preedit line, candidates, buttons and
// grid. The window draws the layout and asks it what a click means.

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "KolvaIME/theme/candidate_style.h"
#include "KolvaIME/values/candidate_values.h"
#include "KolvaIME/values/geometry.h"
#include "KolvaIME/values/window_content.h"
#include "KolvaIME/window/candidate_rows.h"
#include "KolvaIME/window/preedit_geometry.h"

namespace kolva {

struct Theme;

struct CandidateWindowInput {
  CandidatePageInput page;
  int pageCurrent = 1;
  int pageTotal = 1;  // as the engine says; the layout may know better
  std::optional<PreeditInput> preedit = {};
  bool letterLabels = false;
  bool auxError = false;  // the shape code fits nothing: the candidates are greyed
  std::optional<PreeditIconMetrics> preeditIcon = {};
  double screenWidth = 0;
  std::optional<ExpandedPanelInput> expanded = {};

  // From the memory of the layouts before this one.
  int minGlossLines = 0;
  double expandedPanelWidth = 0;
  int expandedGridRows = 0;
  int expandedFirstRow = -1;
  int minExpandedGlossLines = 0;

  static CandidateWindowInput make(const CandidateWindowContent& content);
  bool expandedPanelOpens(const CandidateStyle& style) const;
};

struct CandidateHit {
  enum class Kind { none, candidate, globalCandidate, previousPage, nextPage, expandButton };
  Kind kind = Kind::none;
  int index = 0;  // of a candidate: on the page, or in the whole list

  bool operator==(const CandidateHit&) const = default;
};

struct CandidateWindowLayout {
  std::vector<CandidateRow> rows;
  Size size;  // with the border
  double rowHeight = 0;
  LayoutConfig config;  // fitted to the screen
  CandidateOrientation orientation = CandidateOrientation::vertical;
  std::optional<PreeditGeometry> preedit;
  std::string preeditText;
  int preeditCursor = 0;
  int highlighted = -1;
  bool candidatesGreyed = false;
  int pageCurrent = 1;
  int pageTotal = 1;
  Rect previousButtonRect;
  Rect nextButtonRect;
  int row0Count = 0;  // candidates of the page that are laid out
  bool expandedOpen = false;
  Rect expandButtonRect;
  bool expandButtonOpen = false;  // the button closes the grid
  Rect scrollbarTrackRect;
  Rect scrollbarThumbRect;
  double panelWidth = 0;
  int gridRows = 0;
  int firstRow = 0;
  double gridRowPitch = 0;
  int glossLines = 0;

  bool isEmpty() const { return rows.empty() && !preedit; }
  bool showsPageButtons() const { return pageTotal >= 2 && !rows.empty(); }
  bool canPage(CandidatePageDirection direction) const;
  ExpandedPanelAction expandButtonAction() const {
    return expandButtonOpen ? ExpandedPanelAction::close : ExpandedPanelAction::open;
  }

  CandidateHit hit(Point point) const;          // under the pointer
  CandidateHit clickAction(Point point) const;  // only what a click would do
  Rect rect(const CandidateHit& hit) const;

  bool operator==(const CandidateWindowLayout&) const = default;
};

CandidateWindowLayout calculateCandidateWindowLayout(const CandidateWindowInput& input,
                                                     const CandidateStyle& style,
                                                     const Theme& theme,
                                                     const TextMeasuring& measurer);

}  // namespace kolva
