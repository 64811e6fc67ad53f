/*
 * Turns one page of candidates into rows with rectangles for label, text, comment, mark and gloss.
 * Both layouts first let the row height grow to the tallest text, then measure the cells, then
 * place them until the room ends, and last work out the size of the window. The order matters,
 * because slack, mark width and every vertical position come from the final row height. Across,
 * glosses are wrapped below their candidates; down, they share one column and lose senses that do
 * not fit. A single row that is too wide has its text shortened in the middle.
 */
#include "KolvaIME/window/candidate_rows.h"

#include <algorithm>
#include <cmath>

#include "KolvaIME/window/gloss_text.h"
#include "platform/encodings.h"

namespace kolva {
namespace {

// Used when the configuration sets no positive maximum.
constexpr double defaultMaxWidth = 600;
constexpr double pageButtonsWidth = 34;
constexpr double expandButtonGap = 2;
constexpr size_t allSenses = std::string::npos;

// Fonts and measures of one layout.
struct Measures {
  // The row height is measured with `measurer` and `textFont`, so those members have to stay
  // declared before it. `extents` points into `base`, which must outlive this object, and is null
  // when `base` cannot tell drawn heights.
  Measures(const CandidateRowsRequest& request, const TextMeasuring& base)
      : measurer(base),
        extents(dynamic_cast<const TextExtentMeasuring*>(&base)),
        textFont(FontSpec::typographic(request.fontName, request.fontSize)),
        labelFont(TypeScale::font(request.fontName, request.fontSize, request.typeScale.label)),
        commentFont(TypeScale::font(request.fontName, request.fontSize, request.typeScale.comment)),
        glossFont(FontSpec::typographic(request.fontName, glossFontPoint(request.fontSize))),
        rowHeight(measurer.lineHeight(textFont)) {}

  void growRowFor(const std::string& text, const FontSpec& font) {
    if (!extents || text.empty()) return;
    // Some glyphs are drawn taller than the line: a line height of 20 and a drawn height of 23.4
    // give 24. The row never shrinks.
    rowHeight = std::max(rowHeight, std::ceil(extents->drawnHeight(text, font)));
  }

  RoundedMeasurer measurer;
  const TextExtentMeasuring* extents;
  FontSpec textFont;
  FontSpec labelFont;
  FontSpec commentFont;
  FontSpec glossFont;
  double rowHeight;
};

// One item before it has a place.
struct Cell {
  std::string label;
  std::string comment;
  double labelWidth;
  double textWidth;
  double commentWidth;
  double markWidth;
};

// Call it after the last `growRowFor`, because the mark's width follows the row height.
std::vector<Cell> measureCells(const CandidateRowsRequest& request, const Measures& m) {
  std::vector<Cell> cells;
  for (const CandidateItem& item : request.items) {
    Cell cell;
    cell.label = candidateLabel(static_cast<int>(cells.size()), request.letterLabels);
    cell.comment = formatCandidateComment(item.comment);
    cell.labelWidth = m.measurer.width(cell.label, m.labelFont);
    cell.textWidth = m.measurer.width(item.text, m.textFont);
    cell.commentWidth = m.measurer.width(cell.comment, m.commentFont);
    cell.markWidth = item.recommended ? recommendationMarkWidth(m.rowHeight) : 0;
    cells.push_back(std::move(cell));
  }
  return cells;
}

CandidateLayoutResult emptyLayout(const CandidateRowsRequest& request, const Measures& m) {
  const double lineHeight = m.measurer.lineHeight(m.textFont);
  return {.width = request.config.minWidth,
          .height = lineHeight + 2 * request.config.marginY,
          .rowHeight = lineHeight};
}

// A single candidate may be wider than the window: its middle goes. True when it
// did; text and comment then end where they now end.
bool shortenText(CandidateRow* row, double available, double commentWidth, double slack,
                 const Measures& m) {
  // The room may come out negative when label and comment take more than there is; it then counts
  // as none.
  std::string text = truncateMiddle(row->text, m.textFont, std::max(available, 0.0), m.measurer);
  if (text == row->text) return false;
  row->text = std::move(text);
  const double end = row->textRect.left() + m.measurer.width(row->text, m.textFont);
  row->textRect = row->textRect.settingRight(end + slack);
  if (!row->comment.empty()) {
    // The comment moves up to the new end of the text but keeps its own width.
    row->commentRect = Rect::edges(end, row->commentRect.top(), end + commentWidth + slack,
                                   row->commentRect.bottom());
  }
  return true;
}

Rect padded(const Rect& rect, const LayoutConfig& config) {
  return Rect::edges(rect.left() - config.hilitePaddingX, rect.top() - config.hilitePaddingY,
                     rect.right() + config.hilitePaddingX, rect.bottom() + config.hilitePaddingY);
}

}  // namespace

std::vector<CandidateRow::GlossLine> CandidateRow::glossLines() const {
  if (gloss.empty()) return {};
  // Without a line height the gloss is one line, whatever it contains.
  if (glossLineHeight <= 0) return {{gloss, glossRect}};
  std::vector<GlossLine> lines;
  double top = glossRect.top();
  size_t start = 0;
  while (true) {
    const size_t end = gloss.find('\n', start);
    // At the last line `end` is `npos`, and the length reaches past the end, so `substr` takes the
    // rest. "a\nb" from 30 with lines of 12 gives "a" at 30 to 42 and "b" at 42 to 54.
    lines.push_back({gloss.substr(start, end - start),
                     Rect::edges(glossRect.left(), top, glossRect.right(), top + glossLineHeight)});
    if (end == gloss.npos) return lines;
    top += glossLineHeight;
    start = end + 1;
  }
}

CandidateLayoutResult calculateHorizontalLayout(const CandidateRowsRequest& request, int pageTotal,
                                                int minGlossLines, double expandButtonWidth,
                                                const TextMeasuring& measurer) {
  const LayoutConfig& config = request.config;
  Measures m(request, measurer);
  if (request.items.empty()) return emptyLayout(request, m);
  // All items count, even those that later find no room, so the height does not depend on how many
  // fit.
  for (const CandidateItem& item : request.items) {
    m.growRowFor(item.text, m.textFont);
    m.growRowFor(formatCandidateComment(item.comment), m.textFont);
  }
  const double slack = renderSlack(m.rowHeight);
  const std::vector<Cell> cells = measureCells(request, m);

  // Room at the right end for the page buttons and the expand button.
  double reserve = 0;
  // With several pages and an expand button 20 wide, this gives 34 + 20 + 2 = 56 before the gap in
  // front of the buttons is added.
  if (pageTotal > 1) reserve = pageButtonsWidth;
  if (expandButtonWidth > 0) reserve += expandButtonWidth + (pageTotal > 1 ? expandButtonGap : 0);
  if (reserve > 0) {
    reserve += std::max(config.hilitePaddingX + PageNavigationMetrics::standard.leadingGap -
                            config.candidateSpacing,
                        0.0);
  }
  const double maxWidth = config.maxWidth > 0 ? config.maxWidth : defaultMaxWidth;
  const double usable = reserve > 0 ? std::max(maxWidth - reserve, 1.0) : maxWidth;
  // The reserve is added again at the end, so it is taken off here; the minimum may not pass the
  // usable width.
  const double minWidth = std::min(std::max(config.minWidth - reserve, 0.0), usable);

  const double glossLineHeight = m.measurer.lineHeight(m.glossFont);
  const auto glossWidthOf = [&](std::string_view line) {
    return m.measurer.width(line, m.glossFont);
  };

  CandidateLayoutResult result;
  int glossLines = std::max(minGlossLines, 0);
  const double top = config.marginY;
  const double bottom = top + m.rowHeight;
  double x = config.marginX;
  for (size_t i = 0; i < cells.size(); i++) {
    const Cell& cell = cells[i];
    const CandidateItem& item = request.items[i];

    std::vector<std::string> lines;
    double glossWidth = 0;
    if (!item.gloss.empty()) {
      // A line of a gloss may be ten line heights wide before it wraps.
      lines = wrapGlossLines(glossAllSenses(item.gloss), 10 * glossLineHeight, glossWidthOf);
      double widest = 0;
      for (const std::string& line : lines) widest = std::max(widest, glossWidthOf(line));
      // A twentieth more than measured, besides the slack: with a slack of 5, a widest line of 100
      // gets 110.
      if (widest > 0) glossWidth = widest + slack + std::floor(widest / 20);
    }
    // The wider of the gloss and the candidate above it decides, so neighbours' glosses do not
    // overlap.
    const double cellWidth =
        std::max(glossWidth, slack + cell.textWidth + cell.commentWidth + cell.markWidth +
                                 cell.labelWidth + config.hiliteSpacing);
    const bool isFirst = i == 0;
    // The first candidate is placed however wide it is. With a margin of 10, a spacing of 8 and
    // 300 usable, the limit is 310: at 200, a cell of 100 ends at 308 and fits, one of 103 does
    // not. Nothing after the first misfit is tried, so the indices stay without gaps.
    if (!isFirst && x + cellWidth + config.candidateSpacing > usable + config.marginX) break;

    CandidateRow row;
    row.index = static_cast<int>(i);
    row.label = cell.label;
    row.text = item.text;
    row.comment = cell.comment;
    row.recommended = item.recommended;
    row.labelRect = Rect::edges(x, top, x + cell.labelWidth, bottom);
    const double textLeft = row.labelRect.right() + config.hiliteSpacing;
    const double textEnd = textLeft + cell.textWidth;
    // The slack only widens the rectangle for glyphs that reach out; the comment starts where the
    // measured text ends.
    row.textRect = Rect::edges(textLeft, top, textEnd + slack, bottom);
    if (!row.comment.empty()) {
      row.commentRect = Rect::edges(textEnd, top, textEnd + cell.commentWidth + slack, bottom);
    }
    const double contentRight = row.contentRight();
    // Without a recommendation the mark has no width, and its right edge is still the end of the
    // content.
    row.markRect = Rect::edges(contentRight, top, contentRight + cell.markWidth, bottom);
    if (!lines.empty()) {
      // `CandidateRow::glossLines` splits the text at these line breaks again.
      for (const std::string& line : lines) row.gloss += (row.gloss.empty() ? "" : "\n") + line;
      row.glossLineHeight = glossLineHeight;
      row.glossRect =
          Rect::edges(x, bottom, x + glossWidth, bottom + glossLineHeight * lines.size());
      glossLines = std::max(glossLines, static_cast<int>(lines.size()));
    }
    // Ends at the text for now, because the number of gloss lines is known only after the last
    // row.
    row.highlightRect = padded(
        Rect::edges(x, top, std::max(row.markRect.right(), row.glossRect.right()), bottom), config);
    result.rows.push_back(std::move(row));
    x += cellWidth + config.candidateSpacing;
  }

  const double glossHeight = glossLineHeight * glossLines;
  // All highlights grow by the same height, also those of rows with a shorter gloss or none.
  for (CandidateRow& row : result.rows) {
    row.highlightRect = row.highlightRect.settingBottom(row.highlightRect.bottom() + glossHeight);
  }

  // Only a row that stands alone can be wider than the window, because a second one is placed only
  // where it fits.
  if (result.rows.size() == 1) {
    CandidateRow& row = result.rows[0];
    const double available = usable - 2 * config.marginX -
                             (row.textRect.left() - row.labelRect.left()) -
                             config.candidateSpacing - cells[0].commentWidth - slack;
    if (shortenText(&row, available, cells[0].commentWidth, slack, m)) {
      // The mark and the highlight follow the shortened text, but the highlight still covers a
      // wider gloss.
      row.markRect.x = row.contentRight();
      row.highlightRect = row.highlightRect.settingRight(
          std::max(row.markRect.right(), row.glossRect.right()) + config.hilitePaddingX);
    }
  }

  // There is at least one row, as the first item is always placed.
  const CandidateRow& last = result.rows.back();
  const double contentEnd =
      std::max({last.contentRight(), last.markRect.right(), last.glossRect.right()}) +
      config.candidateSpacing;
  // With a maximum of 600 and a reserve of 56, content of 700 is cut to 544, and the window is 600
  // wide.
  result.width = reserve + std::max(std::min(usable, config.marginX + contentEnd), minWidth);
  result.height = 2 * config.marginY + m.rowHeight + glossHeight;
  result.rowHeight = m.rowHeight;
  result.glossLines = glossLines;
  return result;
}

CandidateLayoutResult calculateVerticalLayout(const CandidateRowsRequest& request,
                                              const TextMeasuring& measurer) {
  const LayoutConfig& config = request.config;
  Measures m(request, measurer);
  if (request.items.empty()) return emptyLayout(request, m);
  for (const CandidateItem& item : request.items) {
    m.growRowFor(item.text, m.textFont);
    m.growRowFor(formatCandidateComment(item.comment), m.textFont);
    // Here the gloss stands in the same row as the text, so it can raise the row too.
    m.growRowFor(glossDisplayText(item.gloss, allSenses), m.glossFont);
  }
  const double rowHeight = m.rowHeight;
  const double slack = renderSlack(rowHeight);
  const std::vector<Cell> cells = measureCells(request, m);

  double widestLabel = 0;
  double widestContent = 0;
  double widestGloss = 0;
  for (size_t i = 0; i < cells.size(); i++) {
    const Cell& cell = cells[i];
    widestLabel = std::max(widestLabel, cell.labelWidth);
    // Text, comment and mark are added up for each item first; the widest sum makes the column.
    widestContent =
        std::max(widestContent, slack + cell.textWidth + cell.commentWidth + cell.markWidth);
    widestGloss = std::max(
        widestGloss,
        m.measurer.width(glossDisplayText(request.items[i].gloss, allSenses), m.glossFont));
  }
  const double glossPadding = widestGloss > 0 ? slack + std::floor(widestGloss / 20) : 0;
  double glossColumn = widestGloss + glossPadding;

  const double labelRight = config.marginX + widestLabel;
  const double textLeft = labelRight + config.hiliteSpacing;
  const double maxWidth = config.maxWidth > 0 ? config.maxWidth : defaultMaxWidth;
  // The room right of the labels, for the text, the gap and the gloss.
  const double available = maxWidth - textLeft - config.hilitePaddingX - config.marginX;
  double glossGap = 0;
  if (glossColumn > 0) {
    glossGap = std::floor(rowHeight * 3 / 5);
    // The gloss gives way first, but not below four row heights. With rows of 20 the gap is 12; if
    // 400 is available, content of 200 and a gloss of 300 leave the gloss 188.
    if (available < glossGap + widestContent + glossColumn) {
      glossColumn = std::max(4 * rowHeight, available - widestContent - glossGap);
    }
  }
  // When that is not enough, the text gives way. With 400 available, content of 350 and a gloss
  // already down to 80, the text gets 400 - 12 - 80 = 308.
  const double contentColumn = available < widestContent + glossGap + glossColumn
                                   ? std::max(available - glossGap - glossColumn, 0.0)
                                   : widestContent;
  const double contentRight = textLeft + contentColumn;
  const double glossLeft = contentRight + glossGap;
  const double right = glossColumn > 0 ? glossLeft + glossColumn : contentRight;

  CandidateLayoutResult result;
  double y = config.marginY;
  for (size_t i = 0; i < cells.size(); i++) {
    // The lower margin counts as well. Even the first row can be refused, so the code below has to
    // cope with no rows.
    if (config.maxHeight > 0 && y + rowHeight + config.marginY > config.maxHeight) break;
    const Cell& cell = cells[i];
    const CandidateItem& item = request.items[i];
    const double bottom = y + rowHeight;
    const double textEnd = textLeft + cell.textWidth;

    CandidateRow row;
    row.index = static_cast<int>(i);
    row.label = cell.label;
    row.text = item.text;
    row.comment = cell.comment;
    row.recommended = item.recommended;
    row.labelRect = Rect::edges(config.marginX, y, labelRight, bottom);
    // Without a comment the text has the whole column; with one it ends where it was measured, so
    // that the comment follows directly.
    if (row.comment.empty()) {
      row.textRect = Rect::edges(textLeft, y, contentRight, bottom);
    } else {
      row.textRect = Rect::edges(textLeft, y, textEnd + slack, bottom);
      row.commentRect = Rect::edges(textEnd, y, textEnd + cell.commentWidth + slack, bottom);
    }
    if (row.recommended) {
      const double mark = row.comment.empty() ? textEnd + slack : row.commentRect.right();
      row.markRect = Rect::edges(mark, y, mark + cell.markWidth, bottom);
    }
    if (size_t senses = decodeCandidateGloss(item.gloss).size(); senses > 0) {
      row.gloss = glossDisplayText(item.gloss, senses);
      // Asks for one sense fewer until the gloss fits. A single sense stays even if it is too
      // wide.
      while (senses > 1 && m.measurer.width(row.gloss, m.glossFont) + glossPadding > glossColumn) {
        row.gloss = glossDisplayText(item.gloss, --senses);
      }
      row.glossRect = Rect::edges(glossLeft, y, right, bottom);
    }
    row.highlightRect = padded(Rect::edges(config.marginX, y, right, bottom), config);
    result.rows.push_back(std::move(row));
    y = bottom + config.rowSpacing;
  }

  // Other rows keep their full text even if it is wider than the column.
  if (result.rows.size() == 1) {
    shortenText(&result.rows[0], contentColumn - cells[0].commentWidth - slack,
                cells[0].commentWidth, slack, m);
  }

  const auto n = static_cast<double>(result.rows.size());
  result.width = config.marginX + config.hilitePaddingX + right;
  if (config.maxWidth > 0) result.width = std::min(result.width, config.maxWidth);
  // Without rows, `n - 1` would take off a spacing; the limit leaves just the two margins.
  result.height = 2 * config.marginY + n * rowHeight + std::max(n - 1, 0.0) * config.rowSpacing;
  result.rowHeight = rowHeight;
  return result;
}

std::string candidateLabel(int index, bool letters) {
  std::string label;
  if (letters) {
    // The sum is made in 64 bits so that a large index cannot overflow. Negative indices, values
    // past the last Unicode character and surrogates give no letter, and the label is then just
    // ".".
    const int64_t letter = int64_t{'a'} + index;
    const bool isCharacter = index >= 0 && letter <= 0x10FFFF && (letter & ~0x7FF) != 0xD800;
    if (isCharacter) platform::append_utf8(&label, static_cast<char32_t>(letter));
  } else {
    // Index 0 gives 1, index 8 gives 9 and index 9 gives 0. `abs` keeps a negative index from
    // leaving the digits.
    label = static_cast<char>('0' + std::abs((index + 1) % 10));
  }
  return label + ".";
}

// The space in front is part of the measured comment, so the rows need no gap of their own. An
// empty comment stays empty, which the layouts test for.
std::string formatCandidateComment(const std::string& comment) {
  return comment.empty() ? "" : " (" + comment + ")";
}

// A row of 20 gets 5; a row of 6 would get 1 and is raised to 2.
double renderSlack(double rowHeight) { return std::max(std::floor(rowHeight * 0.25), 2.0); }

// Rounded down to a whole point: a row of 20 gives 9.
double recommendationMarkWidth(double rowHeight) { return std::floor(rowHeight * 9 / 20); }

// Four fifths in whole numbers: 16 gives 12. From 10 down to the smallest size the result is 8.
int glossFontPoint(int fontSize) { return fontSize > 9 ? fontSize * 4 / 5 : 8; }

}  // namespace kolva
