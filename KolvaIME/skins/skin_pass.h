#pragma once

// How a skin takes part in one layout of the candidate window.

#include <optional>

#include "KolvaIME/skins/skin_look.h"
#include "KolvaIME/theme/panel_glass.h"
#include "KolvaIME/theme/theme.h"

namespace kolva {

struct CandidateStyle;

struct SkinPass {
  PanelSurface surface = PanelSurface::opaque;
  Theme theme;
  const SkinLook* skin = nullptr;                 // of the style; null: none is drawn
  std::optional<PreeditIconMetrics> preeditIcon;  // the room that it takes

  // The pictures that could be decoded.
  struct Pictures {
    bool background = false;
    bool icon = false;
  };
  static SkinPass make(const Theme& theme, const CandidateStyle& style,
                       const DisplayOptions& options, const Pictures& pictures);
};

}  // namespace kolva
