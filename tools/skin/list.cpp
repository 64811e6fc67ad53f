// `list`.

#include <array>
#include <cstdio>

#include "formats/color_scheme.h"
#include "platform/data_folders.h"
#include "platform/ordered_json.h"
#include "tools/skin/commands.h"
#include "tools/skin/selection.h"

namespace mivora::skin_tool {

using kolva::platform::OrderedJson;

namespace {

// What decides which skin is worn and how its colours come out.
struct EffectiveSkinSettings {
  SkinSelection selection;
  bool follow_system = false;
  std::string layout = "vertical";
};

struct Swatch {
  SkinColor background;
  SkinColor border;
  SkinColor text;
  SkinColor highlight_background;
  SkinColor highlight_text;
};

// What a slot shows when neither the base scheme nor the skin gives it a colour. The values stand
// in the order of the members of Swatch, so a new member needs its value at the same place in both
// tables.
constexpr Swatch kLight = {{255, 255, 255, 255},
                           {200, 200, 200, 255},
                           {40, 40, 40, 255},
                           {0, 103, 192, 255},
                           {255, 255, 255, 255}};
constexpr Swatch kDark = {{32, 32, 32, 255},
                          {70, 70, 70, 255},
                          {240, 240, 240, 255},
                          {0, 95, 184, 255},
                          {255, 255, 255, 255}};

// Called for the program's file and then for the user's, on the same settings. A key that is
// absent or of the wrong type changes nothing, so the earlier value shows through.
void read_settings(const std::string& path, EffectiveSkinSettings* settings) {
  const OrderedJson document = read_object(path);
  const auto text = [](const OrderedJson& object, const char* key, std::string* target) {
    const auto value = object.find(key);
    const bool is_text = value != object.end() && value->is_string();
    if (is_text) *target = *value;
    return is_text;
  };
  text(document, "skin", &settings->selection.skin);
  if (text(document, "theme", &settings->selection.theme) &&
      settings->selection.theme == "system") {
    settings->follow_system = true;
  }
  // Comes after `theme`, so that it has the last word within one file: the theme `system` together
  // with `theme_follow_system` false does not follow the system.
  const auto follow = document.find("theme_follow_system");
  if (follow != document.end() && follow->is_boolean()) settings->follow_system = *follow;
  const auto style = document.find("style");
  if (style != document.end() && style->is_object()) text(*style, "layout", &settings->layout);
}

// The lowest byte is the first channel: 0xC06700 gives {0, 103, 192, 255}. Whatever stands above
// the lower 24 bits is dropped, and the colour is opaque.
SkinColor from_scheme(int color) {
  const auto byte = [&](int shift) { return static_cast<uint8_t>(color >> shift & 0xFF); };
  return {byte(0), byte(8), byte(16), 255};
}

Swatch base_colors(const SkinEntry& entry, const OrderedJson& schemes) {
  Swatch swatch = entry.base == "moon_dark" ? kDark : kLight;
  // Ties each colour of the swatch to its key in the themes file and to its member of
  // SchemeColors, so that one loop can fill it from either source. The pointers lead into the
  // local `swatch` and are of no use after the return.
  const struct {
    SkinColor* color;
    const char* key;
    int SchemeColors::*member;
  } slots[] = {
      {&swatch.background, "back_color", &SchemeColors::back_color},
      {&swatch.border, "border_color", &SchemeColors::border_color},
      {&swatch.text, "candidate_text_color", &SchemeColors::candidate_text_color},
      {&swatch.highlight_background, "hilited_candidate_back_color",
       &SchemeColors::hilited_candidate_back_color},
      {&swatch.highlight_text, "hilited_candidate_text_color",
       &SchemeColors::hilited_candidate_text_color},
  };
  // For an entry with a package, skin_base_scheme is asked first. If it has no answer, or there is
  // no package, the scheme of that name in the themes file is used; a key that is missing there or
  // is not an integer leaves the light or dark default.
  const SchemeColors* known = entry.package ? skin_base_scheme(entry.base) : nullptr;
  const auto scheme = schemes.find(entry.base);
  for (const auto& [color, key, member] : slots) {
    if (known) {
      *color = from_scheme(known->*member);
    } else if (scheme != schemes.end() && scheme->is_object()) {
      const auto value = scheme->find(key);
      if (value != scheme->end() && value->is_number_integer()) {
        *color = from_scheme(static_cast<int>(value->get<int64_t>()));
      }
    }
  }
  return swatch;
}

OrderedJson swatch_json(const SkinEntry& entry, const std::string& layout,
                        const OrderedJson& schemes) {
  Swatch swatch = base_colors(entry, schemes);
  if (entry.package) {
    const SkinColors& colors =
        layout == "vertical" ? entry.package->vertical.colors : entry.package->horizontal.colors;
    // A colour the skin does not set leaves the one from the base. `under` is a copy, so it may be
    // the very value that `target` is about to replace.
    const auto lay = [](const std::optional<SkinColor>& color, SkinColor under, SkinColor* target) {
      if (color) *target = skin_flatten(*color, under);
    };
    // The order matters. The background is settled first, since the border, the text and the
    // highlight are laid on the result; the highlighted text comes last because it lies on the
    // finished highlight background.
    lay(colors.background, swatch.background, &swatch.background);
    lay(colors.border, swatch.background, &swatch.border);
    lay(colors.text, swatch.background, &swatch.text);
    lay(colors.highlight_background, swatch.background, &swatch.highlight_background);
    lay(colors.highlight_text, swatch.highlight_background, &swatch.highlight_text);
  }
  const auto hex = [](SkinColor color) {
    // Seven characters and the final zero fill the array exactly: {0, 103, 192, 255} becomes
    // `#0067C0`. Alpha is left out.
    std::array<char, 8> text;
    std::snprintf(text.data(), text.size(), "#%02X%02X%02X", color.r, color.g, color.b);
    return std::string(text.data());
  };
  return {{"background", hex(swatch.background)},
          {"border", hex(swatch.border)},
          {"text", hex(swatch.text)},
          {"highlight_background", hex(swatch.highlight_background)},
          {"highlight_text", hex(swatch.highlight_text)}};
}

const char* origin_name(SkinOrigin origin) {
  if (origin == SkinOrigin::look) return "look";
  return origin == SkinOrigin::user ? "user" : "built-in";
}

int list_json(const Output& output) {
  EffectiveSkinSettings settings;
  read_settings(data_path("default.json"), &settings);
  read_settings(user_data_path("default.json"), &settings);
  const std::string& chosen = settings.selection.skin;
  // A chosen skin outranks following the system. When the system is followed, in_use stays empty
  // so that no single look is marked, and the looks carry following_system instead.
  const bool follows = chosen.empty() && settings.follow_system;
  const std::string in_use = follows ? "" : skin_entry_id(settings.selection);
  const OrderedJson themes = read_object(data_path("themes.json"));
  const OrderedJson schemes = themes.value("preset_color_schemes", OrderedJson::object());

  OrderedJson list = OrderedJson::array();
  // Starts true only if a skin is chosen; the first entry with that id turns it off for good.
  bool missing = !chosen.empty();
  for (const SkinEntry& entry : list_skins(default_skin_roots())) {
    const bool own = entry.origin == SkinOrigin::user;
    missing = missing && entry.id != chosen;
    OrderedJson object = {{"id", entry.id},
                          {"name", entry.name},
                          {"name_en", entry.name_en},
                          {"origin", origin_name(entry.origin)},
                          {"ok", entry.ok},
                          {"base", entry.base},
                          {"warnings", entry.warnings},
                          {"in_use", entry.id == in_use},
                          {"author", entry.author},
                          {"version", entry.version},
                          {"description", entry.description},
                          {"folder", entry.folder},
                          {"renamable", own},
                          {"deletable", own},
                          {"look", swatch_json(entry, settings.layout, schemes)}};
    if (entry.origin == SkinOrigin::look) object["following_system"] = follows;
    if (entry.ok) {
      // A ready change of the settings that chooses this entry. One that is not ok gets `problem`
      // in its place.
      object["patch"] = choosing_patch(entry, settings.selection);
    } else {
      object["problem"] = message_json({entry.problem_zh, entry.problem_en});
    }
    list.push_back(std::move(object));
  }
  // The settings name a skin that was not listed. It gets an entry made from the id alone, so that
  // a program can still show what is chosen.
  if (missing) {
    list.push_back({{"id", chosen},
                    {"name", chosen},
                    {"origin", "user"},
                    {"ok", false},
                    {"missing", true},
                    {"in_use", true}});
  }
  output.json(list);
  return 0;
}

}  // namespace

int run_list(const Arguments& arguments, const Output& output) {
  if (arguments.json) return list_json(output);
  const std::string in_use = skin_entry_id(current_selection());
  // Stays true if no entry has the id in use; that id then gets a line of its own below the list.
  bool missing = true;
  for (const SkinEntry& entry : list_skins(default_skin_roots())) {
    missing = missing && entry.id != in_use;
    const char* origin = entry.origin == SkinOrigin::look   ? "[内置外观 look]  "
                         : entry.origin == SkinOrigin::user ? "[用户 user]  "
                                                            : "[自带 built-in]  ";
    output.line((entry.id == in_use ? "* " : "  ") + entry.id + "  " + origin +
                (entry.ok ? entry.name : "(" + entry.problem_zh + " / " + entry.problem_en + ")"));
  }
  if (missing) output.line("* " + in_use + "  (找不到 / missing)");
  return 0;
}

}  // namespace mivora::skin_tool
