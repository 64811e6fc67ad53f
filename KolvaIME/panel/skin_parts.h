#pragma once

// Parts of a skin's pictures, and where they lie: what a window draws of a skin. None is
// scaled, so that drawing them is little more than copying.

#include <QImage>
#include <QRect>
#include <vector>

#include "KolvaIME/skins/skin_look.h"

class QPainter;

namespace kolva {

struct SkinPart {
  QImage image;
  QRect from;  // of the image
  QRect to;    // filled from its top left, as often as it takes
  double opacity = 1;

  bool operator==(const SkinPart& other) const {
    return image.cacheKey() == other.image.cacheKey() && from == other.from && to == other.to &&
           opacity == other.opacity;
  }
};
using SkinParts = std::vector<SkinPart>;

// A picture whose middle column and middle row may be repeated, in device pixels.
struct RepeatablePicture {
  QImage image;
  SkinSlice corners;  // 0 on both sides: this axis is not repeated

  // What covers `target` with it.
  void addTo(SkinParts& parts, const QRect& target) const;
};

// The painter counts in device pixels.
void paintSkinParts(QPainter& painter, const SkinParts& parts);

}  // namespace kolva
