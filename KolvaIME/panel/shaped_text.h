#pragma once

// Texts of the candidate window, laid out once and then measured and drawn as often as
// needed: finding the glyphs of a text takes longer than all the rest. Main thread only.

#include <QFont>
#include <QGlyphRun>
#include <QList>
#include <optional>
#include <string_view>

class QPainter;

namespace kolva {

class ShapedText {
 public:
  ShapedText(std::string_view text, const QFont& font);

  double width() const { return width_; }
  // How far its glyphs reach below the base line. None when they are blank.
  std::optional<double> depth() const;
  // In the colour of the painter's pen.
  void draw(QPainter& painter, QPointF baseLineStart, bool struck = false) const;

 private:
  QString text_;
  const QFont& font_;
  double width_ = 0;
  double ascent_ = 0;
  QList<QGlyphRun> runs_;
  mutable std::optional<std::optional<double>> depth_;  // once it was asked for
};

// `font` must stay where it is. The answer holds until the next call.
const ShapedText& shapedText(std::string_view text, const QFont& font);

}  // namespace kolva
