#pragma once

// The preedit line of the candidate window: what is composed, in styled runs, with
// its caret. Too long a line scrolls so that the caret stays in sight.

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaIME/values/candidate_values.h"
#include "KolvaIME/values/geometry.h"
#include "KolvaIME/window/layout_config.h"

namespace kolva {

enum class PreeditRunKind { converted, active, separator, auxSuffix, auxError, corrected };

struct PreeditRun {
  std::string text;
  Rect rect;
  PreeditRunKind kind = PreeditRunKind::active;
  bool focused = false;

  bool operator==(const PreeditRun&) const = default;
};

// A picture in front of the line.
struct PreeditIconMetrics {
  double width = 0;
  double height = 0;
  double gap = 0;

  bool operator==(const PreeditIconMetrics&) const = default;
};

namespace PreeditMetrics {
inline constexpr double cursorWidth = 2;
inline constexpr double cursorTextGap = 1;
inline constexpr int cursorHeightPercent = 80;
}  // namespace PreeditMetrics

struct PreeditGeometry {
  std::vector<PreeditRun> runs;  // from left to right
  Rect rect;
  Rect cursorRect;  // zero: no caret, because it stands at the end
  bool cursorInFocus = false;
  Rect iconRect;
  double contentHeight = 0;
  double requiredWidth = 0;
  bool scrolled = false;

  bool operator==(const PreeditGeometry&) const = default;
};

struct PreeditGeometryRequest {
  const PreeditInput& input;
  const LayoutConfig& config;
  double rowHeight = 0;     // the line is at least as high
  double textHeight = 0;    // of the preedit font
  double currentWidth = 0;  // that the window has anyway
  double cursorWidth = PreeditMetrics::cursorWidth;
  bool auxError = false;
  bool markAuxError = false;  // also with a sign, for those who see no colours
  std::optional<PreeditIconMetrics> icon = {};
  std::function<double(std::string_view)> measure;
};

PreeditGeometry calculatePreeditGeometry(const PreeditGeometryRequest& request);

}  // namespace kolva
