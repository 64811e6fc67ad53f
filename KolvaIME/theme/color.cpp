/*
 * Takes scheme colours apart into channels, mixes them and judges their contrast. Mixing goes
 * through channelwise, which yields opaque colours, and the results return to scheme form through
 * bgr().
 */
#include "KolvaIME/theme/color.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace kolva {
namespace {

double linear(int channel) {
  const double c = channel / 255.0;
  // Undoes the sRGB curve, which is a straight line near black.
  return c <= 0.04045 ? c / 12.92 : std::pow((c + 0.055) / 1.055, 2.4);
}

}  // namespace

RGBColor RGBColor::fromBgr(SchemeColor color) {
  const auto [red, green, blue] = ColorMath::channels(color);
  return {static_cast<uint8_t>(red), static_cast<uint8_t>(green), static_cast<uint8_t>(blue)};
}

RGBColor RGBColor::mixed(RGBColor other, int targetPercent) const {
  return channelwise(*this, other, [=](int a, int b) {
    // Adding 50 rounds to the nearest: 0 and 255 at 50 percent give 128.
    return (a * (100 - targetPercent) + b * targetPercent + 50) / 100;
  });
}

RGBColor RGBColor::composited(RGBColor over) const {
  // Alpha 255 keeps this colour and 0 gives the ground.
  return channelwise(*this, over,
                     [this](int a, int b) { return (a * alpha + b * (255 - alpha) + 127) / 255; });
}

namespace ColorMath {

Channels channels(SchemeColor color) {
  // The masks also take care of negative values, so unsetColor reads as white.
  return {color & 0xFF, color >> 8 & 0xFF, color >> 16 & 0xFF};
}

double relativeLuminance(SchemeColor color) {
  const auto [red, green, blue] = channels(color);
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue);
}

double contrastRatio(SchemeColor a, SchemeColor b) {
  // Sorted first, so the arguments may come in either order and the ratio is at least 1.
  const auto [dark, light] = std::minmax({relativeLuminance(a), relativeLuminance(b)});
  return (light + 0.05) / (dark + 0.05);
}

int distance(SchemeColor a, SchemeColor b) {
  const Channels p = channels(a);
  const Channels q = channels(b);
  return std::abs(p.red - q.red) + std::abs(p.green - q.green) + std::abs(p.blue - q.blue);
}

SchemeColor blend(SchemeColor first, SchemeColor second, double amount) {
  return channelwise(RGBColor::fromBgr(first), RGBColor::fromBgr(second),
                     [=](int a, int b) { return std::round((1 - amount) * a + amount * b); })
      .bgr();
}

SchemeColor muted(SchemeColor foreground, SchemeColor background) {
  // Three parts foreground to two of background, rounded down: black on white gives 102.
  return channelwise(RGBColor::fromBgr(foreground), RGBColor::fromBgr(background),
                     [](int f, int b) { return (3 * f + 2 * b) / 5; })
      .bgr();
}

}  // namespace ColorMath

}  // namespace kolva
