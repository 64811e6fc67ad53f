/*
 * Replaces the configured widths with ones that fit a given screen, borders included.
 */
#include "KolvaIME/window/layout_config.h"

#include <algorithm>
#include <cmath>

namespace kolva {

LayoutConfig LayoutConfig::resolved(double screenWidth) const {
  if (!(screenWidth > 0)) return *this;
  constexpr double widestAutomatic = 960;
  // Automatic widths take 80 percent of the screen: 1000 gives 800, and borders of 1 leave 798.
  const double base = maxWidth > 0
                          ? screenWidth
                          : std::clamp(std::round(screenWidth * 80 / 100), 1.0, widestAutomatic);
  const double cap = std::max(base - 2 * borderWidth, 1.0);

  LayoutConfig config = *this;
  config.maxWidth = maxWidth > 0 ? std::min(maxWidth, cap) : cap;
  config.minWidth = std::min(minWidth, cap);
  return config;
}

}  // namespace kolva
