/*
 * Lists the pairs of languages: Chinese or English as the source with seven targets each, and
 * nothing for other sources.
 */
#include "KolvaSettings/logic/packs/glossary_catalog.h"

namespace kolva::settings::GlossaryCatalog {

std::vector<std::string> targets(std::string_view source) {
  if (source == "zh") return {"en", "ja", "ko", "fr", "de", "es", "ru"};
  if (source == "en") return {"zh", "ja", "ko", "fr", "de", "es", "ru"};
  return {};
}

const std::vector<std::pair<std::string, std::string>>& pairs() {
  // Built on the first call and kept: 14 pairs, those from Chinese first.
  static const auto all = [] {
    std::vector<std::pair<std::string, std::string>> made;
    for (const char* source : {"zh", "en"}) {
      for (const std::string& target : targets(source)) made.emplace_back(source, target);
    }
    return made;
  }();
  return all;
}

}  // namespace kolva::settings::GlossaryCatalog
