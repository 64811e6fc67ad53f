#pragma once

// Everything that the candidate window is drawn with.

#include <optional>
#include <string>

#include "KolvaIME/theme/color.h"
#include "KolvaIME/theme/panel_glass.h"
#include "KolvaIME/window/text_measuring.h"

namespace kolva {

struct CandidateStyle;
struct SkinLook;
class ThemeCatalog;

// The recommended candidate: the two ends of its gradients, for the text and for
// the star, each also for when the candidate is selected.
struct RecommendationColors {
  RGBColor from;
  RGBColor to;
  RGBColor selectedFrom;
  RGBColor selectedTo;
  RGBColor starFrom;
  RGBColor starTo;
  RGBColor selectedStarFrom;
  RGBColor selectedStarTo;
  double washOpacity = 0;

  static RecommendationColors builtIn(bool dark);

  bool operator==(const RecommendationColors&) const = default;
};

// The system's colours for those who ask for more contrast. All opaque.
struct HighContrastPalette {
  RGBColor window;
  RGBColor windowText;
  RGBColor highlight;
  RGBColor highlightText;

  bool operator==(const HighContrastPalette&) const = default;
};

struct Theme {
  RGBColor background{255, 255, 255};
  RGBColor text{0, 0, 0};
  RGBColor commentText{102, 102, 102};
  RGBColor labelText{128, 128, 128};
  RGBColor preeditText{128, 128, 128};
  RGBColor preeditSeparator{102, 102, 102};
  RGBColor preeditCursor{0, 120, 215};
  RGBColor hilitedText{255, 255, 255};
  RGBColor hilitedBack{0, 120, 215};
  RGBColor border{200, 200, 200};
  RGBColor prevPage{128, 128, 128};
  RGBColor nextPage{128, 128, 128};
  int fontSize = 14;  // typographic points, like the next
  int preeditFontSize = 12;
  std::string fontName = "Microsoft YaHei UI";
  bool glass = false;
  RGBColor selectedCommentText{255, 255, 255};
  bool builtIn = false;  // one of our own two schemes, with the colours further down
  bool dark = false;     // the dark one of them
  bool skinned = false;
  bool highContrast = false;
  std::optional<RGBColor> selectedLabelText = {};
  std::optional<RGBColor> selectedAnnotationText = {};
  std::optional<RGBColor> hoverFill = {};
  std::optional<RGBColor> dividerFill = {};
  std::optional<RGBColor> greyedText = {};
  RGBColor auxErrorText{196, 43, 28};
  std::optional<RecommendationColors> recommendation = {};

  static Theme make(const CandidateStyle& style, const ThemeCatalog& catalog, bool systemIsDark);
  // When there is no scheme at all.
  static Theme azureFallback(const CandidateStyle& style);

  PanelAppearance appearance() const { return panelAppearance(background); }
  TypeScale typeScale() const { return builtIn ? TypeScale::builtIn : TypeScale{}; }
  bool softSelection() const { return !builtIn && glass && !skinned; }
  RGBColor preeditCursorIdle() const { return preeditText.mixed(preeditCursor, 65); }
  RGBColor hoverBack() const;
  RGBColor preeditDivider() const;

  Theme forGlass() const;
  // Dressed in a skin. Its colours for the box suit its background picture, so that they
  // stay away where that cannot be drawn.
  Theme applying(const SkinLook& skin, bool backgroundPicture) const;
  Theme forRendering(const std::optional<HighContrastPalette>& palette) const;

  bool operator==(const Theme&) const = default;
};

}  // namespace kolva
