#pragma once

// Colours, and the arithmetic that finds readable ones.

#include <cstdint>

namespace kolva {

// A colour in a scheme: blue, green and red from the high byte down; what stands
// above them is ignored.
using SchemeColor = int32_t;
inline constexpr SchemeColor unsetColor = -1;  // drawn as white where it stays unset

struct RGBColor {
  uint8_t red = 0;
  uint8_t green = 0;
  uint8_t blue = 0;
  uint8_t alpha = 255;

  static RGBColor fromBgr(SchemeColor color);
  SchemeColor bgr() const { return red | green << 8 | blue << 16; }

  RGBColor withAlpha(uint8_t newAlpha) const { return {red, green, blue, newAlpha}; }
  // `targetPercent` of the other colour, 0 to 100. Opaque.
  RGBColor mixed(RGBColor other, int targetPercent) const;
  // Darker than the eye's middle grey.
  bool isDark() const { return 0.2126 * red + 0.7152 * green + 0.0722 * blue < 128; }
  // Laid over an opaque colour. Opaque.
  RGBColor composited(RGBColor over) const;

  bool operator==(const RGBColor&) const = default;
};

// Red, green and blue, each by the same rule. Opaque.
template <class Rule>
RGBColor channelwise(RGBColor a, RGBColor b, Rule rule) {
  return {static_cast<uint8_t>(rule(a.red, b.red)), static_cast<uint8_t>(rule(a.green, b.green)),
          static_cast<uint8_t>(rule(a.blue, b.blue))};
}

namespace ColorMath {

struct Channels {
  int red = 0;
  int green = 0;
  int blue = 0;
};

Channels channels(SchemeColor color);
double relativeLuminance(SchemeColor color);  // as WCAG 2 defines it
double contrastRatio(SchemeColor a, SchemeColor b);
int distance(SchemeColor a, SchemeColor b);
SchemeColor blend(SchemeColor first, SchemeColor second, double amount);
SchemeColor muted(SchemeColor foreground, SchemeColor background);

}  // namespace ColorMath

}  // namespace kolva
