/*
 * Checks slot_units() alone, with the units written out as short text, so that a wrong kind or a
 * wrong cut shows in the message.
 */
#include "vexa/unit.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

std::string cut(const std::vector<std::string>& syllables, const std::string& typed) {
  std::string out;
  for (const Unit& unit : slot_units(syllables, typed, nullptr, 'r')) {
    out += std::string(1, unit.kind) + ":" + unit.text + " ";
  }
  return out;
}

TEST(SlotUnits, FollowTheTypedLetters) {
  EXPECT_EQ(cut({"zhong", "guo"}, "zhongguo"), "f:zhong f:guo ");
  EXPECT_EQ(cut({"zhong", "guo"}, "zhg"), "p:zh p:g ");
  // "zh" fits, but then "guo" meets "og"; "zho" would fit and is not allowed inside.
  EXPECT_EQ(cut({"zhong", "guo"}, "zhog"), "");  // only the last one may stop anywhere
  EXPECT_EQ(cut({"ni", "hao"}, "niha"), "f:ni p:ha ");
  EXPECT_EQ(cut({"b", "a"}, "ba"), "l:b f:a ");
  EXPECT_EQ(cut({"ni"}, "nix"), "");
}

TEST(SlotUnits, TellWhereOneLetterStandsForEr) {
  uint32_t bits = 0;
  EXPECT_EQ(slot_units({"na", "er"}, "nar", &bits, 'r').size(), 2);
  // The "r" is unit 1, so bit 1 is set, which makes 2.
  EXPECT_EQ(bits, 2);
  EXPECT_TRUE(slot_units({"na", "er"}, "nar", &bits, 0).empty());
}

}  // namespace
}  // namespace vexa
