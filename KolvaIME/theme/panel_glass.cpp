/*
 * Decides whether a panel counts as light or dark, and supplies the tints and corner radius that
 * suit it on glass.
 */
#include "KolvaIME/theme/panel_glass.h"

#include <algorithm>
#include <cmath>

namespace kolva {

PanelAppearance panelAppearance(RGBColor background) {
  // Luminance is linear, so even a grey of 180, about 0.46, counts as dark. Alpha plays no part.
  return ColorMath::relativeLuminance(background.bgr()) < 0.5 ? PanelAppearance::dark
                                                              : PanelAppearance::light;
}

namespace PanelGlass {

uint8_t byte(double alpha) {
  return static_cast<uint8_t>(std::clamp(std::round(alpha * 255), 0.0, 255.0));
}

RGBColor veil(PanelAppearance appearance, double alpha) {
  const uint8_t channel = appearance == PanelAppearance::dark ? 255 : 0;
  return {channel, channel, channel, byte(alpha)};
}

double windowRadius(PanelSurface surface, double configured) {
  return surface == PanelSurface::glass ? cornerRadius : configured;
}

}  // namespace PanelGlass

}  // namespace kolva
