#pragma once

// What the candidate window needs to draw a skin, for one layout, as JSON: it knows
// no type of the engine.
//
// Always there: "id", "base", "glass", "images_disabled", "folder", "image_signature",
// "layout", "font", "colors" (those that are set, "#RRGGBBAA") and "decorations".
// When the skin has them: "background_image", "highlight_image", "preedit_icon" and
// "shadow". Pictures are named by their absolute path. The nine points of a box are
// written with underscores: "top_left".

#include <nlohmann/json_fwd.hpp>
#include <string_view>

namespace mivora {

struct SkinPackage;

// "vertical", or else horizontal.
nlohmann::json skin_look_json(const SkinPackage& package, std::string_view layout);

}  // namespace mivora
