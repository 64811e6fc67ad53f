#pragma once

#include <string>
#include <string_view>

#include "KolvaIME/adapter/adapter_settings.h"
#include "KolvaIME/theme/candidate_style.h"
#include "KolvaIME/theme/theme_catalog.h"

namespace kolva {

// What the application takes from the engine's runtime configuration.
struct AppSettings {
  AdapterSettings adapter;
  CandidateStyle style;
  ThemeCatalog colorSchemes;  // that the engine has settled on

  // What the text does not say keeps its default.
  static AppSettings read(std::string_view runtimeJSON, bool uiLanguageIsChinese);

  bool operator==(const AppSettings&) const = default;
};

// The colour schemes that come with the program; none when its file is bad.
ThemeCatalog loadThemeCatalog(const std::string& dataDirectory);

}  // namespace kolva
