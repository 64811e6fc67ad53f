/*
 * Keeps two windows around the candidate window in step with it. SkinOverlays works out where a
 * layer reaches, rounds that to whole points, fetches its parts from SkinPictures and hands both
 * to a panel, which is made when a layer first has something to show. The panel redraws what
 * changed; without a compositor it flattens the parts into one opaque picture and cuts the window
 * to its outline.
 */
#include "KolvaIME/panel/skin_overlays.h"

#include <QBitmap>
#include <QPainter>
#include <cmath>
#include <utility>

#include "KolvaIME/panel/screen_space.h"
#include "KolvaIME/panel/skin_pictures.h"

namespace kolva {
void SkinOverlayPanel::show(const QRect& area, SkinParts parts, bool composited) {
  // Grows but does not shrink while visible: a window of 300 by 80 asked for 200 by 100 becomes
  // 300 by 100.
  const QSize size =
      composited && isVisible() ? area.size().expandedTo(geometry().size()) : area.size();
  const QRect frame(area.topLeft(), size);
  if (geometry() != frame) setGeometry(frame);
  if (parts == parts_ && shown_ == area.size() && composited == composited_) return;
  const QRegion before = covered();
  parts_ = std::move(parts);
  shown_ = area.size();
  if (composited != std::exchange(composited_, composited) && composited) setMask({});
  if (!composited) flat_ = cutOut();
  // What was covered before is redrawn too, else parts that moved away would stay on the screen.
  update(before | covered());
}

// Nothing shows through soft edges then: they take the picture's own colour.
SkinParts SkinOverlayPanel::cutOut() {
  QImage picture(shown_ * devicePixelRatio(), QImage::Format_ARGB32_Premultiplied);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  paintSkinParts(painter, parts_);
  painter.end();
  // The mask counts in points, the picture in device pixels: at a scale of 2, 600 by 200 pixels
  // make a mask of 300 by 100.
  const QImage small = picture.scaled(shown_, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
  setMask(QBitmap::fromImage(small.createAlphaMask(Qt::ThresholdDither | Qt::AvoidDither)));
  // Dividing the alpha out first gives the edges their full colour: red stored as 128 at alpha 128
  // becomes 255, and then the alpha is ignored.
  picture.convertTo(QImage::Format_ARGB32);
  picture.reinterpretAsFormat(QImage::Format_RGB32);
  return {{picture, picture.rect(), picture.rect()}};
}

// Rounded outwards, so that pixels on a fractional edge are redrawn: at a scale of 1.5, pixels 10
// to 25 become points 6 to 17.
QRegion SkinOverlayPanel::covered() const {
  QRegion region;
  const double scale = devicePixelRatio();
  for (const SkinPart& part : parts_) {
    region |=
        QRectF(QPointF(part.to.topLeft()) / scale, QSizeF(part.to.size()) / scale).toAlignedRect();
  }
  return region & QRect(QPoint(), shown_);
}

// All parts lie in the region, whose outline would only slow the drawing.
void SkinOverlayPanel::paint(QPainter& painter, const QRegion&) {
  painter.setClipRect(QRect(QPoint(), shown_));
  painter.scale(1 / devicePixelRatio(), 1 / devicePixelRatio());
  paintSkinParts(painter, composited_ ? parts_ : flat_);
}

void SkinOverlays::show(const SkinLook& look, SkinPictures& pictures, const Around& around) {
  if (!around.composited && look.shadow) {
    SkinLook flat = look;
    flat.shadow.reset();
    return show(flat, pictures, around);
  }
  const SkinSurroundings surroundings = skinSurroundings(
      look, around.frame, around.scale, around.aboveCaret, around.caret, around.monitor);
  pictures.firstDraw(SkinPictures::Part::overlay, around.scale, [&] {
    const bool behind = showLayer(SkinLayer::back, look, pictures, surroundings, around);
    const bool inFront = showLayer(SkinLayer::top, look, pictures, surroundings, around);
    // Whoever was shown last stands in front.
    if (behind) around.window.raise();
    // Raising the window for a new back layer may cover the front one, even if that was there
    // before.
    if ((behind || inFront) && front_ && front_->isVisible()) front_->raise();
  });
}

// True when the window was not there before.
bool SkinOverlays::showLayer(SkinLayer layer, const SkinLook& look, SkinPictures& pictures,
                             const SkinSurroundings& surroundings, const Around& around) {
  std::unique_ptr<SkinOverlayPanel>& panel = layer == SkinLayer::back ? back_ : front_;
  const auto bounds = skinLayerBounds(look, surroundings, layer, around.scale);
  if (!bounds) {
    if (panel) panel->hide();
    return false;
  }
  if (!panel) panel = std::make_unique<SkinOverlayPanel>();
  // Whole points: Qt's windows know no others.
  const Rect exact = skinScreenRect(*bounds, around.frame, around.scale);
  const Rect frame = Rect::edges(std::floor(exact.minX()), std::floor(exact.minY()),
                                 std::ceil(exact.maxX()), std::ceil(exact.maxY()));
  // Where the rounded frame begins in the candidate window's local space. The parts are moved by
  // it, so the rounding does not shift them.
  const Rect whole = skinLocalRect(frame, around.frame, around.scale);
  const QRect area(toQtScreen({frame.x, frame.y}, {frame.width, frame.height}),
                   QSize(static_cast<int>(frame.width), static_cast<int>(frame.height)));
  panel->show(
      area,
      pictures.layer(layer, look, surroundings,
                     QPoint(static_cast<int>(whole.x), static_cast<int>(whole.y)), around.scale,
                     static_cast<int>(std::lround(around.cornerRadius * around.scale))),
      around.composited);
  if (panel->isVisible()) return false;
  panel->setTranslucent(around.composited);
  panel->setVisible(true);
  return true;
}

void SkinOverlays::hide() {
  for (SkinOverlayPanel* panel : {back_.get(), front_.get()}) {
    if (panel) panel->hide();
  }
}

// Without its old parts a panel takes the next ones, if there are some, as new and draws them even
// when they are equal.
void SkinOverlays::invalidate() {
  for (SkinOverlayPanel* panel : {back_.get(), front_.get()}) {
    if (panel) panel->invalidate();
  }
}

}  // namespace kolva
