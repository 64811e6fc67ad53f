/*
 * Turns typographic points into screen points and rounds measured sizes up, taking negative ones
 * as 0.
 */
#include "KolvaIME/window/text_measuring.h"

#include <algorithm>
#include <cmath>

namespace kolva {

FontSpec FontSpec::typographic(std::string name, int points) {
  // Whole-number arithmetic that rounds points * 96 / 72 to the nearest: 14 points give 2760 /
  // 144, cut to 19.
  return {std::move(name), static_cast<double>((points * 192 + 72) / 144)};
}

FontSpec TypeScale::font(const std::string& name, int points, double scale) {
  if (scale == 1) return FontSpec::typographic(name, points);
  return {name, std::floor(scale * points * 96 / 72 + 0.5)};
}

double RoundedMeasurer::width(std::string_view text, const FontSpec& font) const {
  return text.empty() ? 0 : std::ceil(std::max(base_.width(text, font), 0.0));
}

double RoundedMeasurer::lineHeight(const FontSpec& font) const {
  return std::ceil(std::max(base_.lineHeight(font), 0.0));
}

}  // namespace kolva
