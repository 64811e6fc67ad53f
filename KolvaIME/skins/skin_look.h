#pragma once

// A skin as the candidate window draws it, read from the JSON that the engine makes
// of a checked skin (engine/skins/skin_look.h). Plain values.
//
// What cannot be used is left out: reading fails only where there is no object.

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaIME/theme/color.h"
#include "KolvaIME/window/preedit_geometry.h"

namespace kolva {

class JSONValue;

struct SkinImageRef {
  static constexpr int maximumSide = 2048;
  static constexpr int maximumFileBytes = 4 * 1024 * 1024;
  static constexpr int maximumFiles = 16;                           // of one skin
  static constexpr int64_t maximumDecodedBytes = 32 * 1024 * 1024;  // of all of them
  static constexpr int maximumDecorations = 8;

  std::string file;  // absolute
  double scale = 1;  // picture pixels a point
  int width = 0;     // picture pixels as shown, after the orientation
  int height = 0;
  int orientation = 1;  // EXIF
  bool jpeg = false;    // else PNG

  static std::optional<SkinImageRef> read(const JSONValue& json);

  auto operator<=>(const SkinImageRef&) const = default;
};

// Insets in picture pixels.
struct SkinSlice {
  int top = 0;
  int right = 0;
  int bottom = 0;
  int left = 0;

  static SkinSlice read(const JSONValue* json, int width, int height);

  bool operator==(const SkinSlice&) const = default;
};

struct SkinBackgroundPicture {
  SkinImageRef image;
  SkinSlice slice;
  double opacity = 1;

  bool operator==(const SkinBackgroundPicture&) const = default;
};

struct SkinHighlightPicture {
  SkinImageRef image;
  SkinSlice slice;

  bool operator==(const SkinHighlightPicture&) const = default;
};

// In front of the preedit line. Lengths in points, here and below.
struct SkinIconPicture {
  SkinImageRef image;
  double width = 0;
  double height = 0;
  double gap = 0;

  PreeditIconMetrics metrics() const;
  bool operator==(const SkinIconPicture&) const = default;
};

struct SkinShadowSpec {
  RGBColor color;
  double blur = 0;
  double offsetX = 0;
  double offsetY = 0;  // downwards

  bool operator==(const SkinShadowSpec&) const = default;
};

// A point of a box as fractions of its size, from its top left.
struct SkinPoint {
  double x = 0;
  double y = 0;

  static std::optional<SkinPoint> named(std::string_view name);
  bool operator==(const SkinPoint&) const = default;
};

enum class SkinLayer { back, top };  // of the candidate window

struct SkinDecorationSpec {
  SkinImageRef image;
  double width = 0;
  double height = 0;
  SkinPoint anchor{1, 0};  // of the window
  SkinPoint pivot{1, 1};   // of the decoration; laid on the anchor
  double offsetX = 0;
  double offsetY = 0;  // downwards
  SkinLayer layer = SkinLayer::top;
  double opacity = 1;
  // Shown while the window stands on that side of the caret.
  bool belowCaret = true;
  bool aboveCaret = true;
  bool hideOnCaretOverlap = true;

  static std::optional<SkinDecorationSpec> read(const JSONValue& json);
  bool operator==(const SkinDecorationSpec&) const = default;
};

struct SkinLook {
  std::string id;
  bool dark = false;
  bool glass = false;
  bool imagesDisabled = false;  // then there are no pictures
  std::string imageSignature;   // changes with every picture
  std::map<std::string, RGBColor> colors;
  std::optional<SkinBackgroundPicture> background;
  std::optional<SkinHighlightPicture> highlight;
  std::optional<SkinIconPicture> preeditIcon;
  std::optional<SkinShadowSpec> shadow;
  std::vector<SkinDecorationSpec> decorations;

  static std::optional<SkinLook> read(const JSONValue& json);
  static std::optional<RGBColor> color(std::string_view hex);  // "#RRGGBBAA"

  const RGBColor* find(const std::string& name) const;
  bool hasShadow() const { return shadow && shadow->color.alpha > 0; }
  // Something is drawn outside the window.
  bool hasOverlays() const { return hasShadow() || !decorations.empty(); }

  bool operator==(const SkinLook&) const = default;
};

}  // namespace kolva
