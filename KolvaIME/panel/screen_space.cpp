#include "KolvaIME/panel/screen_space.h"

#include <xcb/xcb.h>

#include <QCursor>
#include <QGuiApplication>
#include <QPainter>
#include <QScreen>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <string>

namespace kolva {
namespace {

double primaryBottom() {
  const QScreen* primary = QGuiApplication::primaryScreen();
  return primary ? primary->geometry().y() + primary->geometry().height() : 0;
}

xcb_connection_t* x11Connection() {
  const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
  return x11 ? x11->connection() : nullptr;
}

template <class Reply>
std::unique_ptr<Reply, decltype(&std::free)> owned(Reply* reply) {
  return {reply, &std::free};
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

bool compositorRuns() {
  xcb_connection_t* connection = x11Connection();
  if (!connection) return true;  // no X server: Wayland and pictures are always composed
  static const xcb_atom_t selection = [&]() -> xcb_atom_t {
    const std::string name = "_NET_WM_CM_S0";
    const auto reply = owned(xcb_intern_atom_reply(
        connection, xcb_intern_atom(connection, 0, name.size(), name.c_str()), nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
  }();
  const auto owner = owned(xcb_get_selection_owner_reply(
      connection, xcb_get_selection_owner(connection, selection), nullptr));
  return owner && owner->owner != XCB_WINDOW_NONE;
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
