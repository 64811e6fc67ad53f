#include "engine/skins/skin_parser.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <map>
#include <set>

#include "engine/skins/json_origins.h"
#include "engine/skins/system_fonts.h"
#include "platform/json.h"

namespace mivora {
namespace {

using nlohmann::json;

constexpr size_t most_diagnostics = 100;
constexpr size_t most_fallback_fonts = 8;

struct Text {
  const char* zh;
  const char* en;
};

constexpr Text must_be_object{"应为对象 {…}", "must be an object {...}"};
constexpr Text must_be_color{"应为 #RGB、#RRGGBB、#RRGGBBAA 或 transparent",
                             "must be #RGB, #RRGGBB, #RRGGBBAA or transparent"};
constexpr Text unknown_key{"不认识的键，已忽略", "unknown key, ignored"};

struct ColorKey {
  const char* name;
  std::optional<SkinColor> SkinColors::*color;
  bool must_show;  // nobody wants it fully transparent
};
constexpr ColorKey color_keys[] = {
    {"background", &SkinColors::background, true},
    {"border", &SkinColors::border, false},
    {"text", &SkinColors::text, true},
    {"label", &SkinColors::label, true},
    {"comment", &SkinColors::comment, true},
    {"preedit_text", &SkinColors::preedit_text, true},
    {"preedit_separator", &SkinColors::preedit_separator, false},
    {"preedit_caret", &SkinColors::preedit_caret, false},
    {"preedit_active_background", &SkinColors::preedit_active_background, false},
    {"preedit_active_border", &SkinColors::preedit_active_border, false},
    {"highlight_background", &SkinColors::highlight_background, true},
    {"highlight_text", &SkinColors::highlight_text, true},
    {"highlight_label", &SkinColors::highlight_label, true},
    {"highlight_comment", &SkinColors::highlight_comment, true},
    {"hover_background", &SkinColors::hover_background, true},
    {"divider", &SkinColors::divider, false},
    {"page_arrow", &SkinColors::page_arrow, false},
    {"placeholder_text", &SkinColors::placeholder_text, true},
    {"recommend_start", &SkinColors::recommend_start, false},
    {"recommend_end", &SkinColors::recommend_end, false},
};

struct GeometryKey {
  const char* name;
  std::optional<int32_t> SkinCandidate::*value;
  int largest;
};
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

template <class Keys>
std::set<std::string> names(const Keys& keys, std::set<std::string> more = {}) {
  for (const auto& key : keys) more.insert(key.name);
  return more;
}

// The candidate section of one layout, merged from several places of the file.
struct Section {
  const json& value;
  const JsonOrigins& origins;

  std::string origin(const std::string& pointer) const { return origins.of(pointer, "/candidate"); }
};

class Parser {
 public:
  Parser(const SkinLoadOptions& options, std::vector<SkinDiagnostic>* diagnostics)
      : options_(options), diagnostics_(*diagnostics) {}

  bool parse(const json& document, SkinPackage* package) {
    for (const auto& [key, value] : document.items()) {
      static const std::set<std::string> known{
          "$schema",     "schema_version", "name", "name_en", "version",  "author",
          "description", "license",        "base", "glass",   "candidate"};
      const std::string pointer = "/" + escaped_json_key(key);
      if (key == "variants") {
        warn(pointer,
             {"variants 已不再支持，已忽略", "variants is no longer supported and is ignored"});
      } else if (!known.contains(key)) {
        warn(pointer, unknown_key);
      }
    }
    if (!check_version(document)) return false;
    read_texts(document, package);
    read_candidate(document, package);
    return !failed_;
  }

 private:
  void add(bool error, const std::string& pointer, const std::string& zh, const std::string& en) {
    failed_ |= error;
    // Both layouts read the same values: one message is enough.
    if (!told_.emplace(error, pointer, en).second || diagnostics_.size() >= most_diagnostics) {
      return;
    }
    diagnostics_.push_back({error, pointer, zh, en});
  }
  void fail(const std::string& pointer, const Text& text) { add(true, pointer, text.zh, text.en); }
  void warn(const std::string& pointer, const Text& text) { add(false, pointer, text.zh, text.en); }

  bool check_version(const json& document) {
    const std::string pointer = "/schema_version";
    const auto version = document.find("schema_version");
    if (version == document.end() || !version->is_number_integer()) {
      fail(pointer, {"需要 \"schema_version\": 1", "\"schema_version\": 1 is required"});
    } else if (*version > 1) {
      fail(pointer,
           {"这个皮肤需要更新版本的柯瓦输入法", "this skin needs a newer version of Kolva IME"});
    } else if (*version != 1) {
      fail(pointer, {"\"schema_version\" 应为 1", "\"schema_version\" must be 1"});
    } else {
      return true;
    }
    return false;
  }

  static bool starts_character(char byte) { return (byte & 0xC0) != 0x80; }

  void read_text(const json& document, const char* key, size_t longest, std::string* out) {
    const auto found = document.find(key);
    if (found == document.end()) return;
    const std::string pointer = std::string("/") + key;
    const bool is_name = pointer == "/name";
    if (!found->is_string()) return fail(pointer, {"应为字符串", "must be a string"});
    *out = found->get<std::string>();
    if (out->find('\0') != out->npos) {
      if (is_name) {
        return fail(pointer,
                    {"不能含有空字符（U+0000）", "must not contain a NUL character (U+0000)"});
      }
      std::erase(*out, '\0');
      warn(pointer, {"含有空字符（U+0000），已去掉", "contains a NUL character (U+0000), removed"});
    }
    size_t characters = 0;
    for (size_t i = 0; i < out->size(); i++) {
      if (!starts_character((*out)[i]) || ++characters <= longest) continue;
      const std::string limit = std::to_string(longest);
      add(is_name, pointer, "最多 " + limit + " 个字符", "at most " + limit + " characters");
      if (!is_name) out->resize(i);
      return;
    }
  }

  void read_texts(const json& document, SkinPackage* package) {
    read_text(document, "name", 40, &package->name);
    read_text(document, "name_en", 80, &package->name_en);
    read_text(document, "version", 32, &package->version);
    read_text(document, "author", 80, &package->author);
    read_text(document, "description", 400, &package->description);
    if (package->name.empty()) {
      fail("/name", {"需要皮肤名称 \"name\"", "a skin \"name\" is required"});
    }
    if (const auto license = document.find("license"); license != document.end()) {
      if (license->is_string()) {
        package->license = license->get<std::string>();
      } else if (license->is_object()) {
        package->license = license->dump();
      } else {
        fail("/license", {"应为字符串或对象", "must be a string or an object"});
      }
    }
    if (const auto base = document.find("base"); base != document.end() && !base->is_null()) {
      if (*base == "moon_light" || *base == "moon_dark") {
        package->base = base->get<std::string>();
      } else {
        fail("/base",
             {"应为 \"moon_light\" 或 \"moon_dark\"", "must be \"moon_light\" or \"moon_dark\""});
      }
    }
    if (const auto glass = document.find("glass"); glass != document.end() && !glass->is_null()) {
      if (glass->is_boolean()) {
        package->glass = glass->get<bool>();
      } else {
        fail("/glass", {"应为 true 或 false", "must be true or false"});
      }
    }
  }

  void read_candidate(const json& document, SkinPackage* package) {
    json merged = json::object();
    JsonOrigins origins;
    if (const auto given = document.find("candidate");
        given != document.end() && !given->is_null()) {
      if (given->is_object()) {
        merge_json(&merged, *given, &origins,
                   [](const std::string& p) { return "/candidate" + p; });
      } else {
        fail("/candidate", must_be_object);
      }
    }

    json layouts = json::object();
    const JsonOrigins all = origins;
    if (const auto given = merged.find("layouts"); given != merged.end()) {
      if (given->is_object()) {
        layouts = *given;
        check_keys({merged, all}, "/layouts", layouts, {"horizontal", "vertical"});
      } else {
        fail(all.of("/layouts", "/candidate"), must_be_object);
      }
      merged.erase("layouts");
      origins.erase("/layouts");
    }
    const auto read_layout = [&](const char* name, SkinCandidate* candidate) {
      json own = merged;
      JsonOrigins own_origins = origins;
      if (const auto layout = layouts.find(name); layout != layouts.end() && !layout->is_null()) {
        const std::string pointer = std::string("/layouts/") + name;
        if (layout->is_object()) {
          merge_json(&own, *layout, &own_origins,
                     [&](const std::string& p) { return all.of(pointer + p, "/candidate"); });
        } else {
          fail(all.of(pointer, "/candidate"), must_be_object);
        }
      }
      read_section({own, own_origins}, candidate);
    };
    read_layout("horizontal", &package->horizontal);
    read_layout("vertical", &package->vertical);
  }

  void check_keys(const Section& section, const std::string& path, const json& object,
                  const std::set<std::string>& known) {
    for (const auto& [key, value] : object.items()) {
      if (!known.contains(key))
        warn(section.origin(path + "/" + escaped_json_key(key)), unknown_key);
    }
  }

  // The object below a key; null when it is not there or is none.
  const json* object(const Section& section, const char* key, const std::set<std::string>& known) {
    const auto found = section.value.find(key);
    if (found == section.value.end()) return nullptr;
    const std::string path = std::string("/") + key;
    if (!found->is_object()) {
      fail(section.origin(path), must_be_object);
      return nullptr;
    }
    check_keys(section, path, *found, known);
    return &*found;
  }

  void read_section(const Section& section, SkinCandidate* candidate) {
    static const std::set<std::string> not_drawn{"background_image", "highlight_image",
                                                 "preedit_icon", "shadow", "decorations"};
    for (const auto& [key, value] : section.value.items()) {
      if (not_drawn.contains(key)) {
        warn(section.origin("/" + key),
             {"图片、阴影和装饰还不能显示，现在只用颜色、字体和布局",
              "pictures, shadows and decorations are not drawn yet; only colors, font and geometry "
              "are used"});
      } else if (key != "font" && key != "colors" && key != "geometry" && key != "expanded" &&
                 key != "layouts") {
        warn(section.origin("/" + escaped_json_key(key)), unknown_key);
      }
    }
    read_font(section, candidate);
    read_colors(section, &candidate->colors);
    static const std::set<std::string> measures =
        names(geometry_keys, {"padding", "highlight_padding"});
    if (const json* geometry = object(section, "geometry", measures)) {
      for (const GeometryKey& key : geometry_keys) {
        read_whole(section, "/geometry", *geometry, key.name, key.largest,
                   &(candidate->*key.value));
      }
      read_pair(section, *geometry, "padding", 300, &candidate->padding_x, &candidate->padding_y);
      read_pair(section, *geometry, "highlight_padding", 24, &candidate->highlight_padding_x,
                &candidate->highlight_padding_y);
    }
    if (const json* expanded = object(section, "expanded", {"cell_min_width"})) {
      read_whole(section, "/expanded", *expanded, "cell_min_width", 400,
                 &candidate->cell_min_width);
    }
  }

  static bool is_font_name(const json& value) {
    return value.is_string() && !value.get_ref<const std::string&>().empty();
  }

  void read_font(const Section& section, SkinCandidate* candidate) {
    const json* font = object(section, "font", {"family", "fallback"});
    if (!font) return;
    std::vector<std::string> wanted;
    if (const auto family = font->find("family"); family != font->end()) {
      if (!is_font_name(*family)) {
        return fail(section.origin("/font/family"), {"应为字体名称", "must be a font name"});
      }
      candidate->family = family->get<std::string>();
      wanted.push_back(candidate->family);
    }
    if (const auto fallback = font->find("fallback"); fallback != font->end()) {
      if (!fallback->is_array() || fallback->size() > most_fallback_fonts ||
          !std::all_of(fallback->begin(), fallback->end(), is_font_name)) {
        return fail(
            section.origin("/font/fallback"),
            {"应为字体名称数组（最多 8 个）", "must be an array of font names (at most 8)"});
      }
      candidate->fallback = fallback->get<std::vector<std::string>>();
      wanted.insert(wanted.end(), candidate->fallback.begin(), candidate->fallback.end());
    }
    const auto found = std::ranges::find_if(wanted, [&](const auto& n) { return installed(n); });
    if (found != wanted.end()) {
      candidate->font = *found;
    } else if (!wanted.empty()) {
      warn(section.origin("/font"),
           {"这些字体都没有安装，使用设置里的字体",
            "none of these fonts is installed; the font of the settings is used"});
    }
  }

  bool installed(const std::string& family) {
    const auto [entry, is_new] = fonts_.emplace(family, false);
    if (is_new) {
      entry->second = options_.font_installed ? options_.font_installed(family)
                                              : !family.starts_with('@') && has_system_font(family);
    }
    return entry->second;
  }

  void read_colors(const Section& section, SkinColors* colors) {
    static const std::set<std::string> known = names(color_keys);
    const json* given = object(section, "colors", known);
    if (!given) return;
    for (const ColorKey& key : color_keys) {
      const auto value = given->find(key.name);
      if (value == given->end()) continue;
      const std::string pointer = section.origin(std::string("/colors/") + key.name);
      SkinColor color;
      if (!value->is_string() || !parse_skin_color(value->get_ref<const std::string&>(), &color)) {
        fail(pointer, must_be_color);
        continue;
      }
      colors->*key.color = color;
      if (key.must_show && color.a == 0 && *value != "transparent") {
        warn(pointer,
             {"这个颜色完全透明（透明度 00），看不到；透明度写在最后（#RRGGBBAA，不是 Android 的 "
              "#AARRGGBB）。想要透明请写 transparent",
              "this color is fully transparent (alpha 00) and cannot be seen; the alpha comes last "
              "(#RRGGBBAA, not Android's #AARRGGBB). Write transparent if that is meant"});
      }
    }
  }

  void read_whole(const Section& section, const std::string& path, const json& object,
                  const char* key, int largest, std::optional<int32_t>* out) {
    const auto value = object.find(key);
    if (value == object.end()) return;
    const std::string pointer = section.origin(path + "/" + key);
    if (!value->is_number()) return fail(pointer, {"应为数字", "must be a number"});
    const double number = value->get<double>();
    if (!(number >= 0 && number <= largest)) {
      const std::string range = "0.." + std::to_string(largest);
      return add(true, pointer, "超出范围 " + range, "out of range " + range);
    }
    *out = static_cast<int32_t>(std::lround(number));
    if (**out != number) {
      warn(pointer, {"应为整数，已四舍五入", "should be a whole number; rounded"});
    }
  }

  void read_pair(const Section& section, const json& geometry, const char* key, int largest,
                 std::optional<int32_t>* x, std::optional<int32_t>* y) {
    const auto pair = geometry.find(key);
    if (pair == geometry.end()) return;
    const std::string path = std::string("/geometry/") + key;
    if (!pair->is_object()) return fail(section.origin(path), must_be_object);
    check_keys(section, path, *pair, {"x", "y"});
    read_whole(section, path, *pair, "x", largest, x);
    read_whole(section, path, *pair, "y", largest, y);
  }

  const SkinLoadOptions& options_;
  std::vector<SkinDiagnostic>& diagnostics_;
  std::set<std::tuple<bool, std::string, std::string>> told_;
  std::map<std::string, bool> fonts_;
  bool failed_ = false;
};

}  // namespace

bool parse_skin(const json& document, const SkinLoadOptions& options, SkinPackage* package,
                std::vector<SkinDiagnostic>* diagnostics) {
  return Parser(options, diagnostics).parse(document, package);
}

bool parse_skin_color(std::string_view text, SkinColor* color) {
  if (text == "transparent") {
    *color = {};
    return true;
  }
  if (!text.starts_with('#')) return false;
  std::string digits(text.substr(1));
  if (digits.size() == 3) {
    digits = {digits[0], digits[0], digits[1], digits[1], digits[2], digits[2]};
  }
  if (digits.size() == 6) digits += "FF";
  uint32_t value = 0;
  const char* end = digits.data() + digits.size();
  const auto [stopped, error] = std::from_chars(digits.data(), end, value, 16);
  if (digits.size() != 8 || error != std::errc() || stopped != end) return false;
  *color = {static_cast<uint8_t>(value >> 24), static_cast<uint8_t>(value >> 16),
            static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
  return true;
}

}  // namespace mivora
