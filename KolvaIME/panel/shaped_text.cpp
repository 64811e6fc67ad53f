/*
 * Shapes a text once as a single line and keeps its glyphs, so that repeated painting skips the
 * layout. shapedText finds or creates the entry for a text and font; draw then places the stored
 * glyphs on a base line.
 */
#include "KolvaIME/panel/shaped_text.h"

#include <QFontMetricsF>
#include <QPainter>
#include <QTextLayout>
#include <map>
#include <string>

#include "KolvaIME/panel/candidate_fonts.h"

namespace kolva {
namespace {

constexpr double endless = 1e6;     // as the width of a line
constexpr size_t mostTexts = 2000;  // of one font, some hundred bytes each

}  // namespace

ShapedText::ShapedText(std::string_view text, const QFont& font)
    : text_(displayText(text).replace(QChar::LineSeparator, u' ')), font_(font) {
  QTextLayout layout(text_, font);
  layout.beginLayout();
  QTextLine line = layout.createLine();
  // Without a valid line there are no glyphs, and draw paints nothing.
  if (line.isValid()) {
    line.setLineWidth(endless);
    width_ = line.horizontalAdvance();
    ascent_ = line.ascent();
    runs_ = line.glyphRuns();
  }
  layout.endLayout();
}

std::optional<double> ShapedText::depth() const {
  // Measured at the first call only. The outer optional says whether that has happened, the inner
  // one is empty for text without ink, such as spaces.
  if (!depth_) {
    const QRectF ink = QFontMetricsF(font_).tightBoundingRect(text_);
    depth_ = ink.isEmpty() ? std::nullopt : std::optional(ink.bottom());
  }
  return *depth_;
}

void ShapedText::draw(QPainter& painter, QPointF baseLineStart, bool struck) const {
  // A copy, so that striking out does not change the stored glyphs.
  for (QGlyphRun run : runs_) {
    if (struck) run.setStrikeOut(true);
    // Glyph positions count from the top of the line, hence the ascent is taken off.
    painter.drawGlyphRun(baseLineStart - QPointF(0, ascent_), run);
  }
}

const ShapedText& shapedText(std::string_view text, const QFont& font) {
  using Texts = std::map<std::string, ShapedText, std::less<>>;
  // Keyed by the font's address, so a font must keep its place and its value.
  static std::map<const QFont*, Texts> fonts;
  Texts& texts = fonts[&font];
  const auto known = texts.find(text);
  if (known != texts.end()) return known->second;
  // Ends every reference handed out earlier for this font; use a result before asking for the next
  // text.
  if (texts.size() >= mostTexts) texts.clear();
  return texts.try_emplace(std::string(text), text, font).first->second;
}

}  // namespace kolva
