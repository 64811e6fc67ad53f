/*
 * Reads the candidate window's look from the runtime configuration and derives the scheme name and
 * the preedit size from it. CandidateStyle::read begins with the struct's defaults and replaces a
 * value when the JSON holds one of the right kind, so a partial configuration still gives a
 * complete style. The small lookup helpers treat a missing section, a missing key and a wrong type
 * alike, which lets read go through the sections without checking them.
 */
#include "KolvaIME/theme/candidate_style.h"

#include <algorithm>

#include "KolvaIME/values/json_value.h"

namespace kolva {
namespace {

constexpr int smallestFont = 8;
constexpr int largestFont = 72;

struct LayoutKey {
  const char* key;
  double LayoutConfig::*number;
};
constexpr LayoutKey layoutKeys[] = {
    {"min_width", &LayoutConfig::minWidth},
    {"max_width", &LayoutConfig::maxWidth},
    {"max_height", &LayoutConfig::maxHeight},
    {"margin_x", &LayoutConfig::marginX},
    {"margin_y", &LayoutConfig::marginY},
    {"spacing", &LayoutConfig::spacing},
    {"candidate_spacing", &LayoutConfig::candidateSpacing},
    {"row_spacing", &LayoutConfig::rowSpacing},
    {"hilite_spacing", &LayoutConfig::hiliteSpacing},
    {"hilite_padding_x", &LayoutConfig::hilitePaddingX},
    {"hilite_padding_y", &LayoutConfig::hilitePaddingY},
    {"round_corner", &LayoutConfig::roundCorner},
    {"round_corner_ex", &LayoutConfig::roundCornerEx},
    {"border_width", &LayoutConfig::borderWidth},
    {"preedit_confirmed_gap", &LayoutConfig::preeditConfirmedGap},
    {"preedit_boundary_gap", &LayoutConfig::preeditBoundaryGap},
    {"expanded_cell_min_width", &LayoutConfig::expandedCellMinWidth},
};

// Passes a null section on as a null value, so the callers need not test for the section
// themselves.
const JSONValue* member(const JSONValue* object, const char* key) {
  return object ? (*object)[key] : nullptr;
}

std::optional<std::string> text(const JSONValue* object, const char* key) {
  const JSONValue* value = member(object, key);
  return value ? value->stringValue() : std::nullopt;
}

std::optional<int> number(const JSONValue* object, const char* key) {
  const JSONValue* value = member(object, key);
  return value ? value->int32Value() : std::nullopt;
}

bool flag(const JSONValue& root, const char* key) {
  const JSONValue* value = root[key];
  return value && value->boolValue().value_or(false);
}

}  // namespace

CandidateStyle CandidateStyle::read(const JSONValue& root) {
  CandidateStyle s;
  // Not an object: the defaults stand untouched.
  if (!root.entries()) return s;

  const JSONValue* style = root["style"];
  s.fontName = text(style, "font_face").value_or(s.fontName);
  // A font_point of 4 becomes 8 and 100 becomes 72.
  s.fontSize =
      std::clamp(number(style, "font_point").value_or(s.fontSize), smallestFont, largestFont);
  if (const auto direction = text(style, "layout")) {
    // Any other text than "horizontal" means vertical; without text the default stays.
    s.orientation = *direction == "horizontal" ? CandidateOrientation::horizontal
                                               : CandidateOrientation::vertical;
  }

  const JSONValue* layout = root["layout"];
  for (auto [key, field] : layoutKeys) {
    if (const auto value = number(layout, key)) s.layout.*field = *value;
  }
  s.layout.labelFontPoint = number(layout, "label_font_point").value_or(s.layout.labelFontPoint);

  const JSONValue* learning = root["learning"];
  // One target that is not empty is enough. Missing and empty count the same.
  s.learningMode = !text(learning, "chinese_target").value_or("").empty() ||
                   !text(learning, "english_target").value_or("").empty();

  s.themeName = text(&root, "theme").value_or(s.themeName);
  s.followSystem = flag(root, "theme_follow_system");
  s.skinApplied = flag(root, "skin_applied");
  s.skinGlass = flag(root, "skin_glass");
  const JSONValue* look = root["skin_look"];
  // A look that is configured but not applied is left out, so that styles differing in nothing
  // else compare equal.
  if (s.skinApplied && look) s.skin = SkinLook::read(*look);
  return s;
}

std::string CandidateStyle::schemeName(bool systemIsDark) const {
  // An applied skin keeps the chosen theme beneath it, even when the system is to be followed.
  if (!followSystem || skinApplied) return themeName;
  return systemIsDark ? "moon_dark" : "moon_light";
}

int CandidateStyle::preeditFontSize() const {
  // A label size of zero or less means "derive it": 14 points give 12, while a size of 2 or less
  // is kept, as subtracting would leave nothing.
  const int size = layout.labelFontPoint > 0 ? layout.labelFontPoint
                   : fontSize > 2            ? fontSize - 2
                                             : fontSize;
  return std::clamp(size, 1, largestFont);
}

}  // namespace kolva
