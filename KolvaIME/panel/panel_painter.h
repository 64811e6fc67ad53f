#pragma once

// Paints a candidate window: background, preedit line, candidates, buttons, border.

#include <QColor>
#include <optional>

#include "KolvaIME/theme/candidate_style.h"
#include "KolvaIME/theme/theme.h"
#include "KolvaIME/window/window_layout.h"

class QPainter;

namespace kolva {

class SkinPictures;

inline QColor qtColor(RGBColor c) { return {c.red, c.green, c.blue, c.alpha}; }

struct PanelPicture {
  const CandidateWindowLayout& layout;
  const Theme& theme;
  const CandidateStyle& style;
  double cornerRadius = 0;
  CandidateHit hover = {};
  bool cursorEmphasized = false;
  std::optional<double> sparkleTime = {};
  // Both or none.
  const SkinLook* skin = nullptr;
  SkinPictures* pictures = nullptr;
};

void paintPanel(QPainter& painter, const PanelPicture& picture);

}  // namespace kolva
