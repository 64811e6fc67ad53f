/*
 * Finds the screen that a caret is on, picks the side of the caret for a window, and keeps the
 * window inside that screen. The free functions remember nothing: the side taken before is passed
 * in and the chosen one comes back. The tracker stores that side between calls and shares it
 * between place and fitExpandedRows, so a row fit that ends up above also steers the next
 * placement. It forgets the side when the caret moves to another screen.
 */
#include "KolvaIME/window/placement.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "KolvaIME/window/expanded_grid.h"

namespace kolva {
namespace {

using Side = CandidatePlacementSide;

// Clients may report a rectangle by any of its corners.
Rect standardized(const Rect& rect) {
  return Rect::edges(std::min(rect.x, rect.x + rect.width), std::min(rect.y, rect.y + rect.height),
                     std::max(rect.x, rect.x + rect.width), std::max(rect.y, rect.y + rect.height));
}

double positive(double value) { return value > 0 ? value : 0; }  // 0 for what is no number

double overlap(const Rect& a, const Rect& b) {
  const double width = std::min(a.maxX(), b.maxX()) - std::max(a.minX(), b.minX());
  const double height = std::min(a.maxY(), b.maxY()) - std::max(a.minY(), b.minY());
  // Each length is cut to 0 before the product, since two negative ones would multiply to a
  // positive area.
  return positive(width) * positive(height);
}

double squaredDistance(const Rect& a, const Rect& b) {
  const double dx = std::max({a.minX() - b.maxX(), b.minX() - a.maxX(), 0.0});
  const double dy = std::max({a.minY() - b.maxY(), b.minY() - a.maxY(), 0.0});
  return dx * dx + dy * dy;
}

}  // namespace

bool isUsableRect(const Rect& rect) {
  return std::isfinite(rect.x) && std::isfinite(rect.y) && std::isfinite(rect.width) &&
         std::isfinite(rect.height) && rect != Rect();
}

std::optional<int> Screens::index(const Rect& rect) const {
  if (frames.empty()) return {};
  // A caret without a size still lies on a screen.
  Rect probe = standardized(rect);
  // A rectangle without area would overlap nothing, so it is widened to the right and upwards: a
  // caret at x 1000 between two screens then belongs to the right one.
  probe.width = std::max(probe.width, 1.0);
  probe.height = std::max(probe.height, 1.0);

  int best = 0;
  double largest = 0;
  double nearest = std::numeric_limits<double>::max();
  int nearestIndex = 0;
  for (int i = 0; i < static_cast<int>(frames.size()); i++) {
    // Strict comparisons here and below leave a tie with the earlier screen.
    if (const double area = overlap(frames[i], probe); area > largest) {
      largest = area;
      best = i;
    }
    if (const double distance = squaredDistance(frames[i], probe); distance < nearest) {
      nearest = distance;
      nearestIndex = i;
    }
  }
  return largest > 0 ? best : nearestIndex;
}

const Rect& Screens::bounds(int index) const {
  return usable.size() == frames.size() ? usable[index] : frames[index];
}

double layoutScreenWidth(const Rect& caretRect, const Screens& screens, double fallback) {
  const auto screen = screens.index(caretRect);
  const double width = screen ? screens.bounds(*screen).width : 0;
  return width > 0 ? width : fallback;
}

Point clampWindowOrigin(double x, double y, Size size, const Rect& bounds) {
  const auto clamped = [](double at, double length, double low, double high) {
    // The lower bound is applied last, so a window larger than the screen starts at its left or
    // bottom edge and overruns the other one.
    return std::max(std::min(at, std::max(low, high - positive(length))), low);
  };
  return {clamped(x, size.width, bounds.minX(), bounds.maxX()),
          clamped(y, size.height, bounds.minY(), bounds.maxY())};
}

CandidateWindowPlacement calculateCandidateWindowPlacement(const Rect& caretRect, Size size,
                                                           double caretGap, const Rect& bounds,
                                                           Side previousSide, double pixelScale,
                                                           bool keepSide) {
  const Rect caret = standardized(caretRect);
  const double height = positive(size.height);
  const double gap = positive(caretGap);
  // The origin is the bottom-left corner, so below has to subtract the window's height while above
  // does not.
  const double belowY = caret.minY() - gap - height;
  const double aboveY = caret.maxY() + gap;
  const auto fits = [&](double y) { return y >= bounds.minY() && y + height <= bounds.maxY(); };

  Side side = previousSide;
  if (side == Side::unset) {
    const double spaceAbove = bounds.maxY() - aboveY;
    const double spaceBelow = positive(caret.minY() - gap - bounds.minY());
    // With neither side fitting, the larger room wins: a caret from 300 to 318 on a screen 800
    // high, with a gap of 4, has 296 below and 478 above.
    const bool moreAbove = spaceAbove >= 0 && spaceAbove > spaceBelow;
    side = fits(belowY) ? Side::below : fits(aboveY) || moreAbove ? Side::above : Side::below;
  } else if (!keepSide && fits(belowY) != fits(aboveY)) {
    side = fits(belowY) ? Side::below : Side::above;
  }

  const double scale = pixelScale > 1 ? pixelScale : 1;
  // Rounds to whole device pixels: at scale 2, 100.3 becomes 201 / 2 = 100.5. Clamping comes
  // afterwards, so the rounding can't push a window that fits over the edge.
  const auto snapped = [&](double at) { return std::round(scale * at) / scale; };
  return {clampWindowOrigin(snapped(caret.minX()), snapped(side == Side::above ? aboveY : belowY),
                            {positive(size.width), height}, bounds),
          side};
}

ExpandedPanelFit fitExpandedPanel(const Rect& caretRect, double fullHeight, double rowPitch,
                                  int wanted, int minRows, double caretGap, const Rect& bounds,
                                  Side side) {
  const Rect caret = standardized(caretRect);
  const double gap = positive(caretGap);
  const double pitch = positive(rowPitch);
  // At least one row, and no more than wanted unless that is below 1.
  const int fewest = std::min(std::max(wanted, 1), std::max(minRows, 1));
  const auto mostRows = [&](double room) -> std::optional<int> {
    for (int rows = wanted; rows >= fewest; rows--) {
      // Each row left out saves one pitch: a height of 200 for 4 rows at a pitch of 30 needs 140
      // for 2, which is the most that a room of 146 takes.
      if (fullHeight - pitch * (wanted - rows) <= room) return rows;
    }
    return {};
  };

  // Below is tried down to the fewest rows before above is considered, so fewer rows below win
  // over all of them above. Once above, the panel doesn't go back below.
  if (side != Side::above) {
    if (const auto rows = mostRows(caret.minY() - gap - bounds.minY())) return {*rows, Side::below};
  }
  if (const auto rows = mostRows(bounds.maxY() - caret.maxY() - gap)) return {*rows, Side::above};
  return {fewest, side == Side::above ? Side::above : Side::below};
}

std::optional<Point> calculateIndicatorOrigin(const Rect& caretRect, Size size,
                                              const Screens& screens, double pixelScale) {
  const auto screen = screens.index(caretRect);
  if (!screen) return {};
  return calculateCandidateWindowPlacement(caretRect, size, candidateCaretGap,
                                           screens.bounds(*screen), Side::unset, pixelScale, false)
      .origin;
}

std::optional<CandidateWindowPlacement> CandidatePlacementTracker::place(
    const Rect& caretRect, Size size, const Screens& screens, double pixelScale, bool keepSide) {
  const auto screen = enterScreen(caretRect, screens);
  if (!screen) return {};
  const CandidateWindowPlacement placement = calculateCandidateWindowPlacement(
      caretRect, size, candidateCaretGap, screens.bounds(*screen), side_, pixelScale, keepSide);
  side_ = placement.side;
  return placement;
}

std::optional<int> CandidatePlacementTracker::fitExpandedRows(const Rect& caretRect,
                                                              double fullHeight, double rowPitch,
                                                              int wanted, const Screens& screens) {
  const auto screen = enterScreen(caretRect, screens);
  if (!screen) return {};
  const ExpandedPanelFit fit =
      fitExpandedPanel(caretRect, fullHeight, rowPitch, wanted, ExpandedPanelLimits::minGridRows,
                       candidateCaretGap, screens.bounds(*screen), side_);
  side_ = fit.side;
  return fit.gridRows;
}

// A new screen starts the choice of the side afresh.
std::optional<int> CandidatePlacementTracker::enterScreen(const Rect& caretRect,
                                                          const Screens& screens) {
  const auto screen = screens.index(caretRect);
  // Without a screen, the remembered side and screen stay as they are.
  if (screen && screen != screen_) {
    side_ = Side::unset;
    screen_ = screen;
  }
  return screen;
}

std::optional<Rect> resolveCaretRect(
    int64_t cursorIndex, int64_t maximumLookBack,
    const std::function<std::optional<Rect>(int64_t)>& rectForIndex) {
  const auto usable = [&](int64_t index) {
    const auto rect = rectForIndex(index);
    return rect && isUsableRect(*rect) ? rect : std::nullopt;
  };
  if (const auto rect = usable(cursorIndex)) return rect;
  for (int64_t back = 1; back <= maximumLookBack && cursorIndex - back >= 0; back++) {
    if (const auto rect = usable(cursorIndex - back)) {
      const Rect before = standardized(*rect);
      // The character {30, 5, 10, 18} gives {40, 5, 0, 18}: a caret without width at its right
      // edge.
      return Rect{before.maxX(), before.minY(), 0, before.height};
    }
  }
  return {};
}

}  // namespace kolva
