#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/settings/config_schema.h"

namespace kolva::settings {

// Two kinds of scheme packs: keys for double pinyin, and codes that tell characters with
// the same reading apart.
enum class SchemeKind { shuangpin, aux };

inline constexpr std::array allSchemeKinds = {SchemeKind::shuangpin, SchemeKind::aux};

// What the tool calls them, and their folder in the user's data.
constexpr std::string_view word(SchemeKind kind) {
  return kind == SchemeKind::aux ? "aux" : "shuangpin";
}
constexpr std::string_view folderName(SchemeKind kind) {
  return kind == SchemeKind::aux ? "aux_code" : "shuangpin";
}
inline const Strings& builtInSchemes(SchemeKind kind) {
  return kind == SchemeKind::aux ? ConfigSchema::auxSchemes() : ConfigSchema::shuangpinSchemes();
}
// What is used when the chosen one is removed.
constexpr std::string_view fallbackRef(SchemeKind kind) {
  return kind == SchemeKind::aux ? "components" : "xiaohe_shuangpin";
}

}  // namespace kolva::settings
