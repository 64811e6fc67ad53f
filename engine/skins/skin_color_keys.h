/*
 * Pairs the JSON key of each colour with its member of SkinColors, so that code can loop over the
 * colours instead of naming them. The candidate reader takes both its permitted keys and the place
 * to store each value from this table.
 */
#pragma once

// The colours of a skin by the names that its author and the candidate window know.

#include <optional>

#include "engine/skins/skin_package.h"

namespace mivora {

struct SkinColorKey {
  const char* name;
  std::optional<SkinColor> SkinColors::*color;
  // Leads to a warning only; the colour is stored all the same.
  bool must_show;  // nobody wants it fully transparent
};
// A new member of SkinColors needs a row here before the loop in the candidate reader can fill it.
// Being inline, the table is one object shared by all source files that include it.
inline constexpr SkinColorKey skin_color_keys[] = {
    {"background", &SkinColors::background, true},
    {"border", &SkinColors::border, false},
    {"text", &SkinColors::text, true},
    {"label", &SkinColors::label, true},
    {"comment", &SkinColors::comment, true},
    {"preedit_text", &SkinColors::preedit_text, true},
    {"preedit_separator", &SkinColors::preedit_separator, false},
    {"preedit_caret", &SkinColors::preedit_caret, false},
    {"preedit_active_background", &SkinColors::preedit_active_background, false},
    {"preedit_active_border", &SkinColors::preedit_active_border, false},
    {"highlight_background", &SkinColors::highlight_background, true},
    {"highlight_text", &SkinColors::highlight_text, true},
    {"highlight_label", &SkinColors::highlight_label, true},
    {"highlight_comment", &SkinColors::highlight_comment, true},
    {"hover_background", &SkinColors::hover_background, true},
    {"divider", &SkinColors::divider, false},
    {"page_arrow", &SkinColors::page_arrow, false},
    {"placeholder_text", &SkinColors::placeholder_text, true},
    {"recommend_start", &SkinColors::recommend_start, false},
    {"recommend_end", &SkinColors::recommend_end, false},
};

}  // namespace mivora
