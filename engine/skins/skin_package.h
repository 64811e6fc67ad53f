#pragma once

// One checked skin of the candidate window as plain values.
//
// Lengths are in device-independent points unless a comment says image pixels.
// What is absent is decided by the base colour scheme or by the settings.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace mivora {

struct SkinColor {
  uint8_t r = 0;
  uint8_t g = 0;
  uint8_t b = 0;
  uint8_t a = 0;  // 255 is opaque

  bool operator==(const SkinColor&) const = default;
};

// `color` laid over `under`; always opaque.
SkinColor skin_flatten(SkinColor color, SkinColor under);

struct SkinColors {
  std::optional<SkinColor> background;
  std::optional<SkinColor> border;
  std::optional<SkinColor> text;
  std::optional<SkinColor> label;
  std::optional<SkinColor> comment;
  std::optional<SkinColor> preedit_text;
  std::optional<SkinColor> preedit_separator;
  std::optional<SkinColor> preedit_caret;
  std::optional<SkinColor> preedit_active_background;
  std::optional<SkinColor> preedit_active_border;
  std::optional<SkinColor> highlight_background;
  std::optional<SkinColor> highlight_text;
  std::optional<SkinColor> highlight_label;
  std::optional<SkinColor> highlight_comment;
  std::optional<SkinColor> hover_background;
  std::optional<SkinColor> divider;
  std::optional<SkinColor> page_arrow;
  std::optional<SkinColor> placeholder_text;
  std::optional<SkinColor> recommend_start;
  std::optional<SkinColor> recommend_end;
};

struct SkinImage {
  std::string src;    // as skin.json has it, relative to the skin's folder
  std::wstring file;  // absolute
  double scale = 1;   // image pixels a point, 1 to 4
  int32_t width = 0;  // image pixels as shown, after the orientation
  int32_t height = 0;
  bool jpeg = false;        // else PNG
  int32_t orientation = 1;  // EXIF, 1 to 8
  uint64_t size = 0;        // bytes, and
  int64_t modified = 0;     // nanoseconds since the Unix epoch, when it was checked
};

// Nine-slice insets in image pixels, within the picture.
struct SkinSlice {
  int32_t top = 0;
  int32_t right = 0;
  int32_t bottom = 0;
  int32_t left = 0;
};

struct SkinBackgroundImage {
  SkinImage image;
  SkinSlice slice;
  double opacity = 1;
};

struct SkinHighlightImage {
  SkinImage image;
  SkinSlice slice;
};

struct SkinPreeditIcon {
  SkinImage image;
  double draw_width = 0;
  double draw_height = 0;
  double gap = 6;  // to the composition
};

struct SkinShadow {
  SkinColor color{0, 0, 0, 64};
  double blur = 8;
  double offset_x = 0;
  double offset_y = 2;
};

// Nine points of a rectangle, row by row.
enum class SkinPoint : int32_t {
  top_left = 0,
  top = 1,
  top_right = 2,
  left = 3,
  center = 4,
  right = 5,
  bottom_left = 6,
  bottom = 7,
  bottom_right = 8,
};

// The point as a fraction of the width from the left, of the height from the top.
constexpr double skin_point_x(SkinPoint point) { return static_cast<int>(point) % 3 * 0.5; }
constexpr double skin_point_y(SkinPoint point) { return static_cast<int>(point) / 3 * 0.5; }

enum class SkinLayer : int32_t { back = 0, top = 1 };  // of the candidate panel

// A picture that hangs with its pivot on the anchor of the candidate box.
struct SkinDecoration {
  std::string id;
  SkinImage image;
  double draw_width = 0;
  double draw_height = 0;
  SkinPoint anchor = SkinPoint::top_right;
  SkinPoint pivot = SkinPoint::bottom_right;
  std::array<double, 2> offset{};  // x, y
  SkinLayer layer = SkinLayer::top;
  double opacity = 1;
  // Shown with these layouts, and with the panel on these sides of the caret.
  bool horizontal = true;
  bool vertical = true;
  bool below_caret = true;
  bool above_caret = true;
  bool hide_on_caret_overlap = true;
};

// The candidate window in one layout.
struct SkinCandidate {
  std::string family;
  std::vector<std::string> fallback;
  std::string font;  // the first of these that is installed
  SkinColors colors;
  std::optional<int32_t> corner_radius;
  std::optional<int32_t> border_width;
  std::optional<int32_t> padding_x;
  std::optional<int32_t> padding_y;
  std::optional<int32_t> preedit_gap;
  std::optional<int32_t> candidate_gap;
  std::optional<int32_t> row_gap;
  std::optional<int32_t> label_gap;
  std::optional<int32_t> highlight_padding_x;
  std::optional<int32_t> highlight_padding_y;
  std::optional<int32_t> highlight_corner_radius;
  std::optional<int32_t> min_width;
  std::optional<int32_t> max_width;
  std::optional<SkinBackgroundImage> background_image;
  std::optional<SkinHighlightImage> highlight_image;
  std::optional<SkinPreeditIcon> preedit_icon;
  std::optional<SkinShadow> shadow;
  std::vector<SkinDecoration> decorations;  // only those shown with this layout
  std::optional<int32_t> cell_min_width;    // of the expanded grid
};

struct SkinPackage {
  std::string id;      // the name of its folder
  std::string folder;  // absolute, ends in "/"
  std::string name;
  std::string name_en;
  std::string version;
  std::string author;
  std::string description;
  std::string license;
  std::string base = "moon_light";  // or "moon_dark": the colours it builds on
  bool glass = false;               // asks for a translucent panel
  SkinCandidate horizontal;
  SkinCandidate vertical;
  std::string image_signature;   // changes with every picture; empty without pictures
  bool images_disabled = false;  // an earlier start failed while it decoded them
};

// A message for the author of a skin, in both languages.
struct SkinDiagnostic {
  bool error = false;   // else a warning
  std::string pointer;  // JSON pointer into skin.json; empty for the whole skin
  std::string zh;
  std::string en;
};

}  // namespace mivora
