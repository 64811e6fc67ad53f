/*
 * Paints a window into a backing store that it keeps and enlarges but does not shrink. Calls of
 * update gather regions and post a single event; when it arrives, draw lets the subclass paint
 * what is dirty and flushes it to the screen. An expose event takes the same path and also flushes
 * what the screen has lost, even if nothing is dirty.
 */
#include "KolvaIME/panel/floating_window.h"

#include <QCoreApplication>
#include <QPaintEvent>
#include <QPainter>
#include <utility>

#include "KolvaIME/panel/x11_windows.h"

namespace kolva {

FloatingWindow::FloatingWindow(Qt::WindowFlags more) : store_(this) {
  setSurfaceType(RasterSurface);
  QSurfaceFormat format;
  // The alpha channel has to be asked for before the native window is created.
  format.setAlphaBufferSize(8);
  setFormat(format);
  setFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint |
           Qt::WindowDoesNotAcceptFocus | Qt::BypassWindowManagerHint | more);
  connect(this, &QWindow::screenChanged, this, [this] { update(); });
}

void FloatingWindow::setTranslucent(bool translucent) {
  if (translucent) startClear(*this);
}

void FloatingWindow::update(const QRegion& region) {
  dirty_ |= region;
  // Further calls before the event arrives only add to the region. The low priority lets waiting
  // events go first, so their changes share one drawing.
  if (std::exchange(isAsked_, true)) return;
  QCoreApplication::postEvent(this, new QEvent(QEvent::UpdateRequest), Qt::LowEventPriority);
}

bool FloatingWindow::event(QEvent* event) {
  if (event->type() != QEvent::UpdateRequest) return QWindow::event(event);
  // Cleared before drawing, so that an update asked for while painting posts a new event. If the
  // window is not exposed, the dirty region waits.
  isAsked_ = false;
  if (isExposed()) draw({});  // else when it is shown
  return true;
}

void FloatingWindow::paintEvent(QPaintEvent* event) {
  if (isExposed()) draw(event->region());
}

// With room for the next sizes. Memory that is never drawn to costs nothing.
QSize FloatingWindow::roomyStore() const {
  // Each direction grows by itself: from 200, a need of 260 gives 390, and a need of 180 keeps
  // 200.
  const auto grown = [](int had, int needed) { return needed > had ? needed * 3 / 2 : had; };
  const QSize had = store_.size();
  return {grown(had.width(), width()), grown(had.height(), height())};
}

void FloatingWindow::makeRoom(const QSize& size) {
  create();
  scale_ = devicePixelRatio();
  store_.resize(size.expandedTo(store_.size()));
  store_.beginPaint(QRect(QPoint(), size));  // clears it, and memory is given when written to
  store_.endPaint();
  update();
}

// What has changed, and shows what the X server has lost.
void FloatingWindow::draw(const QRegion& exposed) {
  const QRect whole(QPoint(), size());
  const bool fits = QRect(QPoint(), store_.size()).contains(whole);
  if (!fits || scale_ != devicePixelRatio()) {
    store_.resize(roomyStore());
    scale_ = devicePixelRatio();
    // A resized store has to be filled anew, not just where something changed.
    dirty_ = whole;
  }
  // Cuts the huge region that stands for everything down to the present size.
  const QRegion region = std::exchange(dirty_, {}) & whole;
  if (!region.isEmpty()) {
    store_.beginPaint(region);
    QPainter painter(store_.paintDevice());
    painter.setClipRegion(region);
    paint(painter, region);
    painter.end();
    store_.endPaint();
  }
  store_.flush(region | exposed);
}

QPixmap FloatingWindow::grab() {
  // Paints apart from the store, so a hidden window can be grabbed too. At a pixel ratio of 2, 100
  // by 40 points give 200 by 80 pixels.
  QImage image(size() * devicePixelRatio(), QImage::Format_ARGB32_Premultiplied);
  image.setDevicePixelRatio(devicePixelRatio());
  image.fill(Qt::transparent);
  QPainter painter(&image);
  paint(painter, QRect(QPoint(), size()));
  painter.end();
  return QPixmap::fromImage(image);
}

}  // namespace kolva
