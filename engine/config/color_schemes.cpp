#include "engine/config/color_schemes.h"

#include "engine/config/config.h"
#include "engine/config/json_values.h"
#include "platform/json.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

constexpr uint64_t kMaxThemesBytes = 64 << 20;

}  // namespace

bool read_color_schemes(const std::string& text, const char* member, Config* config) {
  const auto document = nlohmann::ordered_json::parse(text, nullptr, false);
  const auto* given = json_values::find_object(document, member);
  if (!given || given->empty()) return false;

  std::unordered_map<std::string, SchemeColors> schemes;
  std::vector<std::string> order;
  for (const auto& [key, colors] : given->items()) {
    if (!colors.is_object()) return false;
    SchemeColors& scheme = schemes[key];
    json_values::read(colors, "name", &scheme.name);
    for (const SchemeColorKey& color : kSchemeColorKeys) {
      json_values::read(colors, color.name, &(scheme.*color.member));
    }
    complete_color_scheme(&scheme);
    order.push_back(key);
  }
  config->color_schemes = std::move(schemes);
  config->color_scheme_order = std::move(order);
  return true;
}

bool Config::load_themes(const std::string& path) {
  std::string text;
  if (!read_text_file_utf8(path, &text, kMaxThemesBytes) ||
      !read_color_schemes(text, "preset_color_schemes", this)) {
    return false;
  }
  if (!color_schemes.contains(theme)) theme = color_scheme_order.front();
  return true;
}

}  // namespace mivora
