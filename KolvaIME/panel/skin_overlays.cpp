#include "KolvaIME/panel/skin_overlays.h"

#include <QBitmap>
#include <QPainter>
#include <cmath>

#include "KolvaIME/panel/screen_space.h"
#include "KolvaIME/panel/skin_pictures.h"

namespace kolva {
namespace {

std::vector<double> layoutKey(SkinLayer layer, const SkinLook& look,
                              const SkinSurroundings& surroundings, const Rect& bounds,
                              const SkinOverlays::Around& around) {
  std::vector<double> key{around.scale, surroundings.box.width, surroundings.box.height,
                          around.cornerRadius * around.scale, double(around.composited)};
  const auto add = [&](const Rect& r) { key.insert(key.end(), {r.x, r.y, r.width, r.height}); };
  add(bounds);
  for (const SkinDecorationPlacement& placement : surroundings.placements) {
    if (!placement.shown() || look.decorations[placement.index].layer != layer) continue;
    key.push_back(placement.index);
    add(placement.rect);
  }
  return key;
}

}  // namespace

SkinOverlayPanel::SkinOverlayPanel()
    : QWidget(nullptr, Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint |
                           Qt::WindowDoesNotAcceptFocus | Qt::BypassWindowManagerHint |
                           Qt::WindowTransparentForInput) {
  setAttribute(Qt::WA_TranslucentBackground);
  setAttribute(Qt::WA_ShowWithoutActivating);
  setAttribute(Qt::WA_X11DoNotAcceptFocus);
  setFocusPolicy(Qt::NoFocus);
}

void SkinOverlayPanel::show(QImage picture, double scale, bool composited) {
  picture_ = std::move(picture);
  picture_.setDevicePixelRatio(scale);
  if (composited) {
    clearMask();
  } else {
    const QImage small = picture_.scaled(size(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    setMask(QBitmap::fromImage(small.createAlphaMask(Qt::ThresholdDither | Qt::AvoidDither)));
    // Nothing shows through the soft edge: it takes the picture's own colour.
    picture_ = picture_.convertToFormat(QImage::Format_ARGB32);
    picture_.reinterpretAsFormat(QImage::Format_RGB32);
  }
  update();
}

void SkinOverlayPanel::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.drawImage(0, 0, picture_);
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
  const Rect whole = skinLocalRect(frame, around.frame, around.scale);
  const QRect geometry(toQtScreen({frame.x, frame.y}, {frame.width, frame.height}),
                       QSize(static_cast<int>(frame.width), static_cast<int>(frame.height)));
  if (panel->geometry() != geometry) panel->setGeometry(geometry);

  std::vector<double> key = layoutKey(layer, look, surroundings, whole, around);
  if (panel->key != key) {
    QImage earlier = panel->takePicture();
    if (!around.composited) earlier = {};
    QImage picture = pictures.layer(
        layer, look, surroundings, whole, around.scale,
        static_cast<int>(std::lround(around.cornerRadius * around.scale)), std::move(earlier));
    panel->key.clear();
    if (picture.isNull()) {
      panel->hide();
      return false;
    }
    panel->show(std::move(picture), around.scale, around.composited);
    panel->key = std::move(key);
  }
  if (panel->isVisible()) return false;
  panel->setVisible(true);
  return true;
}

void SkinOverlays::hide() {
  for (SkinOverlayPanel* panel : {back_.get(), front_.get()}) {
    if (panel) panel->hide();
  }
}

void SkinOverlays::invalidate() {
  for (SkinOverlayPanel* panel : {back_.get(), front_.get()}) {
    if (panel) panel->key.clear();
  }
}

}  // namespace kolva
