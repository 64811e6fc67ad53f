/*
 * Writes one layout of a checked skin as a JSON object for drawing. skin_look_json picks the
 * layout, fills in the members that are always present, then adds optional pictures and the shadow
 * where the skin has them. The helpers above it each turn one kind of value into JSON. The package
 * is only read and nothing is checked again, so its values have to be valid already.
 */
#include "engine/skins/skin_look.h"

#include <array>
#include <cstdio>

#include "engine/skins/skin_color_keys.h"
#include "platform/json.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

using nlohmann::json;

std::string color_text(SkinColor color) {
  // Room for "#", eight digits and the closing NUL. The colour 16, 32, 48, 64 becomes "#10203040";
  // alpha is written even when it is 255.
  char text[10];
  std::snprintf(text, sizeof text, "#%02X%02X%02X%02X", color.r, color.g, color.b, color.a);
  return text;
}

// The names stand in the order of the values of SkinPoint, which index this array. A change to one
// needs the same change to the other, and a value outside 0 to 8 would read past the end.
const char* point_name(SkinPoint point) {
  constexpr std::array<const char*, 9> names{"top_left",    "top",    "top_right",
                                             "left",        "center", "right",
                                             "bottom_left", "bottom", "bottom_right"};
  return names[static_cast<size_t>(point)];
}

// Width and height already take the orientation into account, so a reader that turns the picture
// must not swap them again.
json image_json(const SkinImage& image) {
  return {{"file", wide_to_utf8_path(image.file)},
          {"scale", image.scale},
          {"width", image.width},
          {"height", image.height},
          {"orientation", image.orientation},
          {"jpeg", image.jpeg}};
}

json slice_json(const SkinSlice& slice) {
  return json::array({slice.top, slice.right, slice.bottom, slice.left});
}

json decoration_json(const SkinDecoration& decoration) {
  json result = image_json(decoration.image);
  // Merged into the picture's own object, so a key here must not repeat one of image_json: "width"
  // stays the picture's size in pixels, "draw_width" the drawn size in points.
  result.update({{"id", decoration.id},
                 {"draw_width", decoration.draw_width},
                 {"draw_height", decoration.draw_height},
                 {"anchor", point_name(decoration.anchor)},
                 {"pivot", point_name(decoration.pivot)},
                 {"offset", decoration.offset},
                 {"layer", decoration.layer == SkinLayer::top ? "top" : "back"},
                 {"opacity", decoration.opacity},
                 {"horizontal", decoration.horizontal},
                 {"vertical", decoration.vertical},
                 {"below_caret", decoration.below_caret},
                 {"above_caret", decoration.above_caret},
                 {"hide_on_caret_overlap", decoration.hide_on_caret_overlap}});
  return result;
}

}  // namespace

json skin_look_json(const SkinPackage& package, std::string_view layout) {
  const bool vertical = layout == "vertical";
  const SkinCandidate& candidate = vertical ? package.vertical : package.horizontal;
  // "layout" names the layout really used, not the caller's text. "colors" and "decorations" start
  // as empty containers so that they are present even when nothing fills them.
  json look{{"id", package.id},
            {"base", package.base},
            {"glass", package.glass},
            {"images_disabled", package.images_disabled},
            {"folder", package.folder},
            {"image_signature", package.image_signature},
            {"layout", vertical ? "vertical" : "horizontal"},
            {"font", candidate.font},
            {"colors", json::object()},
            {"decorations", json::array()}};
  // The table pairs each name with a pointer to a member of SkinColors, so a colour is written
  // here once it has an entry there.
  for (const SkinColorKey& key : skin_color_keys) {
    // A transparent colour is set and gives "#00000000"; an unset one is left out, so the base
    // scheme decides.
    if (const auto& color = candidate.colors.*key.color)
      look["colors"][key.name] = color_text(*color);
  }
  if (const auto& picture = candidate.background_image) {
    // operator[] creates the member, so it must stay inside the condition: a reader tells by the
    // key whether there is a picture.
    json& background = look["background_image"] = image_json(picture->image);
    background["slice"] = slice_json(picture->slice);
    background["opacity"] = picture->opacity;
  }
  if (const auto& picture = candidate.highlight_image) {
    json& highlight = look["highlight_image"] = image_json(picture->image);
    highlight["slice"] = slice_json(picture->slice);
  }
  if (const auto& icon = candidate.preedit_icon) {
    json& preedit_icon = look["preedit_icon"] = image_json(icon->image);
    preedit_icon["draw_width"] = icon->draw_width;
    preedit_icon["draw_height"] = icon->draw_height;
    preedit_icon["gap"] = icon->gap;
  }
  if (const auto& shadow = candidate.shadow) {
    look["shadow"] = {{"color", color_text(shadow->color)},
                      {"blur", shadow->blur},
                      {"offset", json::array({shadow->offset_x, shadow->offset_y})}};
  }
  // Already limited to this layout when the skin was read, so they are copied in order without a
  // filter.
  for (const SkinDecoration& decoration : candidate.decorations) {
    look["decorations"].push_back(decoration_json(decoration));
  }
  return look;
}

}  // namespace mivora
