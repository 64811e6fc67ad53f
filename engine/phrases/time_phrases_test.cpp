#include "engine/phrases/time_phrases.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/phrases/custom_phrases.h"

namespace mivora {
namespace {

using testing::ElementsAre;

std::tm at(int hour, int minute, int second) {
  std::tm time{};
  time.tm_year = 126;  // Thursday, 5 March 2026
  time.tm_mon = 2;
  time.tm_mday = 5;
  time.tm_wday = 4;
  time.tm_hour = hour;
  time.tm_min = minute;
  time.tm_sec = second;
  return time;
}

TEST(TimePhrases, FillInTheVariables) {
  const std::tm time = at(14, 7, 9);
  const struct {
    const char* phrase;
    const char* text;
  } cases[] = {
      {"#$year年$month月$day日 $halfhour_cn点$minute_cn", "2026年3月5日 二点零七"},
      {"#$year_yy_cn $year_cn $year_yy $month_mm $month_cn $day_dd $day_cn",
       "二六 二〇二六 26 03 三 05 五"},
      {"#$weekday_cn $weekday $fullhour_cn $fullhour $halfhour $ampm_cn $ampm",
       "四 4 十四 14 02 下午 PM"},
      {"#$minute $second_cn $second", "07 零九 09"},
      {"#$years $ $$year $Year", "2026s $ $2026 $Year"},
      {"$year", "$year"},
  };
  for (const auto& c : cases) EXPECT_EQ(expand_custom_phrase(c.phrase, time), c.text) << c.phrase;
  EXPECT_EQ(expand_custom_phrase("#$halfhour $minute_cn $ampm", at(0, 0, 0)), "12 零零 AM");
  EXPECT_EQ(expand_custom_phrase("#$minute_cn $second_cn", at(12, 45, 10)), "四十五 十");
}

TEST(TimePhrases, CodesAreTheBeginningsOfTwoSyllables) {
  for (const char* code : {"rq", "rqi", "riq", "riqi"}) {
    EXPECT_EQ(builtin_time_for(code), BuiltinTime::date) << code;
  }
  for (const char* code : {"sj", "shj", "shijian"}) {
    EXPECT_EQ(builtin_time_for(code), BuiltinTime::time) << code;
  }
  EXPECT_EQ(builtin_time_for("xinq"), BuiltinTime::weekday);
  for (const char* code : {"", "r", "qr", "riqis", "shi"}) {
    EXPECT_EQ(builtin_time_for(code), BuiltinTime::none) << code;
  }
}

TEST(TimePhrases, OfferTheUsualWritings) {
  EXPECT_THAT(builtin_time_phrases(BuiltinTime::date, at(0, 0, 0)),
              ElementsAre("2026年3月5日", "2026-03-05", "2026/03/05", "2026.03.05", "20260305",
                          "二〇二六年三月五日"));
  EXPECT_THAT(builtin_time_phrases(BuiltinTime::time, at(0, 15, 0)),
              ElementsAre("00:15", "00:15:00", "上午12:15", "上午十二点十五分"));
  EXPECT_EQ(builtin_time_phrases(BuiltinTime::time, at(9, 0, 0)).back(), "上午九点整");
  EXPECT_EQ(builtin_time_phrases(BuiltinTime::time, at(14, 7, 0)).back(), "下午二点零七分");
  EXPECT_THAT(builtin_time_phrases(BuiltinTime::weekday, at(0, 0, 0)),
              ElementsAre("星期四", "周四", "礼拜四"));
}

TEST(CustomPhraseTable, KeepsTheOrderOfTheFileAndNoBrokenText) {
  const CustomPhraseTable table(
      {{"nh", 3, "您好"}, {"nh", 1, "a\xFF"}, {"NH", 1, "x"}, {"a", 1, ""}});
  ASSERT_NE(table.lookup("nh"), nullptr);
  EXPECT_THAT(*table.lookup("nh"),
              ElementsAre(CustomPhrase{"nh", 3, "您好"}, CustomPhrase{"nh", 1, "a\uFFFD"}));
  EXPECT_EQ(table.lookup("n"), nullptr);
  EXPECT_EQ(table.lookup("a"), nullptr);
}

}  // namespace
}  // namespace mivora
