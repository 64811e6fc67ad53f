#include "engine/schemes/fuzzy_aliases.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace mivora {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

TEST(FuzzyAliases, RulesRewriteSpellings) {
  const FuzzyRule to_zh{FuzzyRule::one_letter_initial, "z", "zh"};
  EXPECT_EQ(apply_rule(to_zh, "zi"), "zhi");
  EXPECT_EQ(apply_rule(to_zh, "z"), "zh");
  EXPECT_EQ(apply_rule(to_zh, "zhi"), "");
  EXPECT_EQ(apply_rule({FuzzyRule::prefix, "zh", "z"}, "zhuang"), "zuang");
  EXPECT_EQ(apply_rule({FuzzyRule::suffix, "ang", "an"}, "lang"), "lan");
  EXPECT_EQ(apply_rule({FuzzyRule::whole, "wang", "huang"}, "wangs"), "");
}

TEST(FuzzyAliases, ComeInTheOrderOfTheirGroups) {
  std::vector<std::string> aliases;
  for (const FuzzyAlias& alias : fuzzy_aliases_of("lan")) {
    aliases.push_back(alias.spelling + " " + std::to_string(alias.flag));
  }
  EXPECT_THAT(aliases, ElementsAre("nan 8", "lang 16", "ran 128"));
}

TEST(FuzzyAliases, SomeAreNoSyllables) {
  EXPECT_THAT(fuzzy_only_spellings({"hong"}), Contains("fong"));
  EXPECT_THAT(fuzzy_only_spellings({"hong", "fong"}), Not(Contains("fong")));
}

}  // namespace
}  // namespace mivora
