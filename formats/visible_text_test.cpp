/*
 * Checks that stripping and counting agree on malformed bytes: each is kept, and each counts as
 * one.
 */
#include "formats/visible_text.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

TEST(VisibleText, DropsControlsAndKeepsWhatIsNotUtf8) {
  using namespace std::string_literals;
  EXPECT_EQ(strip_invisible_characters("A\u200B b\n小鹤\U000E0041😀"), "A b小鹤😀");
  EXPECT_EQ(strip_invisible_characters("\xC0\x80x\0y"s), "xy");  // an overlong NUL
  // 0xE5 announces three bytes but only two remain, so both are kept singly.
  EXPECT_EQ(strip_invisible_characters("a\xFF\xE5\xB0"), "a\xFF\xE5\xB0");
}

TEST(VisibleText, CountsCharacters) {
  EXPECT_EQ(utf8_length("a小😀"), 3u);
  EXPECT_EQ(utf8_length("a\xE5\xB0"), 3u);  // a character cut short
}

}  // namespace
}  // namespace mivora
