/*
 * Times and shapes the star's animation. SparkleClock remembers the recommended text and when its
 * animation began; the time it reports goes into sparkleStar, a pure function that gives centre,
 * radius and angle for one frame.
 */
#include "KolvaIME/skins/sparkle.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace kolva {
namespace {

constexpr double growTime = 0.42;  // the rest of the animation is one swell

}  // namespace

void SparkleClock::show(const std::vector<CandidateItem>& items, double now, bool reducesMotion) {
  const auto item = std::ranges::find_if(items, &CandidateItem::recommended);
  const std::string text = item == items.end() ? "" : item->text;
  // Repeated calls with the same text don't restart it. The text is remembered even when motion is
  // reduced, while a list without a recommendation clears it.
  if (text == text_) return;
  text_ = text;
  start_.reset();
  if (!text.empty() && !reducesMotion) start_ = now;
}

std::optional<double> SparkleClock::time(double now) {
  if (start_ && now - *start_ >= sparkleDuration) start_.reset();
  if (!start_) return {};
  // A clock that steps back gives 0, not a negative time.
  return std::max(now - *start_, 0.0);
}

SparkleStar sparkleStar(const Rect& rect, std::optional<double> time) {
  const double base = std::min(0.27 * rect.height, 0.56 * rect.width);
  SparkleStar star{{rect.x + 0.5 * rect.width, rect.y + base + 0.04 * rect.height}, base, 0};
  if (!time || *time < 0) return star;

  // Grows a little too large and back again, while it turns upright.
  const double left = std::min(*time / growTime, 1.0) - 1;
  // Runs from 0 to 1 and peaks near 1.1 on the way, so the radius starts at a quarter.
  const double grown = 1 + 2.70158 * left * left * left + 1.70158 * left * left;
  star.radius *= 0.25 + 0.75 * grown;
  star.angle = left * std::numbers::pi / 4;
  if (*time > growTime) {
    const double swell = std::min((*time - growTime) / (sparkleDuration - growTime), 1.0);
    // Half a sine wave: 12 percent larger midway and back to the resting size at the end, so the
    // star stops without a jump.
    star.radius *= 1 + 0.12 * std::sin(swell * std::numbers::pi);
  }
  return star;
}

}  // namespace kolva
