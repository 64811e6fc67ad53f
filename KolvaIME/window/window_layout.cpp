/*
 * Computes the rectangles of the candidate window in one pass and then answers what lies at a
 * point of them. The steps share one growing layout and a running width and height: the candidates
 * come first, the preedit line pushes them down, and the buttons are placed beside or below the
 * rows where they ended up. Each step reads what the earlier ones left, so their order matters.
 * The finished layout keeps no tie to the measurer or the input, and hit testing works on its
 * stored rectangles alone.
 */
#include "KolvaIME/window/window_layout.h"

#include <algorithm>

#include "KolvaIME/theme/theme.h"
#include "KolvaIME/window/expanded_grid.h"

namespace kolva {
namespace {

constexpr PageNavigationMetrics buttons = PageNavigationMetrics::standard;

// Serves for one run: run() moves the layout out at its end. The arguments are held by reference
// and must outlive the object.
class WindowLayout {
 public:
  WindowLayout(const CandidateWindowInput& input, const CandidateStyle& style, const Theme& theme,
               const TextMeasuring& measurer)
      : input_(input),
        style_(style),
        theme_(theme),
        measurer_(measurer),
        config_(style.layout.resolved(input.screenWidth)),
        horizontal_(style.orientation == CandidateOrientation::horizontal),
        opens_(input.expandedPanelOpens(style)),
        view_(input.expanded.value_or(ExpandedPanelInput())),
        minGlossLines_(std::max(input.minGlossLines, style.learningMode ? 1 : 0)) {}

  // The preedit line needs the width and row height of the candidates, the page buttons need the
  // rows at their final height, and the expand button needs to know whether page buttons stand
  // before it.
  CandidateWindowLayout run() {
    layRows();
    layPreedit();
    placePageButtons();
    placeExpandButton();
    widenForButtons();
    // The border is added to the size alone; the rectangles are not shifted by it. A negative
    // width counts as none.
    const double border = std::max(config_.borderWidth, 0.0);
    layout_.size = {width_ + 2 * border, height_ + 2 * border};
    return std::move(layout_);
  }

 private:
  void layRows() {
    int pageTotal = input_.pageTotal;
    rows(pageTotal);

    // The engine's page count is a guess until the end of the list is known.
    const CandidateExtent& extent = input_.page.extent;
    // An exhausted list with a known count of 0 tells nothing about pages, so the engine's count
    // stands.
    if (extent.knownCount > 0 || extent.state != CandidateExtentState::exhausted) {
      const int shown = layout_.row0Count;
      // On page 3 with offset 10 and 3 candidates shown, the question is whether anything may
      // follow the first 13. If so the total becomes 4, otherwise 3, whatever the engine said.
      const bool continues = extent.mayContinue(input_.page.pageOffset + shown);
      pageTotal = input_.pageCurrent + (continues ? 1 : 0);
      // With other page buttons there is other room for the candidates.
      if ((input_.pageTotal > 1) != (pageTotal > 1)) rows(pageTotal);
    }

    layout_.config = config_;
    layout_.orientation = style_.orientation;
    layout_.pageCurrent = input_.pageCurrent;
    // An open grid counts as a single page, which keeps the page buttons away.
    layout_.pageTotal = opens_ ? 1 : pageTotal;
    layout_.candidatesGreyed = input_.auxError && !layout_.rows.empty();
    // For an open grid, grid() has already set the highlighted cell, and the page's own value must
    // not overwrite it.
    if (!opens_) layout_.highlighted = input_.page.highlighted;
    if (layout_.rows.empty() || input_.auxError) layout_.highlighted = -1;
  }

  // May run twice for one layout, so what it stores is assigned and not added up.
  void rows(int pageTotal) {
    const std::vector<CandidateItem>& items = input_.page.items;
    if (opens_) return grid(pageTotal);

    const CandidateRowsRequest request{items,   style_.fontName,     style_.fontSize,
                                       config_, input_.letterLabels, theme_.typeScale()};
    // Room is kept as soon as the panel is allowed, even if it is not expandable yet;
    // placeExpandButton() asks for expandable.
    const bool keepsExpandRoom = horizontal_ && (view_.allowed || view_.expandable);
    CandidateLayoutResult result =
        horizontal_
            ? calculateHorizontalLayout(request, pageTotal, minGlossLines_,
                                        keepsExpandRoom ? expandedButtonWidth() : 0, measurer_)
            : calculateVerticalLayout(request, measurer_);
    // Counted before the rows are moved away by take().
    layout_.row0Count = static_cast<int>(result.rows.size());
    take(std::move(result));
  }

  void grid(int pageTotal) {
    int firstRow = view_.scrollRow;
    // 0 means that no number of rows is remembered, and the usual limit applies.
    const int gridRows = input_.expandedGridRows > 0 ? input_.expandedGridRows
                                                     : ExpandedPanelLimits::visibleGridRows;
    // The engine scrolls by its own count of rows; a shorter grid keeps its place.
    if (gridRows < ExpandedPanelLimits::visibleGridRows && input_.expandedFirstRow >= 0) {
      firstRow = input_.expandedFirstRow;
    }
    ExpandedLayoutResult result = calculateExpandedLayout(
        {.row0 = input_.page.items,
         .view = view_,
         .fontName = style_.fontName,
         .fontSize = style_.fontSize,
         .config = config_,
         .letterLabels = input_.letterLabels,
         .typeScale = theme_.typeScale(),
         .minGlossLines = std::max(input_.minExpandedGlossLines, minGlossLines_),
         .pageTotal = pageTotal,
         .panelWidth = input_.expandedPanelWidth,
         .gridRows = gridRows,
         .firstRow = firstRow},
        measurer_);
    layout_.highlighted = result.highlighted;
    layout_.row0Count = result.row0Count;
    layout_.expandedOpen = layout_.expandButtonOpen = true;
    layout_.panelWidth = result.panelWidth;
    layout_.gridRows = result.gridRows;
    layout_.firstRow = result.firstRow;
    layout_.gridRowPitch = result.gridRowPitch;
    layout_.expandButtonRect = result.expandButtonRect;
    layout_.scrollbarTrackRect = result.scrollbarTrackRect;
    layout_.scrollbarThumbRect = result.scrollbarThumbRect;
    take(std::move(result));
  }

  // Takes over what the plain and the expanded results have in common. Width and height start anew
  // here, so this has to come before layPreedit() adds to them.
  template <class Result>
  void take(Result result) {
    layout_.rows = std::move(result.rows);
    layout_.glossLines = result.glossLines;
    layout_.rowHeight = result.rowHeight;
    width_ = result.width;
    height_ = result.height;
  }

  void layPreedit() {
    // An empty text counts as no preedit: the layout then has none and isEmpty() can hold.
    if (!input_.preedit || input_.preedit->text.empty()) return;
    const FontSpec font = FontSpec::typographic(theme_.fontName, theme_.preeditFontSize);
    const RoundedMeasurer rounded(measurer_);
    const double textHeight = rounded.lineHeight(font);
    PreeditGeometry geometry = calculatePreeditGeometry(
        {.input = *input_.preedit,
         .config = config_,
         .rowHeight = layout_.rowHeight,
         .textHeight = textHeight,
         .currentWidth = width_,
         .auxError = input_.auxError,
         .markAuxError = theme_.highContrast,
         .icon = input_.preeditIcon,
         .measure = [&](std::string_view text) { return rounded.width(text, font); }});

    // The whole content moves down by the line and one spacing. Empty rectangles stay as they are,
    // so a missing comment or button is still recognised as missing.
    const double down = geometry.contentHeight + config_.spacing;
    for (CandidateRow& row : layout_.rows) {
      for (Rect* rect : {&row.labelRect, &row.textRect, &row.commentRect, &row.highlightRect,
                         &row.markRect, &row.glossRect}) {
        *rect = rect->shiftedDown(down);
      }
    }
    // These are set by now only if the grid is open. The page buttons are not in the list because
    // they are placed later, from rows that have already moved.
    for (Rect* rect :
         {&layout_.expandButtonRect, &layout_.scrollbarTrackRect, &layout_.scrollbarThumbRect}) {
      *rect = rect->shiftedDown(down);
    }
    width_ = std::max(width_, geometry.requiredWidth);
    height_ += down;
    // Without candidates there is no row height yet, so the height of the preedit text takes its
    // place.
    if (layout_.rowHeight <= 0) layout_.rowHeight = textHeight;
    layout_.preedit = std::move(geometry);
    layout_.preeditText = input_.preedit->text;
    layout_.preeditCursor = input_.preedit->cursor;
  }

  // In a horizontal window the buttons follow the last candidate and take its height; in a
  // vertical one they stand below its text, at the left margin.
  void placePageButtons() {
    if (opens_ || layout_.pageTotal <= 1 || layout_.rows.empty()) return;
    const CandidateRow& last = layout_.rows.back();
    Rect previous;
    if (horizontal_) {
      previous = last.highlightRect;
      previous.x = last.highlightRect.right() + buttons.leadingGap;
    } else {
      previous = {config_.marginX, last.textRect.bottom(), 0, last.textRect.height};
    }
    previous.width = buttons.buttonWidth;
    layout_.previousButtonRect = previous;
    layout_.nextButtonRect = previous.shiftedRight(buttons.buttonWidth + buttons.gap);
    hasPageButtons_ = true;
  }

  void placeExpandButton() {
    if (opens_ || !horizontal_ || !view_.expandable || layout_.rows.empty()) return;
    // Relies on placePageButtons() having run: the button follows the next-page button if there is
    // one, otherwise the last candidate, with the wider or narrower gap that belongs to each.
    const Rect& beside =
        hasPageButtons_ ? layout_.nextButtonRect : layout_.rows.back().highlightRect;
    const double gap = hasPageButtons_ ? buttons.gap : buttons.leadingGap;
    layout_.expandButtonRect = {beside.right() + gap, beside.y, expandedButtonWidth(),
                                beside.height};
  }

  void widenForButtons() {
    // A button that was not placed has its right edge at 0 and changes nothing. With width 200,
    // margin 12 and a button ending at 210, the width becomes 222.
    const auto include = [&](const Rect& button) {
      if (width_ < button.right()) width_ = button.right() + config_.marginX;
    };
    include(layout_.expandButtonRect);
    if (!hasPageButtons_) return;
    include(layout_.nextButtonRect);
    // Horizontal buttons share the height of the row, so the window grows downwards for vertical
    // ones alone.
    if (!horizontal_) {
      height_ =
          std::max(height_, layout_.nextButtonRect.bottom() +
                                (style_.skinApplied ? config_.marginY : config_.hilitePaddingY));
    }
  }

  const CandidateWindowInput& input_;
  const CandidateStyle& style_;
  const Theme& theme_;
  const TextMeasuring& measurer_;
  const LayoutConfig config_;
  const bool horizontal_;
  const bool opens_;
  // An empty panel stands in when the input has none, so the flags can be read without asking
  // first.
  const ExpandedPanelInput view_;
  const int minGlossLines_;

  // Both are without the border, which run() adds at the end.
  double width_ = 0;
  double height_ = 0;
  bool hasPageButtons_ = false;
  CandidateWindowLayout layout_;
};

}  // namespace

// The icon, the screen width and the remembered values are not part of the content and keep their
// defaults; the caller has to fill them in.
CandidateWindowInput CandidateWindowInput::make(const CandidateWindowContent& content) {
  return {.page = content.page,
          .pageCurrent = content.pageCurrent,
          .pageTotal = content.pageTotal,
          .preedit = content.preedit,
          .letterLabels = content.letterLabels,
          .auxError = content.auxError,
          .expanded = content.expanded};
}

// Opens only in a horizontal window and if the grid belongs to the page on show: once the page
// offset differs from row0Offset, the grid is out of date and the plain row is laid out.
bool CandidateWindowInput::expandedPanelOpens(const CandidateStyle& style) const {
  return style.orientation == CandidateOrientation::horizontal && expanded && expanded->open &&
         expanded->columns >= 1 && !page.items.empty() && expanded->row0Offset == page.pageOffset;
}

bool CandidateWindowLayout::canPage(CandidatePageDirection direction) const {
  if (rows.empty()) return false;
  return direction == CandidatePageDirection::next ? pageCurrent < pageTotal : pageCurrent > 1;
}

// Names what is under the pointer even if a click there would do nothing, as with the next-page
// button on the last page. Buttons go before candidates.
CandidateHit CandidateWindowLayout::hit(Point point) const {
  using Kind = CandidateHit::Kind;
  if (expandButtonRect.contains(point)) return {Kind::expandButton};
  if (previousButtonRect.contains(point)) return {Kind::previousPage};
  if (nextButtonRect.contains(point)) return {Kind::nextPage};
  for (const CandidateRow& row : rows) {
    if (row.highlightRect.contains(point)) return {Kind::candidate, row.index};
  }
  return {};
}

CandidateHit CandidateWindowLayout::clickAction(Point point) const {
  using Kind = CandidateHit::Kind;
  if (rows.empty()) return {};
  if (expandButtonRect.contains(point)) return {Kind::expandButton};
  if (previousButtonRect.contains(point) && canPage(CandidatePageDirection::previous)) {
    return {Kind::previousPage};
  }
  if (nextButtonRect.contains(point) && canPage(CandidatePageDirection::next)) {
    return {Kind::nextPage};
  }
  // A cell with a global index is reported by its place in the whole list, the others by their
  // index on the page.
  for (const CandidateRow& row : rows) {
    if (!row.highlightRect.contains(point)) continue;
    if (row.globalIndex) return {Kind::globalCandidate, *row.globalIndex};
    return {Kind::candidate, row.index};
  }
  return {};
}

Rect CandidateWindowLayout::rect(const CandidateHit& hit) const {
  using Kind = CandidateHit::Kind;
  switch (hit.kind) {
    case Kind::none:
      return {};
    case Kind::previousPage:
      return previousButtonRect;
    case Kind::nextPage:
      return nextButtonRect;
    case Kind::expandButton:
      return expandButtonRect;
    case Kind::candidate:
    case Kind::globalCandidate:
      break;
  }
  for (const CandidateRow& row : rows) {
    // A row without a global index equals no number, so a globalCandidate hit cannot find it by
    // mistake.
    const bool matches =
        hit.kind == Kind::candidate ? row.index == hit.index : row.globalIndex == hit.index;
    if (matches) return row.highlightRect;
  }
  return {};
}

CandidateWindowLayout calculateCandidateWindowLayout(const CandidateWindowInput& input,
                                                     const CandidateStyle& style,
                                                     const Theme& theme,
                                                     const TextMeasuring& measurer) {
  return WindowLayout(input, style, theme, measurer).run();
}

}  // namespace kolva
