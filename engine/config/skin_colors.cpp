// What a skin changes in the settings: the colours of the scheme in use, the
// measures of the candidate window and its font.

#include "engine/config/config.h"
#include "engine/skins/skin_package.h"

namespace mivora {
namespace {

// The int holds red in its lowest byte, then green, then blue, so 0x0000FF is pure red; the casts
// drop whatever lies above the third byte.
SkinColor opaque(int color) {
  return {static_cast<uint8_t>(color), static_cast<uint8_t>(color >> 8),
          static_cast<uint8_t>(color >> 16), 255};
}

// The alpha of the result is left out, so a scheme receives plain 24-bit colours with a zero top
// byte.
int flatten(SkinColor color, int under) {
  const SkinColor flat = skin_flatten(color, opaque(under));
  return flat.r | flat.g << 8 | flat.b << 16;
}

void color_scheme(const SkinColors& skin, SchemeColors* scheme) {
  // This has to come first, because every colour below is flattened against the background as it
  // stands after this line.
  if (skin.background) scheme->back_color = flatten(*skin.background, scheme->back_color);
  scheme->hilited_back_color = scheme->back_color;

  const int ground = scheme->back_color;
  const auto set = [&](const std::optional<SkinColor>& color, int* target) {
    if (color) *target = flatten(*color, ground);
  };
  set(skin.border, &scheme->border_color);
  set(skin.text, &scheme->candidate_text_color);
  set(skin.text, &scheme->text_color);
  set(skin.label, &scheme->label_text_color);
  set(skin.comment, &scheme->comment_text_color);
  set(skin.preedit_text, &scheme->hilited_text_color);
  set(skin.preedit_caret, &scheme->preedit_cursor_color);
  set(skin.page_arrow, &scheme->prevpage_color);
  set(skin.page_arrow, &scheme->nextpage_color);
  set(skin.highlight_background, &scheme->hilited_candidate_back_color);
  // Highlighted text lies on the highlight bar and not on the window, so it is flattened against
  // the bar's colour, which must be final by now.
  if (skin.highlight_text) {
    scheme->hilited_candidate_text_color =
        flatten(*skin.highlight_text, scheme->hilited_candidate_back_color);
  }
}

void measure(const SkinCandidate& skin, Config* config) {
  const auto set = [](const std::optional<int32_t>& measure, int* target) {
    // A measure that is absent keeps the configured value, while a measure of 0 counts as present
    // and is written.
    if (measure) *target = *measure;
  };
  set(skin.corner_radius, &config->round_corner_ex);
  set(skin.border_width, &config->border_width);
  set(skin.padding_x, &config->margin_x);
  set(skin.padding_y, &config->margin_y);
  set(skin.preedit_gap, &config->spacing);
  set(skin.candidate_gap, &config->candidate_spacing);
  set(skin.row_gap, &config->row_spacing);
  set(skin.label_gap, &config->hilite_spacing);
  set(skin.highlight_padding_x, &config->hilite_padding_x);
  set(skin.highlight_padding_y, &config->hilite_padding_y);
  set(skin.highlight_corner_radius, &config->round_corner);
  set(skin.min_width, &config->min_width);
  set(skin.max_width, &config->max_width);
  set(skin.cell_min_width, &config->expanded_cell_min_width);
}

}  // namespace

void apply_skin_to_config(Config* config, std::shared_ptr<const SkinPackage> skin) {
  if (!config || !skin) return;
  // Copied before anything changes, so the settings without this skin can still be reached.
  // Clearing the copy's own link keeps such copies from forming a chain when a skin is applied
  // again.
  auto unskinned = std::make_shared<Config>(*config);
  unskinned->unskinned = nullptr;
  unskinned->skin_package = nullptr;
  unskinned->skin_applied = false;

  const SkinCandidate& candidate =
      config->style_layout == "vertical" ? skin->vertical : skin->horizontal;
  const auto scheme = config->color_schemes.find(config->theme);
  // With a theme that names no known scheme, the colours stay as they are, but measures, font and
  // glass still apply.
  if (scheme != config->color_schemes.end()) {
    // The base replaces the whole scheme before the skin's colours go on, so a colour that the
    // skin leaves out comes from the base.
    if (const SchemeColors* base = skin_base_scheme(skin->base)) scheme->second = *base;
    color_scheme(candidate.colors, &scheme->second);
  }
  measure(candidate, config);
  if (!candidate.font.empty()) config->font_face = candidate.font;
  config->skin_glass = skin->glass;
  // The pointer is empty after this move, so the glass is read before it. The configuration now
  // keeps the package alive.
  config->skin_package = std::move(skin);
  config->skin_applied = true;
  config->unskinned = std::move(unskinned);
}

}  // namespace mivora
