/*
 * Pins down which writings a typed text yields and in what order. ElementsAre fixes the whole
 * list, while Contains and IsSupersetOf leave room for other readings of the same text, as a date
 * can also be a formula or an amount.
 */
#include "engine/uv/v_mode.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsSupersetOf;

std::vector<std::string> texts(std::string_view typed) {
  std::vector<std::string> result;
  for (const UvCandidate& candidate : v_mode_candidates(typed)) result.push_back(candidate.text);
  return result;
}

TEST(VModeTest, CharacterCodes) {
  EXPECT_THAT(texts("u4e2d"), ElementsAre("中"));
  EXPECT_THAT(texts("u41"), ElementsAre("A"));
  EXPECT_THAT(texts("gbd6d0"), ElementsAre("中"));
  EXPECT_THAT(texts("gb41"), ElementsAre("A"));
  // Refused are, among others, a control character (7f), a surrogate (d800), a value past the last
  // code point (110000), capital hex digits and half of a two-byte code (d6).
  for (const char* none : {"u7f", "ud800", "u110000", "u4E2D", "gbd6", "gb4141", "gb0a", "gb"}) {
    EXPECT_THAT(texts(none), IsEmpty()) << none;
  }
}

TEST(VModeTest, Times) {
  EXPECT_THAT(texts("12:05:09"), ElementsAre("十二时零五分零九秒", "12时05分09秒"));
  // Two parts read as hours and minutes first, then as minutes and seconds; 30:15 keeps just the
  // second reading because 30 is no hour.
  EXPECT_THAT(texts("12:30"), ElementsAre("十二时三十分", "12时30分", "十二分三十秒", "12分30秒"));
  EXPECT_THAT(texts("12:00"), ElementsAre("十二时整", "12时00分", "十二分整", "12分00秒"));
  EXPECT_THAT(texts("30:15"), ElementsAre("三十分十五秒", "30分15秒"));
  for (const char* none : {"60:00", "12:60", "12:5:60", "25:00:00", "12:", "1:2:3:4", "123:1"}) {
    EXPECT_THAT(texts(none), IsEmpty()) << none;
  }
}

TEST(VModeTest, Dates) {
  EXPECT_THAT(texts("2024-2-10"),
              ElementsAre("2024年2月10日", "二〇二四年二月十日", "贰零贰肆年贰月壹拾日",
                          "农历二〇二四年正月初一", "星期六", "2012", "2024-2-10=2012"));
  EXPECT_THAT(texts("2033-12-22"), testing::Contains("农历二〇三三年闰冬月初一"));
  EXPECT_THAT(texts("2024.3"), IsSupersetOf({"2024年3月", "二〇二四年三月", "贰零贰肆年叁月"}));
  EXPECT_THAT(texts("3.14"), ElementsAre("3月14日", "三月十四日", "叁月壹拾肆日", "三元一角四分",
                                         "叁元壹角肆分", "三点一四", "叁点壹肆"));
  EXPECT_THAT(texts("2/29"), testing::Contains("2月29日"));
  // These are no dates but may still be formulas, such as 24-3-5, so the check looks for the
  // character for month instead of an empty list.
  for (const char* none : {"2024.2.30", "2023/2/29", "2024-3/5", "0000-3", "0000-3-0", "13-1",
                           "3-0", "24-3-5", "2024-003", "-3-5"}) {
    for (const std::string& text : texts(none)) {
      EXPECT_THAT(text, testing::Not(testing::HasSubstr("月"))) << none;
    }
  }
}

TEST(VModeTest, NumbersAndFormulas) {
  EXPECT_THAT(texts("1+2"), ElementsAre("3", "1+2=3"));
  EXPECT_THAT(texts("5."), testing::Contains("五"));
  EXPECT_THAT(texts("1,2"), IsEmpty());
  EXPECT_THAT(v_mode_candidates(""), ElementsAre(UvCandidate{"v", "数字 日期 时间 公式 编码"}));
}

TEST(VModeTest, LettersChooseBehindDigits) {
  // Behind "u" and "gb" the letters a to f can be hex digits, so there they must go on being
  // typed.
  for (const char* yes : {"1", "3.14", "g1", "sqrt(2)"}) EXPECT_TRUE(v_mode_letters_choose(yes));
  for (const char* no : {"", "u4", "gb1", "sin"}) EXPECT_FALSE(v_mode_letters_choose(no)) << no;
  EXPECT_TRUE(is_v_mode_symbol(','));
  EXPECT_FALSE(is_v_mode_symbol('\0'));
}

}  // namespace
}  // namespace mivora
