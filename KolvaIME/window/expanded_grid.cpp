/*
 * Lays out a scrollable grid of candidates and yields rectangles for the cells, the expand button
 * and the scrollbar. GridLayout first measures the page row with the ordinary horizontal layout,
 * whose height and width set the scale for the grid. From that it derives the columns, wraps the
 * glosses of the highlighted row and picks the rows on screen, and only then places anything. The
 * two functions at the end estimate how wide a cell must be for its comment, by comparing measured
 * characters with a table of reference advances.
 */
#include "KolvaIME/window/expanded_grid.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <string_view>

#include "KolvaIME/window/gloss_text.h"
#include "platform/encodings.h"

namespace kolva {
namespace {

constexpr int cellUnits = 6;
constexpr int hintPercent = 74;
constexpr double scrollbarWidth = 4;
constexpr double shortestThumb = 12;

// Advances of the printable ASCII characters, in thousandths of an em.
constexpr int advances[] = {
    296,  313, 436, 638, 586, 890, 870, 256,  334, 334, 455, 742, 241, 433, 241, 427,  // space
    586,  586, 586, 586, 586, 586, 586, 586,  586, 586, 241, 241, 742, 742, 742, 483,  // 0
    1031, 704, 627, 669, 762, 550, 531, 744,  773, 294, 396, 635, 513, 977, 813, 815,  // @
    612,  815, 653, 577, 573, 747, 676, 1018, 645, 604, 620, 334, 416, 334, 742, 448,  // P
    295,  553, 639, 501, 640, 567, 347, 640,  616, 266, 267, 544, 266, 937, 616, 636,  // `
    639,  640, 382, 463, 373, 616, 525, 790,  507, 529, 492, 334, 269, 334, 742,       // p
};
// The table is indexed by character - 32, so it needs one entry for each code from 32 to 126.
static_assert(std::size(advances) == 127 - 32);

constexpr std::u32string_view middleDotAndVowels = U"·āáǎàēéěèīíǐìōóǒòūúǔùüǖǘǚǜ中";

// Keeps references to the request and to what the request refers to, so all of it must outlive
// this object. The const members are initialised in the order of their declaration, and columns_
// and cellCount_ read view_, which must therefore stay declared before them.
class GridLayout {
 public:
  GridLayout(const ExpandedLayoutRequest& request, const TextMeasuring& base)
      : r_(request),
        view_(request.view),
        config_(request.config),
        measurer_(base),
        columns_(std::clamp(view_.columns, 1, ExpandedPanelLimits::maximumColumns)),
        cellCount_(static_cast<int>(std::min(view_.cells.size(), view_.places.size()))),
        textFont_(FontSpec::typographic(request.fontName, request.fontSize)),
        labelFont_(TypeScale::font(request.fontName, request.fontSize, request.typeScale.label)),
        commentFont_(
            TypeScale::font(request.fontName, request.fontSize, request.typeScale.comment)),
        glossFont_(FontSpec::typographic(request.fontName, glossFontPoint(request.fontSize))) {
    // The order matters: columns need slack_ and pageRowWidth_ from the page row, glosses need
    // columnPitch_, and the choice of rows needs highlightRow_, which wrapGlosses() finds.
    measurePageRow(base);
    measureColumns();
    wrapGlosses();
    chooseVisibleRows();
  }

  ExpandedLayoutResult run() {
    placeCells();
    placeButtonAndScrollbar();
    result_.row0Shown = firstRow_ == 0;
    result_.width = result_.panelWidth = width_;
    result_.height = height();
    result_.rowHeight = rowHeight_;
    result_.glossLines = glossLines_;
    result_.firstRow = firstRow_;
    result_.gridRows = gridRows_;
    result_.gridRowPitch = rowPitch_;
    // This empties result_, so run() serves for one call only.
    return std::move(result_);
  }

 private:
  void measurePageRow(const TextMeasuring& base) {
    const int n = static_cast<int>(r_.row0.size());
    // A row0Count of 0 or less means the whole page; a larger one is cut to the items present.
    result_.row0Count = view_.row0Count > 0 ? std::min(view_.row0Count, n) : n;
    const std::vector<CandidateItem> items(r_.row0.begin(), r_.row0.begin() + result_.row0Count);
    const CandidateLayoutResult row = calculateHorizontalLayout(
        {items, r_.fontName, r_.fontSize, config_, r_.letterLabels, r_.typeScale}, r_.pageTotal,
        r_.minGlossLines, expandedButtonWidth(), base);
    rowHeight_ = row.rowHeight;
    pageRowWidth_ = row.width;
    slack_ = renderSlack(rowHeight_);
    cellHeight_ = rowHeight_ + 2 * config_.hilitePaddingY;
    // With a row height of 24, a vertical padding of 2 and a spacing of 6, a cell is 28 high and
    // rows start 34 apart.
    rowPitch_ = config_.rowSpacing + cellHeight_;
  }

  void measureColumns() {
    // The widest label sets the room for all of them, so that texts line up within a column.
    for (int i = 0; i < columns_; i++) {
      labelWidth_ =
          std::max(labelWidth_, measurer_.width(candidateLabel(i, r_.letterLabels), labelFont_));
    }
    // Spacing counts from content to content, but highlights reach into it from both sides:
    // spacing 16 with padding 6 leaves a gap of 4.
    cellGap_ = std::max(config_.candidateSpacing - 2 * config_.hilitePaddingX, 0.0);
    inset_ = std::max(config_.marginX - config_.hilitePaddingX, 0.0);
    const double rightEdge = scrollbarWidth + expandedButtonWidth();

    // A width given by the caller is kept as it is; the columns then share whatever it offers.
    width_ = r_.panelWidth;
    if (width_ <= 0) {
      const double unit = expandedUnitWidth(textFont_, commentFont_, measurer_);
      const double cell = std::max(config_.expandedCellMinWidth,
                                   cellGap_ + 2 * config_.hilitePaddingX + slack_ + labelWidth_ +
                                       config_.hiliteSpacing + cellUnits * unit);
      // Each cell includes the gap after it, and the last needs none. Three cells of 100 with gap
      // 4, inset 10 and right edge 30 make 20 + 300 - 4 + 30 = 346. The pitch below undoes this:
      // (346 - 20 - 30 + 4) / 3 = 100.
      width_ = std::max(2 * inset_ + columns_ * cell - cellGap_ + rightEdge, pageRowWidth_);
    }
    columnPitch_ =
        std::max(std::floor((width_ - 2 * inset_ - rightEdge + cellGap_) / columns_), 1.0);
  }

  int span(const ExpandedCellPlace& place) const { return std::clamp(place.span, 1, columns_); }

  // Only the highlighted row shows its translations.
  void wrapGlosses() {
    glossLineHeight_ = measurer_.lineHeight(glossFont_);
    // The minimum is reserved even when no cell is highlighted, so the height does not depend on
    // that.
    glossLines_ = std::max(r_.minGlossLines, 0);
    for (int i = 0; i < cellCount_; i++) {
      if (view_.firstIndex + i == view_.highlighted) highlightRow_ = view_.places[i].row;
    }
    // This must come before the return, since placeCell() looks up an entry for each cell it
    // places.
    cellGlosses_.resize(cellCount_);
    if (highlightRow_ < 0) return;
    for (int i = 0; i < cellCount_; i++) {
      const std::string& gloss = view_.cells[i].gloss;
      if (view_.places[i].row != highlightRow_ || gloss.empty()) continue;
      const double available =
          columnPitch_ * span(view_.places[i]) - cellGap_ - 2 * config_.hilitePaddingX - slack_;
      // Wrapping at 20/21 of the room leaves a small reserve at the right: 210 becomes 200. The
      // lower limit of 1 covers cells with no room left.
      cellGlosses_[i] = wrapGlossLines(
          glossAllSenses(gloss), std::max(std::floor(available * 20 / 21), 1.0),
          [this](std::string_view line) { return measurer_.width(line, glossFont_); });
      // The longest gloss decides the height for the whole row.
      glossLines_ = std::max(glossLines_, static_cast<int>(cellGlosses_[i].size()));
    }
  }

  void chooseVisibleRows() {
    lastRow_ = std::max(view_.knownRows - 1, 0);
    for (int i = 0; i < cellCount_; i++) lastRow_ = std::max(lastRow_, view_.places[i].row);

    gridRows_ = std::min(ExpandedPanelLimits::visibleGridRows, std::max(r_.gridRows, 1));
    // When all rows are known the grid shrinks to them, but keeps one row below the first. With
    // lastRow_ at 2 it has two grid rows, three visible in all.
    if (!view_.hasMore) gridRows_ = std::min(gridRows_, std::max(lastRow_, 1));
    visibleRows_ = gridRows_ + 1;

    firstRow_ = std::max(r_.firstRow, 0);
    // Scrolling stops when the last row reaches the bottom: with lastRow_ 9 and five visible rows,
    // a request for row 8 becomes 5.
    if (!view_.hasMore && firstRow_ + visibleRows_ - 1 > lastRow_) {
      firstRow_ = std::max(lastRow_ - visibleRows_ + 1, 0);
    }
    // The cells may start at a later row, and rows above the first cell would be blank.
    if (cellCount_ > 0) firstRow_ = std::max(firstRow_, view_.places[0].row);
    // The highlighted row has the last word over the limits above. If it is row 7 while rows 1 to
    // 5 are visible, firstRow_ moves to 3.
    if (highlightRow_ >= 0) {
      firstRow_ = std::min(firstRow_, highlightRow_);
      if (highlightRow_ >= firstRow_ + visibleRows_) firstRow_ = highlightRow_ - visibleRows_ + 1;
    }
  }

  double glossBlock() const { return glossLineHeight_ * glossLines_; }

  double height() const {
    // The first gridRows_ rows count with their spacing, the last one without. The gloss block is
    // included once, as only one row opens up.
    return 2 * config_.marginY + glossBlock() + gridRows_ * rowPitch_ + rowHeight_;
  }

  void placeCells() {
    int rowStart = 0;
    for (int i = 0; i < cellCount_; i++) {
      const bool startsRow = i == 0 || view_.places[i].row != view_.places[i - 1].row;
      // The position counts from the first cell of the row, so cells of one row must be adjacent
      // in the list. Rows 0, 0, 0, 1, 1 give positions 0, 1, 2, 0, 1.
      if (startsRow) rowStart = i;
      const int line = view_.places[i].row - firstRow_;
      if (line >= 0 && line < visibleRows_) placeCell(i, i - rowStart, line);
    }
  }

  void placeCell(int i, int positionInRow, int line) {
    const CandidateItem& item = view_.cells[i];
    const ExpandedCellPlace& place = view_.places[i];
    const int global = view_.firstIndex + i;
    const bool isHighlightedRow = place.row == highlightRow_;

    double y = config_.marginY + line * rowPitch_;
    // Rows below the highlighted one make way for its glosses. Without a highlight the first test
    // fails, because -1 is less than firstRow_.
    if (highlightRow_ >= firstRow_ && line > highlightRow_ - firstRow_) y += glossBlock();
    const double bottom = y + rowHeight_;
    // A wide cell is moved left until its span fits: with five columns, a span of 2 at column 4
    // starts at column 3.
    const int column = std::min(std::max(place.column, 0), columns_ - span(place));
    const double left = inset_ + column * columnPitch_;
    const double right = left + span(place) * columnPitch_ - cellGap_;

    CandidateRow row;
    row.index = static_cast<int>(result_.rows.size());
    row.label = candidateLabel(positionInRow, r_.letterLabels);
    // A hidden label still takes its room, so the text does not shift when the highlight moves to
    // another row.
    row.labelHidden = !isHighlightedRow;
    row.recommended = item.recommended;
    const double labelLeft = left + config_.hilitePaddingX;
    row.labelRect = Rect::edges(labelLeft, y, labelLeft + labelWidth_, bottom);

    const double textLeft = row.labelRect.right() + config_.hiliteSpacing;
    const double markWidth = item.recommended ? recommendationMarkWidth(rowHeight_) : 0;
    double room = right - config_.hilitePaddingX - textLeft - slack_ - markWidth;
    row.comment = formatCandidateComment(item.comment);
    double commentWidth = measurer_.width(row.comment, commentFont_);
    // A comment is shown whole or not at all, and it gives way before the text is shortened. With
    // room for 100, a text of 80 loses a comment of 30 and may then use all 100.
    if (commentWidth > 0 && room < commentWidth + measurer_.width(item.text, textFont_)) {
      row.comment.clear();
      commentWidth = 0;
    }
    row.text =
        truncateMiddle(item.text, textFont_, std::max(room - commentWidth, 0.0), measurer_, true);
    const double textEnd = textLeft + measurer_.width(row.text, textFont_);
    // The slack widens the rectangle beyond the measured text. The comment starts at textEnd, not
    // at the rectangle's edge, so the two overlap by that slack.
    row.textRect = Rect::edges(textLeft, y, textEnd + slack_, bottom);
    if (!row.comment.empty()) {
      row.commentRect = Rect::edges(textEnd, y, textEnd + commentWidth + slack_, bottom);
    }
    const double contentRight = row.contentRight();
    row.markRect = Rect::edges(contentRight, y, contentRight + markWidth, bottom);

    // All cells of the highlighted row cover the full gloss block, even those with a shorter gloss
    // or none.
    row.highlightRect =
        Rect::edges(left, y - config_.hilitePaddingY, right,
                    bottom + config_.hilitePaddingY + (isHighlightedRow ? glossBlock() : 0));
    if (const auto& lines = cellGlosses_[i]; !lines.empty()) {
      // Line breaks carry the wrapping to CandidateRow::glossLines(), which splits the text again.
      for (const std::string& text : lines) row.gloss += (row.gloss.empty() ? "" : "\n") + text;
      row.glossLineHeight = glossLineHeight_;
      row.glossRect = Rect::edges(labelLeft, bottom, right - config_.hilitePaddingX,
                                  bottom + glossLineHeight_ * static_cast<double>(lines.size()));
    }

    // Candidates of the page are chosen by their place on it, the others by theirs
    // in the whole list.
    const int onPage = global - view_.row0Offset;
    // With row0Offset 9, global index 11 becomes index 2 on the page. Cells of row 0 that lie
    // before the page or from gridOffset on go by globalIndex instead.
    if (place.row == 0 && global < view_.gridOffset && onPage >= 0) {
      row.index = onPage;
    } else {
      row.globalIndex = global;
    }
    // The size before the push is the index that this row is about to get.
    if (global == view_.highlighted) result_.highlighted = static_cast<int>(result_.rows.size());
    result_.rows.push_back(std::move(row));
  }

  void placeButtonAndScrollbar() {
    const double right = width_ - inset_;
    const double top = config_.marginY + std::floor(rowHeight_ / 2) - std::floor(cellHeight_ / 2);
    result_.expandButtonRect = {right - expandedButtonWidth(), top, expandedButtonWidth(),
                                cellHeight_};

    // One extra row stands for those not yet loaded, so the thumb stops short of the bottom while
    // more may follow.
    const int allRows =
        std::max(firstRow_ + visibleRows_ - 1, lastRow_) + 1 + (view_.hasMore ? 1 : 0);
    // When everything is visible, both scrollbar rectangles stay as they were constructed.
    if (visibleRows_ >= allRows) return;
    // This centres the track below the button.
    const double trackLeft = right - std::floor((expandedButtonWidth() + scrollbarWidth) / 2);
    const double trackTop = std::max(config_.marginY + rowPitch_ - config_.hilitePaddingY,
                                     result_.expandButtonRect.bottom() + 2);
    const double trackBottom = height() - config_.marginY + config_.hilitePaddingY;
    const double length = trackBottom - trackTop;
    // On a track of 160, five of 20 rows give a thumb of 40. It then has 120 to travel over 15
    // scroll steps, so firstRow_ 3 puts it 24 down.
    const double thumbLength = std::max(std::floor(length * visibleRows_ / allRows), shortestThumb);
    const double thumbTop = trackTop + std::trunc((length - thumbLength) * firstRow_ /
                                                  std::max(allRows - visibleRows_, 1));
    result_.scrollbarTrackRect =
        Rect::edges(trackLeft, trackTop, trackLeft + scrollbarWidth, trackBottom);
    result_.scrollbarThumbRect = Rect::edges(trackLeft, thumbTop, trackLeft + scrollbarWidth,
                                             std::min(thumbTop + thumbLength, trackBottom));
  }

  const ExpandedLayoutRequest& r_;
  const ExpandedPanelInput& view_;
  const LayoutConfig& config_;
  const RoundedMeasurer measurer_;
  const int columns_;
  const int cellCount_;
  const FontSpec textFont_;
  const FontSpec labelFont_;
  const FontSpec commentFont_;
  const FontSpec glossFont_;

  double rowHeight_ = 0;
  double pageRowWidth_ = 0;
  double slack_ = 0;
  double cellHeight_ = 0;
  double rowPitch_ = 0;
  double labelWidth_ = 0;
  double cellGap_ = 0;
  double inset_ = 0;
  double width_ = 0;
  double columnPitch_ = 0;

  int highlightRow_ = -1;
  double glossLineHeight_ = 0;
  int glossLines_ = 0;
  // One entry per cell, empty outside the highlighted row.
  std::vector<std::vector<std::string>> cellGlosses_;

  int lastRow_ = 0;      // the last one known
  int gridRows_ = 0;     // on screen below the first
  int visibleRows_ = 0;  // with the first
  int firstRow_ = 0;

  ExpandedLayoutResult result_;
};

}  // namespace

ExpandedLayoutResult calculateExpandedLayout(const ExpandedLayoutRequest& request,
                                             const TextMeasuring& measurer) {
  return GridLayout(request, measurer).run();
}

double expandedUnitWidth(const FontSpec& textFont, const FontSpec& commentFont,
                         const RoundedMeasurer& measurer) {
  // The unit starts at half a Chinese character of the text font, rounded up for whole widths: 19
  // gives 10.
  double unit = std::floor((measurer.width("中", textFont) + 1) * 0.5);
  const auto consider = [&](char32_t character) {
    std::string text;
    platform::append_utf8(&text, character);
    const double width = measurer.width(text, commentFont);
    const int advance = expandedHintAdvance(character) * hintPercent;
    // Scales the unit so that a comment character measured wider than its reference still fits.
    // For "0" the advance is 636 * 74 = 47064; a width of 8 gives 400000 / 47064 = 8.5, rounded up
    // to 9. Characters without a width are passed over.
    if (width > 0) unit = std::max(unit, std::floor((width * 50000 + advance - 1) / advance));
  };
  for (char32_t c = 32; c < 127; c++) consider(c);
  // Chinese fonts may have a middle dot as wide as a character, by which every column
  // would be sized.
  const bool isDotWide = measurer.width("·", commentFont) >= measurer.width("中", commentFont);
  for (char32_t c : middleDotAndVowels) {
    if (c != U'·' || !isDotWide) consider(c);
  }
  return unit;
}

int expandedHintAdvance(char32_t character) {
  static constexpr std::u32string_view accented = U"àáāǎèéēěìíīǐòóōǒùúüūǔǖǘǚǜ";
  static constexpr std::u32string_view letters = U"aaaaeeeeiiiioooouuuuuuuuu";
  static_assert(accented.size() == letters.size());
  if (character == U'·') return 291;
  // Accented vowels count as their plain letters, which stand at the same positions in the second
  // string. So "ǎ" becomes "a" and yields 553 + 50 = 603; characters outside the table yield 1050.
  if (const size_t i = accented.find(character); i != accented.npos) character = letters[i];
  return character >= 32 && character < 127 ? advances[character - 32] + 50 : 1050;
}

}  // namespace kolva
