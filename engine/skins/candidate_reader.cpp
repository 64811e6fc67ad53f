/*
 * Fills a SkinCandidate from one section of a skin's JSON. read() has the section's keys checked,
 * then passes the same section to one reader for each part; a part that fails is reported through
 * reader_ and does not stop the parts after it. Colours and geometry are driven by tables that
 * pair a JSON key with a member pointer, so the permitted keys and the code that stores the values
 * cannot drift apart. Answers about installed fonts are kept in fonts_ across calls.
 */
#include "engine/skins/candidate_reader.h"

#include <algorithm>
#include <set>

#include "engine/skins/skin_color_keys.h"
#include "engine/skins/skin_parser.h"
#include "engine/skins/system_fonts.h"
#include "platform/json.h"

namespace mivora {
namespace {

using nlohmann::json;

// The message in read_font repeats this number in both languages, so change them together.
constexpr size_t most_fallback_fonts = 8;

struct GeometryKey {
  const char* name;
  std::optional<int32_t> SkinCandidate::*value;
  int largest;
};
// A row here is enough to add a setting: read_geometry builds its permitted keys from this table
// and then walks it to store the values.
constexpr GeometryKey geometry_keys[] = {
    {"corner_radius", &SkinCandidate::corner_radius, 32},
    {"border_width", &SkinCandidate::border_width, 4},
    {"preedit_gap", &SkinCandidate::preedit_gap, 40},
    {"candidate_gap", &SkinCandidate::candidate_gap, 60},
    {"row_gap", &SkinCandidate::row_gap, 60},
    {"label_gap", &SkinCandidate::label_gap, 60},
    {"highlight_corner_radius", &SkinCandidate::highlight_corner_radius, 16},
    {"min_width", &SkinCandidate::min_width, 2000},
    {"max_width", &SkinCandidate::max_width, 4000},
};

// Works for any table whose rows have a `name`. `more` is taken by value, so it can start with
// keys that have no row and be returned as the result.
template <class Keys>
std::set<std::string> names(const Keys& keys, std::set<std::string> more = {}) {
  for (const auto& key : keys) more.insert(key.name);
  return more;
}

bool is_font_name(const json& value) {
  // The type test has to come first, since get_ref throws when the value is not a string.
  return value.is_string() && !value.get_ref<const std::string&>().empty();
}

}  // namespace

void CandidateReader::read(const SkinSection& section, bool vertical, SkinCandidate* candidate) {
  // "layouts" is permitted here although none of the calls below is given it by name; without it
  // in the list the key would count as unknown.
  reader_.check_keys(section, "", section.value,
                     {"font", "colors", "geometry", "background_image", "highlight_image",
                      "preedit_icon", "shadow", "decorations", "expanded", "layouts"});
  read_font(section, candidate);
  read_colors(section, &candidate->colors);
  read_geometry(section, candidate);
  read_background(section, candidate);
  read_highlight(section, candidate);
  read_preedit_icon(section, candidate);
  if (const json* expanded = reader_.object(section, "expanded", {"cell_min_width"})) {
    reader_.whole(section, "/expanded", *expanded, "cell_min_width", 400,
                  &candidate->cell_min_width);
  }
  read_shadow(section, candidate);
  read_decorations(section, vertical, candidate);
}

// Collects the family and then the fallbacks in order of preference, and takes the first installed
// one as candidate->font. With family "A", fallback ["B", "C"] and only "C" installed, font
// becomes "C" while family stays "A".
void CandidateReader::read_font(const SkinSection& section, SkinCandidate* candidate) {
  const json* font = reader_.object(section, "font", {"family", "fallback"});
  if (!font) return;
  std::vector<std::string> wanted;
  if (const auto family = font->find("family"); family != font->end()) {
    if (!is_font_name(*family)) {
      // Leaves the whole function, so the fallbacks are not read and no font is chosen.
      return reader_.fail(section.origin("/font/family"), {"应为字体名称", "must be a font name"});
    }
    candidate->family = family->get<std::string>();
    wanted.push_back(candidate->family);
  }
  if (const auto fallback = font->find("fallback"); fallback != font->end()) {
    // The array test guards the two after it. An empty array passes and simply adds no names.
    if (!fallback->is_array() || fallback->size() > most_fallback_fonts ||
        !std::all_of(fallback->begin(), fallback->end(), is_font_name)) {
      return reader_.fail(
          section.origin("/font/fallback"),
          {"应为字体名称数组（最多 8 个）", "must be an array of font names (at most 8)"});
    }
    candidate->fallback = fallback->get<std::vector<std::string>>();
    wanted.insert(wanted.end(), candidate->fallback.begin(), candidate->fallback.end());
  }
  // Stops at the first hit, so names further back are not looked up.
  const auto found = std::ranges::find_if(wanted, [&](const auto& n) { return is_installed(n); });
  if (found != wanted.end()) {
    candidate->font = *found;
  } else if (!wanted.empty()) {
    // Only a warning: candidate->font is left untouched. If neither a family nor a fallback was
    // named, there is nothing to warn about.
    reader_.warn(section.origin("/font"),
                 {"这些字体都没有安装，使用设置里的字体",
                  "none of these fonts is installed; the font of the settings is used"});
  }
}

bool CandidateReader::is_installed(const std::string& family) {
  // One lookup serves both cases: a new name gets a provisional false that is overwritten below, a
  // known name returns its stored answer.
  const auto [entry, is_new] = fonts_.emplace(family, false);
  if (is_new) {
    // A font_installed given in the options decides alone. Only without it does the '@' rule
    // apply, and then such a name counts as not installed without a system lookup.
    entry->second = options_.font_installed ? options_.font_installed(family)
                                            : !family.starts_with('@') && has_system_font(family);
  }
  return entry->second;
}

void CandidateReader::read_colors(const SkinSection& section, SkinColors* colors) {
  // Built once, on the first call, which is enough because the table is constant.
  static const std::set<std::string> known = names(skin_color_keys);
  const json* given = reader_.object(section, "colors", known);
  if (!given) return;
  for (const SkinColorKey& key : skin_color_keys) {
    const auto value = given->find(key.name);
    if (value == given->end()) continue;
    const std::string pointer = section.origin(std::string("/colors/") + key.name);
    SkinColor color;
    // A bad colour is skipped with `continue`, so one pass reports the problems of all colours and
    // still stores the good ones.
    if (!value->is_string() || !parse_skin_color(value->get_ref<const std::string&>(), &color)) {
      reader_.fail(pointer, skin_color_problem);
      continue;
    }
    colors->*key.color = color;
    // The colour is already stored, so this only warns. An opaque black written the Android way,
    // "#FF000000", reads here as red with alpha 00 and ends up in this branch. The exact word
    // "transparent" is exempt because it states the intent.
    if (key.must_show && color.a == 0 && *value != "transparent") {
      reader_.warn(
          pointer,
          {"这个颜色完全透明（透明度 00），看不到；透明度写在最后（#RRGGBBAA，不是 Android 的 "
           "#AARRGGBB）。想要透明请写 transparent",
           "this color is fully transparent (alpha 00) and cannot be seen; the alpha comes last "
           "(#RRGGBBAA, not Android's #AARRGGBB). Write transparent if that is meant"});
    }
  }
}

void CandidateReader::read_geometry(const SkinSection& section, SkinCandidate* candidate) {
  // The two paddings are objects with x and y rather than single numbers, so they have no row in
  // the table and are added by name.
  static const std::set<std::string> known = names(geometry_keys, {"padding", "highlight_padding"});
  const json* geometry = reader_.object(section, "geometry", known);
  if (!geometry) return;
  for (const GeometryKey& key : geometry_keys) {
    reader_.whole(section, "/geometry", *geometry, key.name, key.largest, &(candidate->*key.value));
  }
  // Reads an object such as {"x": 4, "y": 2} into two separate fields, with one limit for both. An
  // absent key changes nothing, and a value of the wrong type fails this pair only.
  const auto read_pair = [&](const char* key, int largest, std::optional<int32_t>* x,
                             std::optional<int32_t>* y) {
    const auto pair = geometry->find(key);
    if (pair == geometry->end()) return;
    const std::string path = std::string("/geometry/") + key;
    if (!pair->is_object()) return reader_.fail(section.origin(path), must_be_object);
    reader_.check_keys(section, path, *pair, {"x", "y"});
    reader_.whole(section, path, *pair, "x", largest, x);
    reader_.whole(section, path, *pair, "y", largest, y);
  };
  read_pair("padding", 300, &candidate->padding_x, &candidate->padding_y);
  read_pair("highlight_padding", 24, &candidate->highlight_padding_x,
            &candidate->highlight_padding_y);
}

}  // namespace mivora
