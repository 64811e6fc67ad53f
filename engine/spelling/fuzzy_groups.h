#pragma once

// The ten groups of sounds that fuzzy pinyin may confuse. Bit i of every mask of
// groups, in memory, in files and in the settings, is row i.

#include <array>
#include <cstdint>
#include <string_view>

namespace mivora {

inline constexpr std::array<std::string_view, 10> kGroupNames = {
    "z_zh",   "c_ch",   "s_sh", "n_l", "an_ang",  //
    "en_eng", "in_ing", "l_r",  "f_h", "wang_huang"};

inline constexpr size_t kFuzzyGroupCount = kGroupNames.size();
inline constexpr uint16_t kAllFuzzyGroups = (1u << kFuzzyGroupCount) - 1;

// The price of one use of each group, in fuzzy units.
using FuzzyUnits = std::array<double, kFuzzyGroupCount>;

}  // namespace mivora
