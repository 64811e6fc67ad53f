#pragma once

// Reads the description of a skin. Reads on after a problem, so that its author
// hears of all of them at once.

#include <nlohmann/json_fwd.hpp>
#include <string_view>
#include <vector>

#include "engine/skins/skin_load.h"
#include "engine/skins/skin_reader.h"

namespace mivora {

// False when there was an error; warnings do not count. `document` is an object. The
// package comes with its id and folder.
bool parse_skin(const nlohmann::json& document, const SkinLoadOptions& options,
                SkinPackage* package, std::vector<SkinDiagnostic>* diagnostics);

inline const SkinText skin_color_problem{"应为 #RGB、#RRGGBB、#RRGGBBAA 或 transparent",
                                         "must be #RGB, #RRGGBB, #RRGGBBAA or transparent"};

// "#RGB", "#RRGGBB", "#RRGGBBAA" or "transparent".
bool parse_skin_color(std::string_view text, SkinColor* color);

}  // namespace mivora
