#include "engine/schemes/fuzzy_aliases.h"

#include <algorithm>

namespace mivora {

const std::array<FuzzyGroup, 10> kFuzzyGroups = {{
    {0x001, {{{FuzzyRule::prefix, "zh", "z"}, {FuzzyRule::one_letter_initial, "z", "zh"}}}},
    {0x002, {{{FuzzyRule::prefix, "ch", "c"}, {FuzzyRule::one_letter_initial, "c", "ch"}}}},
    {0x004, {{{FuzzyRule::prefix, "sh", "s"}, {FuzzyRule::one_letter_initial, "s", "sh"}}}},
    {0x008, {{{FuzzyRule::prefix, "n", "l"}, {FuzzyRule::prefix, "l", "n"}}}},
    {0x010, {{{FuzzyRule::suffix, "ang", "an"}, {FuzzyRule::suffix, "an", "ang"}}}},
    {0x020, {{{FuzzyRule::suffix, "eng", "en"}, {FuzzyRule::suffix, "en", "eng"}}}},
    {0x040, {{{FuzzyRule::suffix, "ing", "in"}, {FuzzyRule::suffix, "in", "ing"}}}},
    {0x080, {{{FuzzyRule::prefix, "l", "r"}, {FuzzyRule::prefix, "r", "l"}}}},
    {0x100, {{{FuzzyRule::prefix, "f", "h"}, {FuzzyRule::prefix, "h", "f"}}}},
    {0x200, {{{FuzzyRule::whole, "wang", "huang"}, {FuzzyRule::whole, "huang", "wang"}}}},
}};

std::string apply_rule(const FuzzyRule& rule, std::string_view spelling) {
  const std::string to(rule.to);
  switch (rule.type) {
    case FuzzyRule::prefix:
      if (!spelling.starts_with(rule.from)) return {};
      return to + std::string(spelling.substr(rule.from.size()));
    case FuzzyRule::one_letter_initial:
      // The z of "zhi" belongs to its zh.
      if (spelling.empty() || spelling[0] != rule.from[0] || spelling.substr(1, 1) == "h")
        return {};
      return to + std::string(spelling.substr(1));
    case FuzzyRule::suffix:
      if (!spelling.ends_with(rule.from)) return {};
      return std::string(spelling.substr(0, spelling.size() - rule.from.size())) + to;
    case FuzzyRule::whole:
      return spelling == rule.from ? to : std::string();
  }
  return {};
}

std::vector<FuzzyAlias> fuzzy_aliases_of(std::string_view spelling) {
  std::vector<FuzzyAlias> aliases;
  for (const FuzzyGroup& group : kFuzzyGroups) {
    for (const FuzzyRule& rule : group.rules) {
      std::string alias = apply_rule(rule, spelling);
      if (!alias.empty() && alias != spelling) aliases.push_back({std::move(alias), group.flag});
    }
  }
  return aliases;
}

std::vector<std::string> fuzzy_only_spellings(const std::vector<std::string>& syllables) {
  const std::set<std::string> known(syllables.begin(), syllables.end());
  std::set<std::string> found;
  for (const std::string& syllable : known) {
    for (FuzzyAlias& alias : fuzzy_aliases_of(syllable)) {
      if (!known.contains(alias.spelling)) found.insert(std::move(alias.spelling));
    }
  }
  return {found.begin(), found.end()};
}

const std::vector<std::string>& shuangpin_ignored_syllables() {
  static const std::vector<std::string> ignored{"0", "1"};
  return ignored;
}

bool is_ignored_syllable(std::string_view syllable) {
  const auto& ignored = shuangpin_ignored_syllables();
  return std::find(ignored.begin(), ignored.end(), syllable) != ignored.end();
}

}  // namespace mivora
