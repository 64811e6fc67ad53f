#pragma once

// Named sets of fuzzy-pinyin groups that the user keeps.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

struct FuzzyPreset {
  std::string name;     // trimmed, 1 to 20 characters
  uint16_t groups = 0;  // a mask of engine/spelling/fuzzy_groups.h, never 0

  bool operator==(const FuzzyPreset&) const = default;
};

// The trimmed name; empty when it is too long.
std::string fuzzy_preset_name(std::string_view name);

// False when the name or the groups are empty, the name is taken, or the list
// holds 20 already.
bool add_fuzzy_preset(std::vector<FuzzyPreset>& presets, std::string_view name, unsigned groups);

}  // namespace mivora
