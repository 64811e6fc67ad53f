#include "KolvaIME/skins/skin_geometry.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "KolvaIME/skins/skin_shadow.h"

namespace kolva {
namespace {

constexpr double caretLineMargin = 2;       // pixels
constexpr double maximumCaretHeight = 256;  // points

// The cuts along one side of a picture or of its target.
using Cuts = std::array<int, 4>;

Cuts fittedCuts(int before, int after, double factor, int size) {
  int first = static_cast<int>(std::lround(before * factor));
  int last = static_cast<int>(std::lround(after * factor));
  if (first + last > size) {
    first = static_cast<int>(int64_t{size} * first / (first + last));
    last = size - first;
  }
  return {0, first, size - last, size};
}

// Insets that leave no middle stretch its first pixel.
std::pair<int, int> sourceSpan(const Cuts& cuts, size_t cell) {
  const int start = cuts[cell];
  if (cuts[cell + 1] > start) return {start, cuts[cell + 1] - start};
  return {std::clamp(start, 0, cuts[3] - 1), 1};
}

Rect decorationRect(const SkinDecorationSpec& spec, const Rect& box, double scale) {
  const double width = std::max(std::round(spec.width * scale), 1.0);
  const double height = std::max(std::round(spec.height * scale), 1.0);
  return {
      std::round(box.x + spec.anchor.x * box.width - spec.pivot.x * width + spec.offsetX * scale),
      std::round(box.y + spec.anchor.y * box.height - spec.pivot.y * height + spec.offsetY * scale),
      width, height};
}

Rect united(const Rect& a, const Rect& b) {
  return Rect::edges(std::min(a.left(), b.left()), std::min(a.top(), b.top()),
                     std::max(a.right(), b.right()), std::max(a.bottom(), b.bottom()));
}

}  // namespace

std::optional<Rect> intersection(const Rect& a, const Rect& b) {
  const Rect both = Rect::edges(std::max(a.left(), b.left()), std::max(a.top(), b.top()),
                                std::min(a.right(), b.right()), std::min(a.bottom(), b.bottom()));
  return both.width > 0 && both.height > 0 ? std::optional(both) : std::nullopt;
}

std::vector<SkinSlicePiece> skinNineSlice(int sourceWidth, int sourceHeight, const SkinSlice& slice,
                                          double factor, int width, int height) {
  if (sourceWidth <= 0 || sourceHeight <= 0 || width <= 0 || height <= 0 || !(factor > 0)) {
    return {};
  }
  const Cuts sourceX{0, slice.left, sourceWidth - slice.right, sourceWidth};
  const Cuts sourceY{0, slice.top, sourceHeight - slice.bottom, sourceHeight};
  const Cuts targetX = fittedCuts(slice.left, slice.right, factor, width);
  const Cuts targetY = fittedCuts(slice.top, slice.bottom, factor, height);
  std::vector<SkinSlicePiece> pieces;
  for (size_t row = 0; row < 3; row++) {
    for (size_t column = 0; column < 3; column++) {
      const int across = targetX[column + 1] - targetX[column];
      const int down = targetY[row + 1] - targetY[row];
      if (across <= 0 || down <= 0) continue;
      const auto [x, spanX] = sourceSpan(sourceX, column);
      const auto [y, spanY] = sourceSpan(sourceY, row);
      pieces.push_back(
          {{double(x), double(y), double(spanX), double(spanY)},
           {double(targetX[column]), double(targetY[row]), double(across), double(down)}});
    }
  }
  return pieces;
}

Rect skinLocalRect(const Rect& rect, const Rect& box, double scale) {
  return Rect::edges(std::round((rect.minX() - box.minX()) * scale),
                     std::round((box.maxY() - rect.maxY()) * scale),
                     std::round((rect.maxX() - box.minX()) * scale),
                     std::round((box.maxY() - rect.minY()) * scale));
}

Rect skinScreenRect(const Rect& rect, const Rect& box, double scale) {
  return {box.minX() + rect.left() / scale, box.maxY() - rect.bottom() / scale, rect.width / scale,
          rect.height / scale};
}

std::vector<SkinDecorationPlacement> placeSkinDecorations(
    const std::vector<SkinDecorationSpec>& decorations, const Rect& box, double scale,
    bool aboveCaret, const std::optional<Rect>& caret, const Rect& monitor) {
  std::vector<SkinDecorationPlacement> placements;
  for (const SkinDecorationSpec& spec : decorations) {
    SkinDecorationPlacement placement{.index = static_cast<int>(placements.size()),
                                      .rect = decorationRect(spec, box, scale)};
    const Rect& rect = placement.rect;
    const auto visible = intersection(rect, monitor);
    if (!(aboveCaret ? spec.aboveCaret : spec.belowCaret)) {
      placement.reason = SkinHideReason::otherPlacement;
    } else if (!caret) {
      placement.reason = SkinHideReason::noCaret;
    } else if (spec.hideOnCaretOverlap && rect.top() < caret->bottom() + caretLineMargin &&
               rect.bottom() > caret->top() - caretLineMargin) {
      placement.reason = SkinHideReason::caretLine;
    } else if (!visible) {
      placement.reason = SkinHideReason::offScreen;
    } else {
      placement.visible = *visible;
    }
    placements.push_back(placement);
  }
  return placements;
}

SkinSurroundings skinSurroundings(const SkinLook& look, const Rect& frame, double scale,
                                  bool aboveCaret, const std::optional<Rect>& caret,
                                  const Rect& monitor) {
  SkinSurroundings around{
      .box = {0, 0, std::round(frame.width * scale), std::round(frame.height * scale)},
      .monitor = skinLocalRect(monitor, frame, scale)};
  std::optional<Rect> localCaret;
  if (caret && caret->height <= maximumCaretHeight) {
    // Terminals report a caret without a height.
    Rect line = *caret;
    line.height = std::max(line.height, 1.0);
    localCaret = skinLocalRect(line, frame, scale);
  }
  around.placements = placeSkinDecorations(look.decorations, around.box, scale, aboveCaret,
                                           localCaret, around.monitor);
  return around;
}

std::optional<Rect> skinLayerBounds(const SkinLook& look, const SkinSurroundings& around,
                                    SkinLayer layer, double scale) {
  std::optional<Rect> bounds;
  const auto add = [&](const Rect& rect) {
    if (const auto visible = intersection(rect, around.monitor)) {
      bounds = bounds ? united(*bounds, *visible) : *visible;
    }
  };
  if (layer == SkinLayer::back && look.hasShadow()) {
    add(skinShadowRect(*look.shadow, around.box, scale));
  }
  for (const SkinDecorationPlacement& placement : around.placements) {
    const SkinDecorationSpec& spec = look.decorations[placement.index];
    if (placement.shown() && spec.layer == layer && spec.opacity > 0) add(placement.visible);
  }
  return bounds;
}

}  // namespace kolva
