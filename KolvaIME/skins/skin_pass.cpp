#include "KolvaIME/skins/skin_pass.h"

#include "KolvaIME/theme/candidate_style.h"

namespace kolva {

SkinPass SkinPass::make(const Theme& theme, const CandidateStyle& style,
                        const DisplayOptions& options, const Pictures& pictures) {
  SkinPass pass{.theme = theme};
  if (!style.skinApplied || style.skinGlass) pass.surface = options.surface();
  // A person who asks for contrast gets the system's colours.
  if (options.increaseContrast || !style.skin) return pass;

  pass.skin = &*style.skin;
  pass.theme = theme.applying(*style.skin, pictures.background);
  // The engine has laid a glass skin's colour over its base.
  const bool opaqueGlass = style.skinGlass && pass.surface == PanelSurface::opaque;
  if (opaqueGlass) pass.theme.background = theme.background;
  if (pictures.icon && style.skin->preeditIcon) {
    pass.preeditIcon = style.skin->preeditIcon->metrics();
  }
  return pass;
}

}  // namespace kolva
