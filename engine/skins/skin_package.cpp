/*
 * Lays one colour over another in integer arithmetic, ignoring the alpha of the lower one.
 */
#include "engine/skins/skin_package.h"

namespace mivora {

SkinColor skin_flatten(SkinColor color, SkinColor under) {
  const auto blend = [&](uint8_t over, uint8_t below) {
    // The 127 rounds to nearest: 1 over 0 at alpha 128 gives 255 / 255 = 1, not 0.
    return static_cast<uint8_t>((over * color.a + below * (255 - color.a) + 127) / 255);
  };
  return {blend(color.r, under.r), blend(color.g, under.g), blend(color.b, under.b), 255};
}

}  // namespace mivora
