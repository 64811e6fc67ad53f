/*
 * Builds the set of colours and fonts that the candidate window is drawn with. Theme::make starts
 * from a catalog scheme, and applying, forGlass and forRendering each return a changed copy,
 * leaving the original as it was. Their order matters: forGlass chooses its branch by the skinned
 * flag that applying sets, and forRendering with a palette starts afresh and drops the skin's
 * colours. Optional fills, where set, win over the colours that hoverBack and preeditDivider would
 * otherwise compute.
 */
#include "KolvaIME/theme/theme.h"

#include "KolvaIME/skins/skin_look.h"
#include "KolvaIME/theme/candidate_style.h"
#include "KolvaIME/theme/theme_catalog.h"

namespace kolva {
namespace {

// CandidateStyle::schemeName returns these same two names when it follows the system. If one side
// is renamed alone, the built-in colours below are no longer added.
constexpr const char* lightScheme = "moon_light";
constexpr const char* darkScheme = "moon_dark";

void setFonts(const CandidateStyle& style, Theme* theme) {
  theme->fontSize = style.fontSize;
  theme->preeditFontSize = style.preeditFontSize();
  theme->fontName = style.fontName;
}

// What only our own two schemes have.
void addBuiltInColors(const SchemeColors& scheme, bool dark, Theme* theme) {
  const RGBColor selected = RGBColor::fromBgr(scheme.hilitedCandidateTextColor);
  theme->builtIn = true;
  theme->dark = dark;
  // The selected candidate's own text colour, slightly see-through: 194 of 255 is about 76
  // percent, 235 about 92.
  theme->selectedLabelText = selected.withAlpha(dark ? 194 : 235);
  theme->selectedAnnotationText = theme->selectedLabelText;
  theme->hoverFill = RGBColor::fromBgr(scheme.preeditCursorColor).withAlpha(dark ? 20 : 26);
  theme->greyedText = dark ? RGBColor{166, 173, 185} : RGBColor{81, 86, 96};
  theme->auxErrorText = dark ? RGBColor{255, 200, 206} : RGBColor{119, 24, 19};
  theme->recommendation = RecommendationColors::builtIn(dark);
}

}  // namespace

// Selection leaves the text gradient as it is and changes the star's alone, which must show
// against the selected background.
RecommendationColors RecommendationColors::builtIn(bool dark) {
  if (dark) {
    return {.from = {161, 196, 247},
            .to = {198, 179, 250},
            .selectedFrom = {161, 196, 247},
            .selectedTo = {198, 179, 250},
            .starFrom = {152, 189, 246},
            .starTo = {195, 171, 251},
            .selectedStarFrom = {36, 89, 201},
            .selectedStarTo = {106, 63, 214},
            .washOpacity = 0.1};
  }
  return {.from = {19, 99, 216},
          .to = {116, 80, 228},
          .selectedFrom = {19, 99, 216},
          .selectedTo = {116, 80, 228},
          .starFrom = {35, 82, 172},
          .starTo = {96, 62, 182},
          .selectedStarFrom = {255, 255, 255, 245},
          .selectedStarTo = {255, 255, 255, 245},
          .washOpacity = 0.1};
}

Theme Theme::make(const CandidateStyle& style, const ThemeCatalog& catalog, bool systemIsDark) {
  // Empty only when the catalog has no schemes; an unknown name falls back to the first one. The
  // name that comes back is therefore in the catalog, and the pointer below can be followed
  // without a check.
  const auto name = catalog.resolvedName(style.schemeName(systemIsDark));
  if (!name) return azureFallback(style);
  const SchemeColors& scheme = *catalog.scheme(*name);

  const auto color = &RGBColor::fromBgr;
  Theme theme;
  theme.background = color(scheme.backColor);
  theme.text = color(scheme.candidateTextColor);
  theme.commentText = color(scheme.commentTextColor);
  theme.labelText = color(scheme.labelTextColor);
  theme.preeditText = color(scheme.hilitedTextColor);
  theme.preeditSeparator = color(scheme.commentTextColor);
  theme.preeditCursor = color(scheme.preeditCursorColor);
  theme.hilitedText = color(scheme.hilitedCandidateTextColor);
  theme.hilitedBack = color(scheme.hilitedCandidateBackColor);
  theme.border = color(scheme.borderColor);
  theme.prevPage = color(scheme.prevPageColor);
  theme.nextPage = color(scheme.nextPageColor);
  setFonts(style, &theme);
  // Tests the resolved name, not the requested one, so an unknown name that falls back to
  // moon_light gets the built-in colours too. Under a skin they are left out, and with them the
  // built-in type scale.
  if (!style.skinApplied && (*name == lightScheme || *name == darkScheme)) {
    addBuiltInColors(scheme, *name == darkScheme, &theme);
  }
  return theme;
}

Theme Theme::azureFallback(const CandidateStyle& style) {
  Theme theme;
  theme.background = {1, 78, 139};
  theme.text = {232, 232, 255};
  theme.commentText = {139, 170, 208};
  theme.labelText = {100, 150, 198};
  theme.preeditText = {248, 255, 255};
  theme.preeditSeparator = {139, 170, 208};
  theme.preeditCursor = {254, 255, 127};
  theme.hilitedText = {254, 255, 127};
  theme.hilitedBack = {1, 94, 169};
  theme.border = {1, 78, 139};
  theme.prevPage = theme.nextPage = {100, 150, 198};
  setFonts(style, &theme);
  return theme;
}

// A fixed fill comes first, then a faint veil on glass, then the middle between background and
// highlight: 255 and 0 give 127.
RGBColor Theme::hoverBack() const {
  if (hoverFill) return *hoverFill;
  if (glass) return PanelGlass::veil(appearance(), PanelGlass::hoverAlpha(appearance()));
  return channelwise(background, hilitedBack, [](int a, int b) { return (a + b) / 2; });
}

RGBColor Theme::preeditDivider() const {
  if (dividerFill) return *dividerFill;
  if (glass) return text.withAlpha(PanelGlass::byte(PanelGlass::dividerAlpha));
  // A quarter of the text colour: black text on white gives 191.
  return channelwise(background, text, [](int a, int b) { return (3 * a + b) / 4; });
}

Theme Theme::forGlass() const {
  if (glass) return *this;
  Theme theme = *this;
  theme.glass = true;
  if (skinned) {
    // A skin that chose its own transparency keeps it. An opaque one is tinted, on dark at 0.75,
    // which makes an alpha of 191.
    if (background.alpha == 255) {
      theme.background = background.withAlpha(
          PanelGlass::byte(dark ? PanelGlass::darkSkinTintAlpha : PanelGlass::lightSkinTintAlpha));
    }
    return theme;
  }

  const PanelAppearance look = appearance();
  theme.background = background.withAlpha(PanelGlass::byte(PanelGlass::scrimAlpha(look)));
  theme.border = PanelGlass::veil(look, PanelGlass::hairlineAlpha(look));
  // The veil is much fainter than a solid highlight, so text chosen for that highlight might not
  // be readable on it; the ordinary text colour takes its place. The built-in schemes keep their
  // own pair.
  if (!builtIn) {
    theme.hilitedText = text;
    theme.hilitedBack = PanelGlass::veil(look, PanelGlass::selectionAlpha(look));
    theme.selectedCommentText = commentText.mixed(text, PanelGlass::selectedCommentMixPercent);
  }
  return theme;
}

Theme Theme::applying(const SkinLook& skin, bool backgroundPicture) const {
  Theme theme = *this;
  // Takes the skin's colour with its alpha, or the given one where the skin names none.
  const auto own = [&](const char* name, RGBColor otherwise) {
    const RGBColor* color = skin.find(name);
    return color ? *color : otherwise;
  };
  // Flattens the skin's colour onto the ground it will lie on, so the result is opaque. Empty
  // where the skin names none.
  const auto over = [&](const char* name, RGBColor ground) -> std::optional<RGBColor> {
    const RGBColor* color = skin.find(name);
    return color ? std::optional(color->composited(ground)) : std::nullopt;
  };
  // Skipped when the skin has a picture that cannot be drawn: the box then keeps this theme's
  // background, border and highlight together.
  if (!skin.background || backgroundPicture) {
    theme.background = own("background", background);
    theme.border = own("border", border);
    theme.hilitedBack = own("highlight_background", hilitedBack);
  }
  theme.preeditSeparator = over("preedit_separator", background).value_or(preeditSeparator);
  // Assigned even when empty, which clears the built-in label and annotation colours of the theme
  // beneath.
  theme.selectedLabelText = over("highlight_label", hilitedBack);
  theme.selectedAnnotationText = over("highlight_comment", hilitedBack);
  // Both fills end up set, from this theme's colours if the skin has none. hoverBack and
  // preeditDivider then return them as they are, also after a later forGlass.
  theme.hoverFill = own("hover_background", hoverBack());
  theme.dividerFill = own("divider", preeditDivider());

  // Starts a new set in place of the built-in one, so each of its fields has to be filled here.
  RecommendationColors& recommended = theme.recommendation.emplace();
  recommended.from = recommended.starFrom = own("recommend_start", {66, 133, 255});
  recommended.to = recommended.starTo = own("recommend_end", {156, 104, 255});
  // The same skin keys as for the unselected text, but with deeper colours to fall back on.
  recommended.selectedFrom = own("recommend_start", {52, 112, 240});
  recommended.selectedTo = own("recommend_end", {128, 82, 236});
  recommended.selectedStarFrom = recommended.selectedStarTo = {255, 255, 255, 245};
  recommended.washOpacity = background.isDark() ? 0.26 : 0.13;
  theme.dark = skin.dark;
  theme.skinned = true;
  return theme;
}

Theme Theme::forRendering(const std::optional<HighContrastPalette>& palette) const {
  if (!palette) return *this;
  const RGBColor ink = palette->windowText;
  // Begins with the defaults rather than a copy, so that no skin or scheme colour slips through. A
  // field that must survive high contrast has to be carried over by hand, as the fonts and the
  // glass flag are.
  Theme theme;
  theme.background = palette->window;
  theme.hilitedText = palette->highlightText;
  theme.hilitedBack = palette->highlight;
  theme.text = theme.commentText = theme.labelText = ink;
  theme.preeditText = theme.preeditSeparator = theme.preeditCursor = ink;
  theme.border = theme.prevPage = theme.nextPage = theme.auxErrorText = ink;
  theme.fontSize = fontSize;
  theme.preeditFontSize = preeditFontSize;
  theme.fontName = fontName;
  theme.glass = glass;
  theme.selectedCommentText = selectedCommentText;
  theme.builtIn = builtIn;
  theme.dark = dark;
  theme.highContrast = true;
  return theme;
}

}  // namespace kolva
