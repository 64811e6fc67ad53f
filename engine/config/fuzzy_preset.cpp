#include "engine/config/fuzzy_preset.h"

#include <algorithm>

#include "engine/spelling/fuzzy_groups.h"
#include "formats/visible_text.h"

namespace mivora {
namespace {

constexpr size_t kMaxPresets = 20;
constexpr size_t kMaxNameCharacters = 20;
constexpr std::string_view kBlanks[] = {" ", "\t", "\n", "\r", "\u3000"};

}  // namespace

std::string fuzzy_preset_name(std::string_view name) {
  const auto trim_one = [&] {
    for (const std::string_view blank : kBlanks) {
      if (name.starts_with(blank)) return name.remove_prefix(blank.size()), true;
      if (name.ends_with(blank)) return name.remove_suffix(blank.size()), true;
    }
    return false;
  };
  while (trim_one()) {
  }
  return utf8_length(name) <= kMaxNameCharacters ? std::string(name) : std::string();
}

bool add_fuzzy_preset(std::vector<FuzzyPreset>& presets, std::string_view name, unsigned groups) {
  const FuzzyPreset preset{fuzzy_preset_name(name),
                           static_cast<uint16_t>(groups & kAllFuzzyGroups)};
  if (preset.name.empty() || preset.groups == 0 || presets.size() >= kMaxPresets) return false;
  if (std::any_of(presets.begin(), presets.end(),
                  [&](const FuzzyPreset& other) { return other.name == preset.name; })) {
    return false;
  }
  presets.push_back(preset);
  return true;
}

}  // namespace mivora
