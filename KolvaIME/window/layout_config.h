#pragma once

// The numbers that a candidate window is laid out with, in points.

namespace kolva {

struct LayoutConfig {
  double minWidth = 160;
  double maxWidth = 0;   // 0 or less: by the screen
  double maxHeight = 0;  // of the vertical list; 0 or less: no limit
  double marginX = 12;
  double marginY = 12;
  double spacing = 10;          // between the preedit line and the candidates
  double candidateSpacing = 8;  // side by side
  double rowSpacing = 4;        // one below the other
  double hiliteSpacing = 4;     // between a label and its candidate
  double hilitePaddingX = 4;
  double hilitePaddingY = 2;
  double roundCorner = 4;
  double roundCornerEx = 4;  // of the window
  double borderWidth = 1;
  int labelFontPoint = 0;  // of the preedit line, when positive
  double preeditConfirmedGap = 6;
  double preeditBoundaryGap = 1;
  double expandedCellMinWidth = 0;

  // With widths that fit a screen of that width; 0 or less is no screen.
  LayoutConfig resolved(double screenWidth) const;

  bool operator==(const LayoutConfig&) const = default;
};

struct PageNavigationMetrics {
  double buttonWidth = 16;
  double gap = 2;         // between the buttons
  double leadingGap = 4;  // before the first

  static const PageNavigationMetrics standard;

  bool operator==(const PageNavigationMetrics&) const = default;
};
inline constexpr PageNavigationMetrics PageNavigationMetrics::standard{};

}  // namespace kolva
