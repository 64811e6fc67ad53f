/*
 * Asks Fontconfig to list the installed fonts of one family and reports whether the list has any
 * entry.
 */
#include "engine/skins/system_fonts.h"

#include <fontconfig/fontconfig.h>

namespace mivora {

// A list, since a match always finds something.
bool has_system_font(const std::string& family) {
  if (family.empty()) return false;
  FcPattern* pattern = FcPatternCreate();
  FcPatternAddString(pattern, FC_FAMILY, reinterpret_cast<const FcChar8*>(family.c_str()));
  // The null ends the variable argument list.
  FcObjectSet* wanted = FcObjectSetBuild(FC_FAMILY, nullptr);
  // Null instead of a configuration means the current one.
  FcFontSet* fonts = FcFontList(nullptr, pattern, wanted);
  const bool found = fonts && fonts->nfont > 0;
  if (fonts) FcFontSetDestroy(fonts);
  FcObjectSetDestroy(wanted);
  FcPatternDestroy(pattern);
  return found;
}

}  // namespace mivora
