#include "KolvaSettings/logic/packs/glossary_catalog.h"

namespace kolva::settings::GlossaryCatalog {

std::vector<std::string> targets(std::string_view source) {
  if (source == "zh") return {"en", "ja", "ko", "fr", "de", "es", "ru"};
  if (source == "en") return {"zh", "ja", "ko", "fr", "de", "es", "ru"};
  return {};
}

}  // namespace kolva::settings::GlossaryCatalog
