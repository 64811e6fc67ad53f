/*
 * Compares readings, Roman numerals and whole candidate lists with fixed texts. The first test
 * calls the converters directly; the second goes through writings(), where the order of the
 * candidates and the dropping of repeats count as well.
 */
#include "engine/uv/chinese_numerals.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace mivora {
namespace {

using testing::ElementsAre;

TEST(ChineseNumeralsTest, Reads) {
  // The rows differ in where zeros fall: in front, inside a group, across two groups or filling
  // one, since that decides about 零 and the group units. The last row has 17 digits, one too many
  // for a reading.
  const struct {
    const char* digits;
    const char* small;
    const char* capitals;
  } cases[] = {
      {"0", "零", "零"},
      {"007", "七", "柒"},
      {"10", "十", "壹拾"},
      {"15", "十五", "壹拾伍"},
      {"105", "一百零五", "壹佰零伍"},
      {"1010", "一千零一十", "壹仟零壹拾"},
      {"10001", "一万零一", "壹万零壹"},
      {"110000", "十一万", "壹拾壹万"},
      {"10001000", "一千万零一千", "壹仟万零壹仟"},
      {"12003400", "一千二百万零三千四百", "壹仟贰佰万零叁仟肆佰"},
      {"100000001", "一亿零一", "壹亿零壹"},
      {"1234567890123456", "一千二百三十四万亿五千六百七十八亿九千零一十二万三千四百五十六",
       "壹仟贰佰叁拾肆万亿伍仟陆佰柒拾捌亿玖仟零壹拾贰万叁仟肆佰伍拾陆"},
      {"12345678901234567", "", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(chinese_number(c.digits, false), c.small) << c.digits;
    EXPECT_EQ(chinese_number(c.digits, true), c.capitals) << c.digits;
  }
  EXPECT_EQ(roman_number(3999), "MMMCMXCIX");
  EXPECT_EQ(roman_number(4000), "");
  EXPECT_EQ(roman_number(0), "");
}

std::vector<std::string> writings(std::string_view integer, std::string_view fraction) {
  std::vector<UvCandidate> list;
  add_number_candidates(&list, integer, fraction);
  std::vector<std::string> texts;
  for (const UvCandidate& candidate : list) texts.push_back(candidate.text);
  return texts;
}

TEST(ChineseNumeralsTest, OffersEveryWriting) {
  EXPECT_THAT(writings("2024", ""),
              ElementsAre("二千零二十四", "贰仟零贰拾肆", "二〇二四", "贰零贰肆", "二千零二十四元",
                          "贰仟零贰拾肆元整", "MMXXIV"));
  // Without a zero, spelling and reading agree, so four texts remain of six.
  EXPECT_THAT(writings("3", "14"),
              ElementsAre("三元一角四分", "叁元壹角肆分", "三点一四", "叁点壹肆"));
  EXPECT_THAT(writings("10", "5"), ElementsAre("十元五角", "壹拾元伍角整", "十点五", "壹拾点伍",
                                               "一〇点五", "壹零点伍"));
  // The capitals have one zero for both uses, so only 〇点〇五 is new among the spelled forms.
  EXPECT_THAT(writings("0", "05"), ElementsAre("五分", "伍分", "零点零五", "零点零伍", "〇点〇五"));
  EXPECT_THAT(writings("12", "05"), testing::Contains("壹拾贰元零伍分"));
  EXPECT_THAT(writings("1", "234"), ElementsAre("一点二三四", "壹点贰叁肆"));
  // Too long for a reading, an amount or a Roman numeral, which leaves the two spelled forms.
  EXPECT_THAT(writings("11111111111111111", ""), testing::SizeIs(2));
}

}  // namespace
}  // namespace mivora
