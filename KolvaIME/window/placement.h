#pragma once

// Where a window goes beside the caret: below, or above when only that fits.
//
// Screen coordinates: y grows upwards, and a window's origin is its bottom-left
// corner. "Usable" frames leave out the system's bars; they count only when there
// is one for each screen.

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "KolvaIME/values/geometry.h"

namespace kolva {

inline constexpr double candidateCaretGap = 4;

enum class CandidatePlacementSide { unset, below, above };

struct CandidateWindowPlacement {
  Point origin;
  CandidatePlacementSide side = CandidatePlacementSide::unset;

  bool operator==(const CandidateWindowPlacement&) const = default;
};

struct Screens {
  std::vector<Rect> frames;
  std::vector<Rect> usable = {};

  // The one that holds most of the rectangle, else the nearest; none when there is
  // no screen.
  std::optional<int> index(const Rect& rect) const;
  const Rect& bounds(int index) const;
};

double layoutScreenWidth(const Rect& caretRect, const Screens& screens, double fallback);
Point clampWindowOrigin(double x, double y, Size size, const Rect& bounds);

// `keepSide`: do not leave the side taken before, even for one that fits better.
CandidateWindowPlacement calculateCandidateWindowPlacement(const Rect& caretRect, Size size,
                                                           double caretGap, const Rect& bounds,
                                                           CandidatePlacementSide previousSide,
                                                           double pixelScale, bool keepSide);

struct ExpandedPanelFit {
  int gridRows = 0;
  CandidatePlacementSide side = CandidatePlacementSide::unset;
};

// How many rows of the expanded grid fit, down to `minRows`. `fullHeight` is the
// window's height with all the rows that are wanted.
ExpandedPanelFit fitExpandedPanel(const Rect& caretRect, double fullHeight, double rowPitch,
                                  int wanted, int minRows, double caretGap, const Rect& bounds,
                                  CandidatePlacementSide side);

// The mode indicator; remembers nothing.
std::optional<Point> calculateIndicatorOrigin(const Rect& caretRect, Size size,
                                              const Screens& screens, double pixelScale);

// Keeps the window on the side that it first took on a screen, as long as it fits
// there or nowhere.
class CandidatePlacementTracker {
 public:
  std::optional<CandidateWindowPlacement> place(const Rect& caretRect, Size size,
                                                const Screens& screens, double pixelScale,
                                                bool keepSide);
  std::optional<int> fitExpandedRows(const Rect& caretRect, double fullHeight, double rowPitch,
                                     int wanted, const Screens& screens);
  void reset() { *this = {}; }

  CandidatePlacementSide side() const { return side_; }

 private:
  std::optional<int> enterScreen(const Rect& caretRect, const Screens& screens);

  CandidatePlacementSide side_ = CandidatePlacementSide::unset;
  std::optional<int> screen_;
};

// Some clients know no rectangle for the caret itself: then the right edge of a
// character just before it.
std::optional<Rect> resolveCaretRect(
    int64_t cursorIndex, int64_t maximumLookBack,
    const std::function<std::optional<Rect>(int64_t)>& rectForIndex);

// Finite, and not entirely zero.
bool isUsableRect(const Rect& rect);

}  // namespace kolva
