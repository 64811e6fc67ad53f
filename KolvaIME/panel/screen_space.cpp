#include "KolvaIME/panel/screen_space.h"

#include <QCursor>
#include <QGuiApplication>
#include <QPainter>
#include <QScreen>
#include <cmath>

namespace kolva {
namespace {

double primaryBottom() {
  const QScreen* primary = QGuiApplication::primaryScreen();
  return primary ? primary->geometry().y() + primary->geometry().height() : 0;
}

}  // namespace

Rect fromQtScreen(const QRectF& rect) {
  return {rect.x(), primaryBottom() - rect.y() - rect.height(), rect.width(), rect.height()};
}

QPoint toQtScreen(Point origin, Size size) {
  return {static_cast<int>(std::lround(origin.x)),
          static_cast<int>(std::lround(primaryBottom() - origin.y - size.height))};
}

Screens currentScreens() {
  Screens screens;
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

QBitmap roundedMask(QSize size, double radius) {
  QBitmap shape(size);
  shape.clear();
  QPainter painter(&shape);
  painter.setBrush(Qt::color1);
  painter.setPen(Qt::NoPen);
  painter.drawRoundedRect(shape.rect(), radius, radius);
  return shape;
}

}  // namespace kolva
