#pragma once

// Where the pieces of a skin's pictures go. Pure functions.
//
// They count in device pixels from the top left of the candidate window, y downwards:
// its local space. The window's own box there begins at (0, 0).

#include <optional>
#include <vector>

#include "KolvaIME/skins/skin_look.h"
#include "KolvaIME/values/geometry.h"

namespace kolva {

// A part of a picture, and where it is drawn.
struct SkinSlicePiece {
  Rect source;  // picture pixels
  Rect target;

  bool operator==(const SkinSlicePiece&) const = default;
};

// Corners keep their size, edges and middle stretch. `factor`: target pixels for one
// of the picture.
std::vector<SkinSlicePiece> skinNineSlice(int sourceWidth, int sourceHeight, const SkinSlice& slice,
                                          double factor, int width, int height);

// From the screen, whose y grows upwards, and back. `box` is the window's frame there.
Rect skinLocalRect(const Rect& rect, const Rect& box, double scale);
Rect skinScreenRect(const Rect& rect, const Rect& box, double scale);

enum class SkinHideReason {
  shown,
  otherPlacement,  // not meant for this side of the caret
  noCaret,
  caretLine,  // it would cover the line that is being written
  offScreen,
};

struct SkinDecorationPlacement {
  int index = 0;  // among the decorations of the look
  Rect rect;
  Rect visible;  // its part on the screen; zero while hidden
  SkinHideReason reason = SkinHideReason::shown;

  bool shown() const { return reason == SkinHideReason::shown; }
  bool operator==(const SkinDecorationPlacement&) const = default;
};

struct SkinSurroundings {
  Rect box;
  Rect monitor;
  std::vector<SkinDecorationPlacement> placements;  // one for each decoration

  bool operator==(const SkinSurroundings&) const = default;
};

std::vector<SkinDecorationPlacement> placeSkinDecorations(
    const std::vector<SkinDecorationSpec>& decorations, const Rect& box, double scale,
    bool aboveCaret, const std::optional<Rect>& caret, const Rect& monitor);

// `frame`, `caret` and `monitor` are on the screen.
SkinSurroundings skinSurroundings(const SkinLook& look, const Rect& frame, double scale,
                                  bool aboveCaret, const std::optional<Rect>& caret,
                                  const Rect& monitor);

// What a layer covers; none when it is empty.
std::optional<Rect> skinLayerBounds(const SkinLook& look, const SkinSurroundings& around,
                                    SkinLayer layer, double scale);

std::optional<Rect> intersection(const Rect& a, const Rect& b);  // none when it is empty

}  // namespace kolva
