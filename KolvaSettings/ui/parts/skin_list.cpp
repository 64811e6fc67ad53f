/*
 * Paints each skin's picture from the colours in its own row. The full rows stay here while the
 * base list gets its own converted set, and painting finds the colours again by row number, so
 * both must keep the same order.
 */
#include "KolvaSettings/ui/parts/skin_list.h"

#include <QtGui/QPainter>
#include <utility>

namespace kolva::settings {
namespace {

QColor colorOf(const std::string& text, const QColor& otherwise) {
  const QColor color(QString::fromStdString(text));
  return color.isValid() ? color : otherwise;
}

}  // namespace

void SkinListView::show(std::vector<SkinRow> rows, const std::string& chosen) {
  // Stored before the base list is filled, so that a paint it sets off indexes the new rows.
  rows_ = std::move(rows);
  PickList::show({rows_.begin(), rows_.end()}, chosen);
}

// A small candidate window.
void SkinListView::paintPicture(QPainter* painter, const QRect& area, int row) const {
  if (!rows_.at(row).look) return;
  const SkinColors& look = *rows_.at(row).look;
  QFont font = painter->font();
  font.setPixelSize(13);
  painter->setFont(font);
  painter->setPen(colorOf(look.border, Qt::gray));
  painter->setBrush(colorOf(look.background, Qt::white));
  // Half a pixel inwards keeps the one-pixel border inside `area`.
  painter->drawRoundedRect(QRectF(area).adjusted(0.5, 0.5, -0.5, -0.5), 6, 6);
  // In a 64 by 34 area this is 24 by 20 at (6, 7); the second character's box starts at 33 and
  // ends 7 short of the right edge.
  const QRect first(area.left() + 6, area.top() + 7, 24, area.height() - 14);
  painter->setPen(Qt::NoPen);
  painter->setBrush(colorOf(look.highlightBackground, Qt::blue));
  painter->drawRoundedRect(first, 4, 4);
  painter->setPen(colorOf(look.highlightText, Qt::white));
  painter->drawText(first, Qt::AlignCenter, QStringLiteral("柯"));
  painter->setPen(colorOf(look.text, Qt::black));
  painter->drawText(first.translated(27, 0), Qt::AlignCenter, QStringLiteral("瓦"));
}

}  // namespace kolva::settings
