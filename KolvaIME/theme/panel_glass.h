#pragma once

// The candidate window on glass: how strongly each part tints what lies behind.

#include <cstdint>

#include "KolvaIME/theme/color.h"

namespace kolva {

enum class PanelSurface { opaque, glass };
// What the person asked of the desktop. Nothing blurs what lies behind a window
// here, so that glass would be hard to read: transparency counts as reduced.
struct DisplayOptions {
  bool reduceTransparency = true;
  bool increaseContrast = false;

  PanelSurface surface() const {
    return reduceTransparency || increaseContrast ? PanelSurface::opaque : PanelSurface::glass;
  }
};

enum class PanelAppearance { light, dark };

PanelAppearance panelAppearance(RGBColor background);

namespace PanelGlass {

inline constexpr double cornerRadius = 12;
inline constexpr double lightSkinTintAlpha = 0.7;
inline constexpr double darkSkinTintAlpha = 0.75;
inline constexpr double dividerAlpha = 0.18;
inline constexpr int selectedCommentMixPercent = 50;

constexpr double forAppearance(PanelAppearance a, double light, double dark) {
  return a == PanelAppearance::dark ? dark : light;
}
constexpr double scrimAlpha(PanelAppearance a) { return forAppearance(a, 0.6, 0.5); }
constexpr double selectionAlpha(PanelAppearance a) { return forAppearance(a, 0.1, 0.19); }
constexpr double hoverAlpha(PanelAppearance a) { return forAppearance(a, 0.05, 0.1); }
constexpr double hairlineAlpha(PanelAppearance a) { return forAppearance(a, 0.12, 0.18); }
// Behind the recommended candidate.
constexpr double washAlpha(PanelAppearance a, bool selected) {
  return selected ? forAppearance(a, 0.28, 0.42) : forAppearance(a, 0.13, 0.26);
}

uint8_t byte(double alpha);
// White on dark glass, black on light glass.
RGBColor veil(PanelAppearance appearance, double alpha);
double windowRadius(PanelSurface surface, double configured);

}  // namespace PanelGlass

}  // namespace kolva
