/*
 * Reads the picture parts of a candidate skin: background, highlight, preedit icon, shadow and
 * decorations. Each reader fills a local value from its JSON object and stores it in the candidate
 * once its checks allow, while problems go to the shared reader as messages in Chinese and English
 * with the place they concern. Images come from an already loaded set and are looked up by path;
 * their pixel size and scale then decide slices and drawn sizes. Absent optional fields leave the
 * defaults of the skin types in place.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <set>
#include <string_view>

#include "engine/skins/candidate_reader.h"
#include "engine/skins/skin_parser.h"
#include "platform/ascii.h"
#include "platform/json.h"

namespace mivora {
namespace {

using nlohmann::json;

constexpr double largest_icon = 64;
constexpr size_t most_decorations = 8;
constexpr double largest_decoration = 4000;
constexpr double largest_offset = 1000;
constexpr double farthest_reach = 800;            // beyond the box
constexpr double largest_total_area = 1'000'000;  // of one layout

// By their numbers.
constexpr std::array<const char*, 9> point_names{"top-left",    "top",    "top-right",
                                                 "left",        "center", "right",
                                                 "bottom-left", "bottom", "bottom-right"};

// On the same side from left to right, on the other from top to bottom: a decoration
// stands on the box or hangs below it.
constexpr SkinPoint mirrored(SkinPoint point) {
  // Row by row as in point_names: the top and bottom rows swap with their columns kept, and in the
  // middle row left and right swap. A decoration anchored at top-left thus gets the pivot
  // bottom-left and stands on the corner.
  constexpr std::array<int, 9> mirror{6, 7, 8, 5, 4, 3, 0, 1, 2};
  return static_cast<SkinPoint>(mirror[static_cast<size_t>(point)]);
}

// Returns false both when the field is absent and when it is wrong, and only the second is
// reported. *point is then unchanged, so the caller's default remains.
bool read_point(SkinReader& reader, const SkinSection& section, const std::string& path,
                const json& given, const char* key, SkinPoint* point) {
  const auto value = given.find(key);
  if (value == given.end()) return false;
  for (size_t i = 0; i < point_names.size(); i++) {
    // A JSON value that is not a string equals none of the names, so it ends in the same error as
    // an unknown word.
    if (*value != point_names[i]) continue;
    *point = static_cast<SkinPoint>(i);
    return true;
  }
  reader.fail(
      section.origin(path + "/" + key),
      {"应为 top-left、top、top-right、left、center、right、bottom-left、bottom、bottom-right "
       "之一",
       "must be one of top-left, top, top-right, left, center, right, bottom-left, bottom, "
       "bottom-right"});
  return false;
}

// An array of names that say when something is shown.
void read_flags(SkinReader& reader, const SkinSection& section, const std::string& path,
                const json& given, const char* key, const char* first_name, bool* first,
                const char* second_name, bool* second) {
  const auto value = given.find(key);
  // An absent field keeps both defaults, but a present one sets both flags: ["vertical"] also
  // turns horizontal off.
  if (value == given.end()) return;
  const std::string pointer = section.origin(path + "/" + key);
  const auto known = [&](const json& name) { return name == first_name || name == second_name; };
  if (!value->is_array() || !std::ranges::all_of(*value, known)) {
    const std::string list = std::string("\"") + first_name + "\", \"" + second_name + "\"";
    return reader.fail(pointer, {"应为数组，只能含 " + list, "must be an array of " + list});
  }
  *first = std::ranges::count(*value, first_name) > 0;
  *second = std::ranges::count(*value, second_name) > 0;
  // An empty array passes the check above, since there is no unknown name in it, and has just
  // switched both flags off.
  if (value->empty()) {
    reader.warn(pointer, {"空数组：这个装饰永远不显示", "empty: this decoration is never shown"});
  }
}

// One of two words.
void read_choice(SkinReader& reader, const SkinSection& section, const std::string& path,
                 const json& given, const char* key, const char* no, const char* yes, bool* out) {
  const auto value = given.find(key);
  if (value == given.end()) return;
  if (*value != no && *value != yes) {
    const std::string words[] = {std::string("\"") + no + "\"", std::string("\"") + yes + "\""};
    return reader.fail(
        section.origin(path + "/" + key),
        {"应为 " + words[0] + " 或 " + words[1], "must be " + words[0] + " or " + words[1]});
  }
  *out = *value == yes;
}

// How far a decoration extends from its anchor, to the farther side.
double reach(double offset, double size, double pivot) {
  // The pivot is a fraction of the size, so the sides lie at offset - size * pivot and offset +
  // size * (1 - pivot). With offset 10 and size 100, pivot 0 gives a reach of 110 and pivot 1
  // gives 90.
  return std::max(offset + size - size * pivot, size * pivot - offset);
}

}  // namespace

// Copies the loaded image and then reads the scale into that copy, so two uses of one picture can
// have different scales. Returns false when the image or its scale is unusable.
bool CandidateReader::read_image(const SkinSection& section, const std::string& path,
                                 const Json& given, SkinImage* image) {
  const auto src = given.find("src");
  if (src == given.end() || !src->is_string()) {
    // A missing "src" has no place of its own, so the message then points at the object around it.
    reader_.fail(section.origin(src == given.end() ? path : path + "/src"),
                 {"需要图片路径 \"src\"", "an image path \"src\" is required"});
    return false;
  }
  const std::string& name = src->get_ref<const std::string&>();
  const std::string pointer = section.origin(path + "/src");
  const SkinImages::Entry& entry = images_.find(name);
  if (!entry.ok) {
    reader_.fail(pointer, {entry.zh, entry.en});
    return false;
  }
  *image = entry.image;
  // Equal means a mismatch: a JPEG named .png, or another format not named .png. The picture is
  // still used.
  if (image->jpeg == kolva::platform::ascii_lower(name).ends_with(".png")) {
    reader_.warn(pointer, {"文件扩展名和实际图片格式不一致",
                           "the file extension does not match the image format"});
  }
  return reader_.member(section, path, given, "scale", 1, 4, &image->scale);
}

// Having no slice is a success that leaves *slice alone. The numbers are image pixels and do not
// depend on the scale.
bool CandidateReader::read_slice(const SkinSection& section, const std::string& path,
                                 const Json& given, const SkinImage& image, SkinSlice* slice) {
  const auto value = given.find("slice");
  if (value == given.end()) return true;
  const std::string pointer = section.origin(path + "/slice");
  if (!value->is_array() || value->size() != 4) {
    reader_.fail(pointer, {"应为 [上, 右, 下, 左] 四个数",
                           "must be four numbers [top, right, bottom, left]"});
    return false;
  }
  std::array<int32_t, 4> insets{};
  for (size_t i = 0; i < insets.size(); i++) {
    double inset = 0;
    if (!reader_.number((*value)[i], pointer + "/" + std::to_string(i), 0, 2048, &inset)) {
      return false;
    }
    insets[i] = static_cast<int32_t>(std::lround(inset));
  }
  *slice = {insets[0], insets[1], insets[2], insets[3]};
  // Opposite insets may meet but not overlap: in an image 40 pixels high, 20 and 20 pass, while 21
  // and 20 are refused.
  if (slice->top + slice->bottom > image.height || slice->left + slice->right > image.width) {
    reader_.fail(pointer, {"切片超出图片大小（单位是图片的像素）",
                           "the slices are larger than the image (they are in image pixels)"});
    return false;
  }
  return true;
}

// Works out the drawn size without distorting the picture. The natural size is pixels divided by
// scale, so 200 pixels at scale 2 count as 100. The largest value limits the numbers given, not
// the result: a natural size, or a side that follows from the other, can exceed it, and callers
// have to deal with that.
bool CandidateReader::read_size(const SkinSection& section, const std::string& path,
                                const Json& given, const SkinImage& image, double largest,
                                double* width, double* height) {
  const double natural_width = image.width / image.scale;
  const double natural_height = image.height / image.scale;
  double wanted_width = natural_width;
  double wanted_height = natural_height;
  const bool has_width = given.contains("width");
  const bool has_height = given.contains("height");
  if (!reader_.member(section, path, given, "width", 1, largest, &wanted_width) ||
      !reader_.member(section, path, given, "height", 1, largest, &wanted_height)) {
    return false;
  }
  // It keeps its proportions inside the box that was asked for.
  const double across = wanted_width / natural_width;
  const double down = wanted_height / natural_height;
  // With both sides given, the smaller factor wins: a natural 200x100 asked to be 100x100 has the
  // factors 0.5 and 1 and becomes 100x50. With neither given, down is 1 and the natural size
  // stays.
  const double factor = has_width && has_height ? std::min(across, down)
                        : has_width             ? across
                                                : down;
  *width = natural_width * factor;
  *height = natural_height * factor;
  return true;
}

void CandidateReader::read_background(const SkinSection& section, SkinCandidate* candidate) {
  const std::string path = "/background_image";
  const json* given =
      reader_.object(section, "background_image", {"src", "scale", "slice", "opacity"});
  SkinBackgroundImage picture;
  // The image has to be read first, because the slice is checked against its size. A failure in
  // this chain drops the whole background.
  if (!given || !read_image(section, path, *given, &picture.image) ||
      !read_slice(section, path, *given, picture.image, &picture.slice) ||
      !reader_.member(section, path, *given, "opacity", 0, 1, &picture.opacity)) {
    return;
  }
  candidate->background_image = std::move(picture);
  if (!given->contains("slice")) {
    reader_.warn(
        section.origin(path),
        {"没有 slice：整张图会被拉伸铺满候选框（四个角也会变形）；九宫格要写 \"slice\": "
         "[上, 右, 下, 左]（图片像素）",
         "no slice: the whole picture is stretched over the box (the corners are distorted "
         "too); a nine-slice needs \"slice\": [top, right, bottom, left] in image pixels"});
  }
  // An alpha below 128 counts as too transparent to stand in for the picture. The colors must
  // already be in the candidate when this runs.
  if (!candidate->colors.background || candidate->colors.background->a < 128) {
    reader_.warn(
        section.origin(path),
        {"请同时给出接近图片的不透明 colors.background：不显示图片的地方（部分应用、GDI）用它",
         "also give an opaque colors.background close to the picture: places that do not "
         "draw images (some applications, GDI) use it"});
  }
}

void CandidateReader::read_highlight(const SkinSection& section, SkinCandidate* candidate) {
  const std::string path = "/highlight_image";
  const json* given = reader_.object(section, "highlight_image", {"src", "scale", "slice"});
  SkinHighlightImage picture;
  if (given && read_image(section, path, *given, &picture.image) &&
      read_slice(section, path, *given, picture.image, &picture.slice)) {
    candidate->highlight_image = std::move(picture);
  }
}

void CandidateReader::read_preedit_icon(const SkinSection& section, SkinCandidate* candidate) {
  const std::string path = "/preedit_icon";
  const json* given =
      reader_.object(section, "preedit_icon", {"src", "scale", "width", "height", "gap"});
  SkinPreeditIcon icon;
  // read_size divides by the scale that read_image has just filled in, so the order of these calls
  // matters.
  if (!given || !read_image(section, path, *given, &icon.image) ||
      !read_size(section, path, *given, icon.image, largest_icon, &icon.draw_width,
                 &icon.draw_height) ||
      !reader_.member(section, path, *given, "gap", 0, 60, &icon.gap)) {
    return;
  }
  // Given sides are capped already, so this catches a large natural size or a side that followed
  // from the other. A 128x64 icon is multiplied by 0.5 and becomes 64x32; both sides use the same
  // factor, which keeps the proportions.
  if (const double larger = std::max(icon.draw_width, icon.draw_height); larger > largest_icon) {
    reader_.warn(
        section.origin(path),
        {"图标大于 64 DIP，已缩小（用 width/height 指定大小）",
         "the icon is larger than 64 DIP and was made smaller (width/height set the size)"});
    icon.draw_width *= largest_icon / larger;
    icon.draw_height *= largest_icon / larger;
  }
  candidate->preedit_icon = std::move(icon);
}

void CandidateReader::read_shadow(const SkinSection& section, SkinCandidate* candidate) {
  const std::string path = "/shadow";
  const json* given = reader_.object(section, "shadow", {"color", "blur", "offset"});
  if (!given) return;
  SkinShadow shadow;
  if (const auto color = given->find("color"); color != given->end()) {
    if (!color->is_string() ||
        !parse_skin_color(color->get_ref<const std::string&>(), &shadow.color)) {
      // The error does not end the reading, so blur and offset are still checked in the same pass.
      // The shadow is stored even then.
      reader_.fail(section.origin(path + "/color"), skin_color_problem);
    }
  }
  reader_.member(section, path, *given, "blur", 0, 32, &shadow.blur);
  reader_.offset(section, path, *given, 16, &shadow.offset_x, &shadow.offset_y);
  candidate->shadow = shadow;
}

// Collects the decorations for one orientation. Those meant for the other one are still read and
// checked, but they are not stored and do not count towards the area.
void CandidateReader::read_decorations(const SkinSection& section, bool vertical,
                                       SkinCandidate* candidate) {
  const auto list = section.value.find("decorations");
  if (list == section.value.end()) return;
  const std::string pointer = section.origin("/decorations");
  if (!list->is_array()) return reader_.fail(pointer, {"应为数组 […]", "must be an array [...]"});
  if (list->size() > most_decorations) {
    return reader_.fail(pointer, {"装饰最多 8 个", "at most 8 decorations"});
  }
  // Ids are compared across the whole list, before the filter by layout, so a horizontal and a
  // vertical decoration cannot share one either.
  std::set<std::string> ids;
  double area = 0;
  for (size_t i = 0; i < list->size(); i++) {
    const std::string path = "/decorations/" + std::to_string(i);
    SkinDecoration decoration;
    const bool sound = read_decoration(section, path, (*list)[i], &decoration);
    // The id is filled in before the later checks of read_decoration, so even a decoration that
    // failed there can be reported as a duplicate. An empty id means that it was never read.
    if (!decoration.id.empty() && !ids.insert(decoration.id).second) {
      reader_.fail(section.origin(path + "/id"), {"装饰的 id 重复", "duplicate decoration id"});
    }
    if (!sound || !(vertical ? decoration.vertical : decoration.horizontal)) continue;

    const double before = area;
    area += decoration.draw_width * decoration.draw_height;
    // True for the one decoration that crosses the limit. With areas of 600,000, 600,000 and 100,
    // the second is reported and the third is not, because the sum was already over before it.
    if (before <= largest_total_area && area > largest_total_area) {
      reader_.fail(section.origin(path),
                   {"装饰太大：同一布局里的装饰加起来最多 1000×1000 DIP",
                    "the decorations are too large: those of one layout may take at most 1000x1000 "
                    "DIP together"});
    }
    candidate->decorations.push_back(std::move(decoration));
  }
}

bool CandidateReader::read_decoration(const SkinSection& section, const std::string& path,
                                      const Json& given, SkinDecoration* decoration) {
  if (!given.is_object()) {
    reader_.fail(section.origin(path), must_be_object);
    return false;
  }
  reader_.check_keys(section, path, given,
                     {"id", "src", "scale", "width", "height", "anchor", "pivot", "offset", "layer",
                      "opacity", "layouts", "placements", "caret_overlap"});
  const auto id = given.find("id");
  const auto characters = [](const std::string& text) {
    // Counts UTF-8 characters by skipping continuation bytes, which have the form 10xxxxxx.
    return std::ranges::count_if(text, [](char byte) { return (byte & 0xC0) != 0x80; });
  };
  if (id == given.end() || !id->is_string() || id->get_ref<const std::string&>().empty() ||
      characters(id->get_ref<const std::string&>()) > 64) {
    reader_.fail(section.origin(path), {"每个装饰需要 \"id\"（1 到 64 个字符）",
                                        "each decoration needs an \"id\" (1 to 64 characters)"});
    return false;
  }
  decoration->id = id->get<std::string>();
  if (!read_image(section, path, given, &decoration->image)) return false;

  // The result is not needed: without a usable anchor the default stays, and a wrong one has been
  // reported.
  read_point(reader_, section, path, given, "anchor", &decoration->anchor);
  // The fallback depends on the anchor, so the anchor must be read before. A pivot that was given
  // but wrong is replaced in the same way.
  if (!read_point(reader_, section, path, given, "pivot", &decoration->pivot)) {
    decoration->pivot = mirrored(decoration->anchor);
  }
  if (!read_size(section, path, given, decoration->image, largest_decoration,
                 &decoration->draw_width, &decoration->draw_height)) {
    return false;
  }
  // x and y refer to the decoration's own offset, so reading them fills it in, and the reach check
  // below sees the values.
  auto& [x, y] = decoration->offset;
  reader_.offset(section, path, given, largest_offset, &x, &y);
  bool on_top = true;
  read_choice(reader_, section, path, given, "layer", "back", "top", &on_top);
  decoration->layer = on_top ? SkinLayer::top : SkinLayer::back;
  reader_.member(section, path, given, "opacity", 0, 1, &decoration->opacity);
  read_flags(reader_, section, path, given, "layouts", "horizontal", &decoration->horizontal,
             "vertical", &decoration->vertical);
  read_flags(reader_, section, path, given, "placements", "below_caret", &decoration->below_caret,
             "above_caret", &decoration->above_caret);
  // Hiding is the default: the decoration stays over the caret only when "keep" is asked for.
  bool keep = false;
  read_choice(reader_, section, path, given, "caret_overlap", "hide", "keep", &keep);
  decoration->hide_on_caret_overlap = !keep;

  // The larger of the horizontal and the vertical reach decides. A width of 1500 with offset 0
  // passes with the pivot in the middle, as it reaches 750, but is refused with the pivot on its
  // left edge.
  if (std::max(reach(x, decoration->draw_width, skin_point_x(decoration->pivot)),
               reach(y, decoration->draw_height, skin_point_y(decoration->pivot))) >
      farthest_reach) {
    reader_.fail(section.origin(path),
                 {"装饰最多只能伸出框外 800 DIP（检查大小和 offset）",
                  "a decoration may reach at most 800 DIP beyond the box (check its size and "
                  "offset)"});
  }
  return true;
}

}  // namespace mivora
