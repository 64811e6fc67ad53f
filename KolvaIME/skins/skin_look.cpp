/*
 * Builds a SkinLook from a parsed JSON object. SkinLook::read takes the flags, colours and shadow
 * first, then hands the pictures to readPictures, which goes through SkinImageRef::read for every
 * image and adds slices, sizes and offsets. Small helpers do the lookups, and they treat a missing
 * key and a value of the wrong type alike. An unusable part comes back as an empty optional, and
 * whoever asked for it drops just that part.
 */
#include "KolvaIME/skins/skin_look.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "KolvaIME/values/json_value.h"

namespace kolva {
namespace {

// Sizes and scales beyond these limits are refused by length(), while gaps, blurs and offsets are
// pulled back to them. Picture scale is in picture pixels a point; the others are in points.
constexpr double largestPictureScale = 64;
constexpr double largestIcon = 512;
constexpr double largestDecoration = 4096;
constexpr double largestBlur = 256;
constexpr double largestShadowOffset = 1024;

std::optional<double> number(const JSONValue& json, const char* key) {
  const JSONValue* value = json[key];
  return value ? value->doubleValue() : std::nullopt;
}

// Out of range is pulled to the nearer end, not dropped: an opacity of 3 becomes 1. A missing or
// non-numeric value takes the fallback.
double number(const JSONValue& json, const char* key, double fallback, double smallest,
              double largest) {
  return std::clamp(number(json, key).value_or(fallback), smallest, largest);
}

// Above 0 and no larger.
std::optional<double> length(const JSONValue& json, const char* key, double largest) {
  const auto value = number(json, key);
  // Refuses where number() would clamp: a draw_width of 600 against a limit of 512 gives nothing,
  // and the icon is then left out instead of being drawn at 512.
  return value && *value > 0 && *value <= largest ? value : std::nullopt;
}

bool flag(const JSONValue& json, const char* key, bool fallback) {
  const JSONValue* value = json[key];
  return value ? value->boolValue().value_or(fallback) : fallback;
}

std::string text(const JSONValue& json, const char* key) {
  const JSONValue* value = json[key];
  return value ? value->stringValue().value_or("") : "";
}

// Leaves x and y untouched unless "offset" is an array of exactly two. An entry that is no number
// counts as 0; [5000, -3] with a limit of 4096 gives 4096 and -3.
void readOffset(const JSONValue& json, double largest, double* x, double* y) {
  const JSONValue* value = json["offset"];
  const JSONValue::Array* both = value ? value->items() : nullptr;
  if (!both || both->size() != 2) return;
  *x = std::clamp((*both)[0].doubleValue().value_or(0), -largest, largest);
  *y = std::clamp((*both)[1].doubleValue().value_or(0), -largest, largest);
}

void readPictures(const JSONValue& json, SkinLook* look) {
  if (const JSONValue* value = json["background_image"]) {
    if (auto image = SkinImageRef::read(*value)) {
      // The slice is limited by the size of its own picture, so the image has to be read first.
      const SkinSlice slice = SkinSlice::read((*value)["slice"], image->width, image->height);
      look->background = {std::move(*image), slice, number(*value, "opacity", 1, 0, 1)};
    }
  }
  if (const JSONValue* value = json["highlight_image"]) {
    if (auto image = SkinImageRef::read(*value)) {
      const SkinSlice slice = SkinSlice::read((*value)["slice"], image->width, image->height);
      look->highlight = {std::move(*image), slice};
    }
  }
  if (const JSONValue* value = json["preedit_icon"]) {
    auto image = SkinImageRef::read(*value);
    const auto width = length(*value, "draw_width", largestIcon);
    const auto height = length(*value, "draw_height", largestIcon);
    // The icon needs the picture and both sizes; the gap alone may be missing and is then 0.
    if (image && width && height) {
      look->preeditIcon = {std::move(*image), *width, *height,
                           number(*value, "gap", 0, 0, largestIcon)};
    }
  }
  const JSONValue* decorations = json["decorations"];
  const JSONValue::Array* items = decorations ? decorations->items() : nullptr;
  if (!items) return;
  // The limit counts entries, not the usable ones: of ten entries whose first two are unusable,
  // six are kept.
  for (size_t i = 0; i < std::min<size_t>(items->size(), SkinImageRef::maximumDecorations); i++) {
    if (auto spec = SkinDecorationSpec::read((*items)[i])) {
      look->decorations.push_back(std::move(*spec));
    }
  }
}

}  // namespace

std::optional<SkinImageRef> SkinImageRef::read(const JSONValue& json) {
  const auto side = [&](const char* key) {
    const JSONValue* value = json[key];
    return value ? value->int32Value().value_or(0) : 0;
  };
  // A scale must be given: without one the picture is refused, and the default of 1 in the struct
  // does not step in.
  const auto scale = length(json, "scale", largestPictureScale);
  SkinImageRef image{.file = text(json, "file"), .width = side("width"), .height = side("height")};
  const auto sound = [](int length) { return length >= 1 && length <= maximumSide; };
  // A side that is missing or no integer was read as 0 and fails here together with those above
  // maximumSide.
  if (!image.file.starts_with('/') || !scale || !sound(image.width) || !sound(image.height)) {
    return {};
  }
  image.scale = *scale;
  if (json["orientation"]) image.orientation = json["orientation"]->int32Value().value_or(1);
  image.jpeg = flag(json, "jpeg", false);
  return image;
}

// Takes the insets in the order top, right, bottom, left, and gives zeros for null or anything but
// four entries. Each is limited on its own: for a picture 100 wide and 40 high, [50, 10, -1, 120]
// becomes 40, 10, 0, 100.
SkinSlice SkinSlice::read(const JSONValue* json, int width, int height) {
  const JSONValue::Array* items = json ? json->items() : nullptr;
  if (!items || items->size() != 4) return {};
  const auto inset = [&](size_t i, int largest) {
    return std::clamp((*items)[i].int32Value().value_or(0), 0, largest);
  };
  return {inset(0, height), inset(1, width), inset(2, height), inset(3, width)};
}

PreeditIconMetrics SkinIconPicture::metrics() const {
  // Whole points, and never less than 1 a side, so that an icon 0.3 wide still takes up room. The
  // gap may round to 0.
  return {std::max(std::round(width), 1.0), std::max(std::round(height), 1.0),
          std::max(std::round(gap), 0.0)};
}

std::optional<SkinPoint> SkinPoint::named(std::string_view name) {
  constexpr std::string_view names[] = {"top_left",    "top",    "top_right",
                                        "left",        "center", "right",
                                        "bottom_left", "bottom", "bottom_right"};
  const auto found = std::ranges::find(names, name);
  if (found == std::end(names)) return {};
  const auto index = found - std::begin(names);
  // The order of the names is the calculation: three to a row, rows from the top. "right" has
  // index 5, so x is (5 % 3) / 2 = 1 and y is (5 / 3) / 2 = 0.5, where 5 / 3 is still an integer
  // division.
  return SkinPoint{static_cast<double>(index % 3) / 2, static_cast<double>(index / 3) / 2};
}

std::optional<SkinDecorationSpec> SkinDecorationSpec::read(const JSONValue& json) {
  // The picture's keys stand in the same object as the decoration's own, not in a nested one.
  auto image = SkinImageRef::read(json);
  const auto width = length(json, "draw_width", largestDecoration);
  const auto height = length(json, "draw_height", largestDecoration);
  if (!image || !width || !height) return {};
  SkinDecorationSpec spec{.image = std::move(*image), .width = *width, .height = *height};
  // Missing or unknown names keep the defaults, which set the decoration's bottom right corner on
  // the window's top right one.
  spec.anchor = SkinPoint::named(text(json, "anchor")).value_or(spec.anchor);
  spec.pivot = SkinPoint::named(text(json, "pivot")).value_or(spec.pivot);
  readOffset(json, largestDecoration, &spec.offsetX, &spec.offsetY);
  if (text(json, "layer") == "back") spec.layer = SkinLayer::back;
  spec.opacity = number(json, "opacity", 1, 0, 1);
  spec.belowCaret = flag(json, "below_caret", true);
  spec.aboveCaret = flag(json, "above_caret", true);
  spec.hideOnCaretOverlap = flag(json, "hide_on_caret_overlap", true);
  return spec;
}

std::optional<SkinLook> SkinLook::read(const JSONValue& json) {
  if (!json.entries()) return {};
  SkinLook look{.id = text(json, "id"),
                .dark = text(json, "base") == "moon_dark",
                .glass = flag(json, "glass", false),
                .imagesDisabled = flag(json, "images_disabled", false),
                .imageSignature = text(json, "image_signature")};
  if (const JSONValue* colors = json["colors"]; colors && colors->entries()) {
    for (const auto& [name, value] : *colors->entries()) {
      // A colour that can't be parsed gets no entry, so find() answers null for it as for a name
      // that was never given.
      if (const auto color = SkinLook::color(value.stringValue().value_or(""))) {
        look.colors[name] = *color;
      }
    }
  }
  if (const JSONValue* value = json["shadow"]) {
    // The colour decides whether there is a shadow at all; blur and offset fall back to 0.
    if (const auto color = SkinLook::color(text(*value, "color"))) {
      SkinShadowSpec& shadow = look.shadow.emplace();
      shadow.color = *color;
      shadow.blur = number(*value, "blur", 0, 0, largestBlur);
      readOffset(*value, largestShadowOffset, &shadow.offsetX, &shadow.offsetY);
    }
  }
  // Colours and shadow stay when images are disabled; only pictures and decorations are skipped.
  if (!look.imagesDisabled) readPictures(json, &look);
  return look;
}

std::optional<RGBColor> SkinLook::color(std::string_view hex) {
  if (hex.size() != 9 || hex[0] != '#') return {};
  uint32_t value = 0;
  const auto [end, error] = std::from_chars(hex.data() + 1, hex.data() + hex.size(), value, 16);
  // Parsing stops at the first character that is no hex digit, so the end must be checked too:
  // "#12345G78" would otherwise pass as 0x12345. Eight digits always fit in 32 bits.
  if (error != std::errc() || end != hex.data() + hex.size()) return {};
  return RGBColor{static_cast<uint8_t>(value >> 24), static_cast<uint8_t>(value >> 16),
                  static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
}

// The pointer leads into the map: it holds only as long as this look and that entry do.
const RGBColor* SkinLook::find(const std::string& name) const {
  const auto found = colors.find(name);
  return found == colors.end() ? nullptr : &found->second;
}

}  // namespace kolva
