#pragma once

// Which other spellings may a syllable be confused with? For making spellings
// files; the flags are the groups of engine/spelling/fuzzy_groups.h.

#include <array>
#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

struct FuzzyRule {
  enum Type : int32_t { prefix = 0, one_letter_initial = 1, suffix = 2, whole = 3 } type;
  std::string_view from;
  std::string_view to;
};

struct FuzzyGroup {
  uint16_t flag;
  std::array<FuzzyRule, 2> rules;
};

extern const std::array<FuzzyGroup, 10> kFuzzyGroups;

// Empty when the rule does not apply. The result need not be a syllable.
std::string apply_rule(const FuzzyRule& rule, std::string_view spelling);

struct FuzzyAlias {
  std::string spelling;
  uint16_t flag;
};
std::vector<FuzzyAlias> fuzzy_aliases_of(std::string_view spelling);

// The aliases of the syllables that are none themselves ("fong" from "hong").
std::vector<std::string> fuzzy_only_spellings(const std::vector<std::string>& syllables);

// Entries of a syllabary that no layout types.
const std::vector<std::string>& shuangpin_ignored_syllables();
bool is_ignored_syllable(std::string_view syllable);

}  // namespace mivora
