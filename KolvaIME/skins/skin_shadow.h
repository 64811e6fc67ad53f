#pragma once

// The shadow that a skin throws around the candidate window, as pixels. None lies
// where the window itself covers the pixel, so that none shows through it.
//
// Rectangles are in the window's local space (skin_geometry.h), in whole pixels.

#include <array>
#include <cstdint>
#include <vector>

#include "KolvaIME/skins/skin_look.h"
#include "KolvaIME/values/geometry.h"

namespace kolva {

// The outline of a window that its background picture cuts out.
struct SkinShape {
  int width = 0;
  int height = 0;
  std::vector<uint8_t> alpha;  // row by row

  // 0 to 1; half covered is already solid.
  float solid(int x, int y) const;
};

// What the shadow can reach.
Rect skinShadowRect(const SkinShadowSpec& shadow, const Rect& box, double scale);

// Of a point from a rounded rectangle; negative inside.
double skinRoundedDistance(double x, double y, const Rect& rect, double radius);
// How much of the pixel around that point it covers, 0 to 1.
double skinRoundedCoverage(double x, double y, const Rect& rect, double radius);

// Three box blurs one after the other come close to a Gaussian one.
std::array<int, 3> skinBoxBlurWidths(double sigma);

// Premultiplied red, green, blue and alpha of each pixel of `bounds`, row by row.
// Without a shape, or with one of another size, the box is a rounded rectangle.
std::vector<uint8_t> skinShadowPixels(const SkinShadowSpec& shadow, const Rect& bounds,
                                      const Rect& box, double cornerRadius, double scale,
                                      const SkinShape* shape);

// How far into the box from each side the shadow still depends on the corners. What
// lies between can be repeated for boxes of any size. `corner` is the part of the box
// that belongs to its corners.
int skinShadowCorner(const SkinShadowSpec& shadow, double corner, double scale);

}  // namespace kolva
