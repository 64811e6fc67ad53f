/*
 * Draws a label on a faint ground of its own colour at the right of a row, and returns the rest of
 * the row for what comes next. The painter keeps the changed font, pen and brush.
 */
#include "KolvaSettings/ui/parts/tag.h"

#include <QtGui/QPainter>

#include "KolvaSettings/ui/parts/look.h"

namespace kolva::settings {

QRect paintTag(QPainter* painter, const QRect& room, const std::string& text, const QColor& color) {
  constexpr int kGap = 6;
  const QString label = QString::fromStdString(text);
  const QFont font = look::hintFont();
  const QFontMetrics metrics(font);
  const int width = metrics.horizontalAdvance(label) + 12;
  // With `room` from 0 to 199 and a text 30 wide, the box is 42 wide from 157, and the room
  // returned ends at 151.
  const QRect box(room.right() - width, room.center().y() - metrics.height() / 2 - 1, width,
                  metrics.height() + 2);
  painter->setFont(font);
  painter->setPen(color);
  painter->drawText(box, Qt::AlignCenter, label);
  QColor ground = color;
  ground.setAlphaF(0.14);
  painter->setPen(Qt::NoPen);
  painter->setBrush(ground);
  painter->drawRoundedRect(box, 5, 5);
  return {room.topLeft(), QPoint(box.left() - kGap, room.bottom())};
}

}  // namespace kolva::settings
