#pragma once

// How the candidate window looks, as the settings say it.

#include <optional>
#include <string>

#include "KolvaIME/skins/skin_look.h"
#include "KolvaIME/window/layout_config.h"

namespace kolva {

class JSONValue;

enum class CandidateOrientation { vertical, horizontal };

struct CandidateStyle {
  std::string fontName = "Microsoft YaHei UI";
  int fontSize = 14;  // typographic points
  CandidateOrientation orientation = CandidateOrientation::vertical;
  std::string themeName = "moon_light";
  bool followSystem = false;  // a light or a dark scheme, as the system is
  bool skinApplied = false;
  bool skinGlass = false;
  std::optional<SkinLook> skin;  // only while one is applied
  LayoutConfig layout;
  bool learningMode = false;  // translations stand beside the candidates

  // From the root of the engine's runtime configuration.
  static CandidateStyle read(const JSONValue& config);

  std::string schemeName(bool systemIsDark) const;
  int preeditFontSize() const;

  bool operator==(const CandidateStyle&) const = default;
};

}  // namespace kolva
