/*
 * Checks matching of whole texts and literal replacement, with characters beyond ASCII in both.
 */
#include "platform/pattern.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace kolva::platform {
namespace {

using testing::ElementsAre;
using testing::Optional;

TEST(Pattern, MatchesWholeTexts) {
  const Pattern pattern("([a-z]+)-(\\d+)?.*");
  EXPECT_THAT(pattern.match("ab-12词"), Optional(ElementsAre("ab-12词", "ab", "12")));
  EXPECT_THAT(pattern.match("ab-"), Optional(ElementsAre("ab-", "ab", "")));
  EXPECT_FALSE(pattern.match(" ab-12"));
  // The dot does not match a line break, so the rest of the expression cannot reach the end.
  EXPECT_FALSE(pattern.match("ab-12\n"));
  EXPECT_FALSE(Pattern("(").match("("));
}

TEST(Pattern, ReplacesEachPlace) {
  // The lookarounds refuse a neighbouring letter: "aa.b$" stays, while 词 on either side does no
  // harm.
  const Pattern pattern("(?<![a-z])" + Pattern::escaped("a.b$") + "(?![a-z])", Pattern::ignored);
  EXPECT_EQ(pattern.replace("A.B$, 词a.b$词 aa.b$ a-b$", "<$1\\>"),
            "<$1\\>, 词<$1\\>词 aa.b$ a-b$");
  // 3 MiB without a match must come back unchanged rather than fail.
  const std::string long_text(3 << 20, 'x');
  EXPECT_EQ(pattern.replace(long_text, ""), long_text);
  EXPECT_FALSE(Pattern("(").replace("(", ""));
}

}  // namespace
}  // namespace kolva::platform
