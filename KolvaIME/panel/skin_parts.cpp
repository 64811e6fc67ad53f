/*
 * Cuts a picture with corners into up to nine parts over a target rectangle, and paints parts by
 * repeating them without scaling. Transparent middles are dropped when the list is made and opaque
 * ones become plain fills, so the large areas cost little.
 */
#include "KolvaIME/panel/skin_parts.h"

#include <QPainter>
#include <algorithm>

namespace kolva {
namespace {

// From where to where along one axis.
struct Span {
  int from = 0;
  int fromSize = 0;
  int to = 0;
  int toSize = 0;
};

// Corners keep their size and the middle takes the rest: 10 and 10 of a 36 wide picture on a
// target of 100 leave 16 pixels to repeat over 80.
std::vector<Span> spans(int before, int after, int size, int target) {
  if (before == 0 && after == 0) return {{0, size, 0, target}};
  return {{0, before, 0, before},
          {before, size - before - after, before, target - before - after},
          {size - after, after, target - after, after}};
}

// Where a picture is repeated along both axes it has one colour.
bool hasOneColour(const SkinPart& part) {
  return part.from.width() < part.to.width() && part.from.height() < part.to.height();
}

}  // namespace

void RepeatablePicture::addTo(SkinParts& parts, const QRect& target) const {
  for (const Span& y : spans(corners.top, corners.bottom, image.height(), target.height())) {
    for (const Span& x : spans(corners.left, corners.right, image.width(), target.width())) {
      // Empty middles, and those of a target smaller than its corners, are left out.
      if (x.toSize <= 0 || y.toSize <= 0) continue;
      const SkinPart part{.image = image,
                          .from = {x.from, y.from, x.fromSize, y.fromSize},
                          .to = {target.x() + x.to, target.y() + y.to, x.toSize, y.toSize}};
      if (hasOneColour(part) && qAlpha(image.pixel(part.from.topLeft())) == 0) continue;
      parts.push_back(part);
    }
  }
}

void paintSkinParts(QPainter& painter, const SkinParts& parts) {
  for (const SkinPart& part : parts) {
    const QRgb first = part.image.pixel(part.from.topLeft());
    if (hasOneColour(part) && qAlpha(first) == 255 && part.opacity == 1) {
      painter.fillRect(part.to, QColor::fromRgb(first));
      continue;
    }
    painter.setOpacity(part.opacity);
    // The last row and column of copies are cut at the edge: 16 pixels over 90 make five whole
    // ones and one of 10.
    for (int y = part.to.top(); y <= part.to.bottom(); y += part.from.height()) {
      const int height = std::min(part.from.height(), part.to.bottom() + 1 - y);
      for (int x = part.to.left(); x <= part.to.right(); x += part.from.width()) {
        const int width = std::min(part.from.width(), part.to.right() + 1 - x);
        painter.drawImage(QPoint(x, y), part.image,
                          QRect(part.from.topLeft(), QSize(width, height)));
      }
    }
  }
  painter.setOpacity(1);
}

}  // namespace kolva
