/*
 * Converts between Qt's coordinates and those with y growing upwards, and answers questions about
 * screens, mouse and caret in the latter. Both directions mirror y at the bottom of the primary
 * screen, read anew at each call so that a changed screen setup is followed. roundedShape stands
 * apart and builds a window mask row by row.
 */
#include "KolvaIME/panel/screen_space.h"

#include <QCursor>
#include <QGuiApplication>
#include <QScreen>
#include <algorithm>
#include <cmath>
#include <vector>

namespace kolva {
namespace {

double primaryBottom() {
  const QScreen* primary = QGuiApplication::primaryScreen();
  return primary ? primary->geometry().y() + primary->geometry().height() : 0;
}

}  // namespace

Rect fromQtScreen(const QRectF& rect) {
  // The result's y is the lower edge. On a primary screen 1080 high, a rectangle at Qt's y 100
  // with height 30 gets 1080 - 100 - 30 = 950.
  return {rect.x(), primaryBottom() - rect.y() - rect.height(), rect.width(), rect.height()};
}

QPoint toQtScreen(Point origin, Size size) {
  // The way back: 950 with height 30 gives 100 again.
  return {static_cast<int>(std::lround(origin.x)),
          static_cast<int>(std::lround(primaryBottom() - origin.y - size.height))};
}

Screens currentScreens() {
  Screens screens;
  // Keeps Qt's order, because pixelScaleAt uses an index into these lists for Qt's own list.
  for (const QScreen* screen : QGuiApplication::screens()) {
    screens.frames.push_back(fromQtScreen(screen->geometry()));
    screens.usable.push_back(fromQtScreen(screen->availableGeometry()));
  }
  return screens;
}

double pixelScaleAt(const Rect& rect) {
  const auto index = currentScreens().index(rect);
  return index ? QGuiApplication::screens()[*index]->devicePixelRatio() : 1;
}

Point mousePosition() {
  const Rect mouse = fromQtScreen(QRectF(QCursor::pos(), QSizeF(0, 0)));
  return {mouse.x, mouse.y};
}

Rect resolvedCaret(const Rect& caretRect, Point mouse) {
  return isUsableRect(caretRect) ? caretRect : Rect{mouse.x, mouse.y, 0, 0};
}

QRegion roundedShape(QSize size, double radius) {
  // At most half the shorter side, so that opposite corners cannot overlap.
  const double r = std::min(radius, std::min(size.width(), size.height()) / 2.0);
  const int rounded = static_cast<int>(std::ceil(r));  // rows at the top and at the bottom
  std::vector<QRect> rows;
  for (int y = 0; y < size.height(); y += rows.back().height()) {
    const int fromEdge = std::min(y, size.height() - 1 - y);
    if (fromEdge >= rounded) {
      // The straight middle is one rectangle, and the loop jumps over its height. For 20 x 20 and
      // radius 6, it covers rows 6 to 13, with six single rows on either side.
      rows.emplace_back(0, y, size.width(), size.height() - 2 * rounded);
      continue;
    }
    // Height of the row's middle above the centre of the arc. With radius 6, the outermost row has
    // 5.5 and loses 4 pixels at each end; the sixth has 0.5 and loses none.
    const double up = std::max(r - fromEdge - 0.5, 0.0);
    const int cut = static_cast<int>(std::lround(r - std::sqrt(r * r - up * up)));
    rows.emplace_back(cut, y, size.width() - 2 * cut, 1);
  }
  QRegion region;
  // Needs the rectangles sorted and free of overlaps, which going from top to bottom ensures.
  region.setRects(rows.data(), static_cast<int>(rows.size()));
  return region;
}

}  // namespace kolva
