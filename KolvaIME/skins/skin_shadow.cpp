/*
 * Renders a shadow into a premultiplied pixel buffer. skinShadowPixels turns the spec into
 * whole-pixel Measures, then runs one loop over the part of the bounds that the shadow can reach,
 * asking a strength function about each pixel. RoundedShadow computes the strength from the
 * distance to the edge; ShapedShadow blurs a picture's outline once in its constructor and then
 * looks it up. Both take away what the box itself covers.
 */
#include "KolvaIME/skins/skin_shadow.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "KolvaIME/skins/skin_geometry.h"

namespace kolva {
namespace {

// A shadow in pixels.
struct Measures {
  int x = 0;
  int y = 0;
  int reach = 0;     // of the blur
  double sigma = 0;  // below a half: a hard edge

  // The offset is rounded so that a box on whole pixels stays on them when moved. The reach is
  // about two sigmas: a blur of 8 at scale 1.5 gives a reach of 12 and a sigma of 6.
  Measures(const SkinShadowSpec& shadow, double scale)
      : x(static_cast<int>(std::lround(shadow.offsetX * scale))),
        y(static_cast<int>(std::lround(shadow.offsetY * scale))),
        reach(static_cast<int>(std::ceil(shadow.blur * scale))),
        sigma(shadow.blur * scale / 2) {}

  Rect moved(const Rect& box) const { return {box.x + x, box.y + y, box.width, box.height}; }
};

constexpr double hardestBlur = 0.5;

// How dark the shadow is at a pixel, 0 to 1, where the box is a rounded rectangle.
class RoundedShadow {
 public:
  // Keeps a reference to the measures, which must outlive this object.
  RoundedShadow(const Measures& m, const Rect& box, double radius)
      : m_(m), box_(box), moved_(m.moved(box)), radius_(radius) {}

  double operator()(int column, int row) const {
    // Strength is taken at the middle of the pixel.
    const double x = column + 0.5;
    const double y = row + 0.5;
    const double outside = 1 - skinRoundedCoverage(x, y, box_, radius_);
    if (outside <= 0) return 0;
    if (m_.sigma < hardestBlur) return outside * skinRoundedCoverage(x, y, moved_, radius_);
    const double distance = skinRoundedDistance(x, y, moved_, radius_);
    // A Gaussian blur of a straight edge, used along the corners as well: 0.5 on the edge itself,
    // about 0.16 one sigma outside and 0.84 one sigma inside.
    return outside * 0.5 * std::erfc(distance / (m_.sigma * std::numbers::sqrt2));
  }

 private:
  const Measures& m_;
  const Rect box_;
  const Rect moved_;
  const double radius_;
};

// The same where a picture cuts out the box.
class ShapedShadow {
 public:
  // The field is the shape with a margin of `reach` on every side, so that the blur has room to
  // spread. Shape and measures are held by reference and must outlive this object.
  ShapedShadow(const Measures& m, const Rect& box, const SkinShape& shape)
      : m_(m),
        left_(static_cast<int>(box.x)),
        top_(static_cast<int>(box.y)),
        shape_(shape),
        width_(shape.width + 2 * m.reach),
        height_(shape.height + 2 * m.reach),
        field_(static_cast<size_t>(width_) * height_) {
    for (int y = 0; y < shape.height; y++) {
      for (int x = 0; x < shape.width; x++) at(x + m.reach, y + m.reach) = shape.solid(x, y);
    }
    if (m.sigma < hardestBlur) return;
    for (const int width : skinBoxBlurWidths(m.sigma)) {
      if (width <= 1) continue;
      // Blurring rows and then columns equals a square box blur. Neighbours in a column lie width_
      // floats apart, hence the step.
      for (int y = 0; y < height_; y++) blur(&at(0, y), width_, 1, width);
      for (int x = 0; x < width_; x++) blur(&at(x, 0), height_, width_, width);
    }
  }

  double operator()(int column, int row) {
    const int x = column - left_;
    const int y = row - top_;
    // Undoes the offset, then skips the margin: with an offset of 3 and a reach of 8, column 3 of
    // the box reads field column 8, the first of the shape.
    const int fieldX = x - m_.x + m_.reach;
    const int fieldY = y - m_.y + m_.reach;
    if (fieldX < 0 || fieldY < 0 || fieldX >= width_ || fieldY >= height_) return 0;
    const bool within = x >= 0 && y >= 0 && x < shape_.width && y < shape_.height;
    // The shape is indexed only inside the box; beyond it nothing covers the shadow.
    const double outside = within ? 1 - shape_.solid(x, y) : 1;
    return outside * at(fieldX, fieldY);
  }

 private:
  float& at(int x, int y) { return field_[static_cast<size_t>(y) * width_ + x]; }

  // The mean of the `width` values around each; beyond the ends lies nothing.
  void blur(float* line, int length, int step, int width) {
    old_.resize(length);
    // The line is overwritten as the window moves along, but values leaving the window must be the
    // old ones, so they are copied first.
    for (int i = 0; i < length; i++) old_[i] = line[static_cast<size_t>(i) * step];
    const int reach = width / 2;
    double sum = 0;
    // Starts one value short, as the loop adds the value at i + reach before it writes. With a
    // width of 3, the values 3, 6, 9 give sums of 9, 18, 15 and become 3, 6, 5. Dividing by the
    // full width even at the ends is what makes them fade.
    for (int i = 0; i < std::min(reach, length); i++) sum += old_[i];
    for (int i = 0; i < length; i++) {
      if (i + reach < length) sum += old_[i + reach];
      if (i - reach - 1 >= 0) sum -= old_[i - reach - 1];
      line[static_cast<size_t>(i) * step] = static_cast<float>(sum / width);
    }
  }

  const Measures& m_;
  const int left_;
  const int top_;
  const SkinShape& shape_;
  // Declared before field_, whose size is computed from both.
  const int width_;
  const int height_;
  std::vector<float> field_;
  std::vector<float> old_;
};

}  // namespace

// Reaches 1 at an alpha of 128; 64 gives 0.5. Does not check x and y, which must lie inside the
// shape.
float SkinShape::solid(int x, int y) const {
  return std::min(static_cast<float>(alpha[static_cast<size_t>(y) * width + x]) / 128, 1.0F);
}

// Covers the moved box and its blur, not the box itself: a 100 by 40 box at 0, 0 with a blur of 8
// and an offset of 2 down gives -8, -6 to 108, 50.
Rect skinShadowRect(const SkinShadowSpec& shadow, const Rect& box, double scale) {
  const Measures m(shadow, scale);
  const Rect moved = m.moved(box);
  return Rect::edges(moved.left() - m.reach, moved.top() - m.reach, moved.right() + m.reach,
                     moved.bottom() + m.reach);
}

double skinRoundedDistance(double x, double y, const Rect& rect, double radius) {
  // A radius above half the shorter side would make the corner circles overlap.
  const double r = std::max(std::min(radius, std::min(rect.width, rect.height) / 2), 0.0);
  // Symmetry folds the point into one quarter. qx and qy tell how far it lies past the centre of
  // the corner circle: for 100 by 40 with radius 10, the point 100, 40 has 10 and 10, so its
  // distance is 14.14 - 10 = 4.14.
  const double qx = std::abs(x - rect.x - rect.width / 2) + r - rect.width / 2;
  const double qy = std::abs(y - rect.y - rect.height / 2) + r - rect.height / 2;
  return std::hypot(std::max(qx, 0.0), std::max(qy, 0.0)) + std::min(std::max(qx, qy), 0.0) - r;
}

double skinRoundedCoverage(double x, double y, const Rect& rect, double radius) {
  // A ramp one pixel wide. Next to a straight edge on whole pixels the centres lie half a pixel
  // away, which gives exactly 0 or 1, so such edges stay sharp.
  return std::clamp(0.5 - skinRoundedDistance(x, y, rect, radius), 0.0, 1.0);
}

std::array<int, 3> skinBoxBlurWidths(double sigma) {
  const double variance = 12 * sigma * sigma;
  // The width at which three equal boxes would have the wanted variance, brought down to an odd
  // number so that each box has a middle. Some of the three then take the next odd width: a sigma
  // of 2 gives 4.12, so 3, and a count of 1.5, rounded to 2, hence 3, 3, 5.
  int lower = static_cast<int>(std::sqrt(variance / 3 + 1));
  if (lower % 2 == 0) lower--;
  lower = std::max(lower, 1);
  const double lowerCount =
      std::round((variance - 3.0 * lower * lower - 12.0 * lower - 9) / (-4.0 * lower - 4));
  std::array<int, 3> widths{};
  for (int i = 0; i < 3; i++) widths[i] = i < lowerCount ? lower : lower + 2;
  return widths;
}

std::vector<uint8_t> skinShadowPixels(const SkinShadowSpec& shadow, const Rect& bounds,
                                      const Rect& box, double cornerRadius, double scale,
                                      const SkinShape* shape) {
  const int width = std::max(static_cast<int>(bounds.width), 0);
  const int height = std::max(static_cast<int>(bounds.height), 0);
  // Starts out transparent, so each early return and each skipped pixel is already right.
  std::vector<uint8_t> pixels(static_cast<size_t>(width) * height * 4);
  const auto area = intersection(skinShadowRect(shadow, box, scale), bounds);
  if (shadow.color.alpha == 0 || !area || pixels.empty()) return pixels;

  const auto [red, green, blue, alpha] = shadow.color;
  const auto fill = [&](auto strengthAt) {
    for (int y = static_cast<int>(area->top()); y < static_cast<int>(area->bottom()); y++) {
      for (int x = static_cast<int>(area->left()); x < static_cast<int>(area->right()); x++) {
        // This is the pixel's final alpha, rounded to the nearest.
        const int strength = std::min(static_cast<int>(strengthAt(x, y) * alpha + 0.5), 255);
        if (strength < 1) continue;
        // The loop runs in window coordinates, which may be negative; the buffer starts at the
        // corner of the bounds.
        const size_t column = x - static_cast<int>(bounds.x);
        const size_t row = y - static_cast<int>(bounds.y);
        uint8_t* pixel = &pixels[(row * width + column) * 4];
        // With this rounding a channel of 255 comes out equal to the alpha, so no channel exceeds
        // it, as premultiplied colour requires.
        pixel[0] = static_cast<uint8_t>((red * strength + 127) / 255);
        pixel[1] = static_cast<uint8_t>((green * strength + 127) / 255);
        pixel[2] = static_cast<uint8_t>((blue * strength + 127) / 255);
        pixel[3] = static_cast<uint8_t>(strength);
      }
    }
  };
  const Measures m(shadow, scale);
  // ShapedShadow lays the shape on the box pixel for pixel, so the sizes must agree. Its alpha
  // must hold width times height bytes, which is not checked here.
  const bool shaped = shape && shape->width > 0 && shape->height > 0 &&
                      shape->width == static_cast<int>(box.width) &&
                      shape->height == static_cast<int>(box.height);
  if (shaped) {
    fill(ShapedShadow(m, box, *shape));
  } else {
    fill(RoundedShadow(m, box, cornerRadius));
  }
  return pixels;
}

int skinShadowCorner(const SkinShadowSpec& shadow, double corner, double scale) {
  const Measures m(shadow, scale);
  // Each box spreads by half its width, so the three together reach as far as the sum of the
  // halves. Both offsets are added in full, so that one number serves all four sides.
  int blur = 0;
  for (const int width : skinBoxBlurWidths(m.sigma)) blur += width / 2;
  return static_cast<int>(std::ceil(corner)) + std::abs(m.x) + std::abs(m.y) + blur + 1;
}

}  // namespace kolva
