#include "engine/phrases/time_phrases.h"

#include <algorithm>
#include <utility>

namespace mivora {
namespace {

constexpr const char* kDigits[] = {"〇", "一", "二", "三", "四", "五", "六", "七", "八", "九"};
constexpr const char* kWeekdays[] = {"日", "一", "二", "三", "四", "五", "六"};

std::string two_digits(int value) {
  value %= 100;
  return {static_cast<char>('0' + value / 10), static_cast<char>('0' + value % 10)};
}

// From 0 to 99: "三十一".
std::string chinese_number(int value) {
  if (value == 0) return "零";
  std::string text;
  if (value >= 20) text = kDigits[value / 10];
  if (value >= 10) text += "十";
  if (value % 10 != 0) text += kDigits[value % 10];
  return text;
}

// As minutes and seconds are read out: "零五".
std::string chinese_two_digits(int value) {
  if (value >= 10) return chinese_number(value);
  return value == 0 ? "零零" : std::string("零") + kDigits[value];
}

std::string chinese_digits(const std::string& digits) {
  std::string text;
  for (const char digit : digits) text += kDigits[digit - '0'];
  return text;
}

std::string year_of(const std::tm& time) { return std::to_string(time.tm_year + 1900); }
int half_hour(const std::tm& time) { return time.tm_hour % 12 == 0 ? 12 : time.tm_hour % 12; }
const char* half_of_day(const std::tm& time) { return time.tm_hour < 12 ? "上午" : "下午"; }

std::vector<std::string> dates(const std::tm& time) {
  const std::string year = year_of(time);
  const int month_number = time.tm_mon + 1;
  const std::string month = two_digits(month_number);
  const std::string day = two_digits(time.tm_mday);
  return {
      year + "年" + std::to_string(month_number) + "月" + std::to_string(time.tm_mday) + "日",
      year + "-" + month + "-" + day,
      year + "/" + month + "/" + day,
      year + "." + month + "." + day,
      year + month + day,
      chinese_digits(year) + "年" + chinese_number(month_number) + "月" +
          chinese_number(time.tm_mday) + "日",
  };
}

std::vector<std::string> times(const std::tm& time) {
  const std::string minute = two_digits(time.tm_min);
  const std::string short_time = two_digits(time.tm_hour) + ":" + minute;
  const int hour = half_hour(time);
  return {
      short_time,
      short_time + ":" + two_digits(time.tm_sec),
      half_of_day(time) + std::to_string(hour) + ":" + minute,
      half_of_day(time) + chinese_number(hour) + "点" +
          (time.tm_min == 0 ? "整" : chinese_two_digits(time.tm_min) + "分"),
  };
}

}  // namespace

std::string expand_custom_phrase(const std::string& text, const std::tm& time) {
  if (!text.starts_with('#')) return text;
  const std::string year = year_of(time);
  const std::string short_year = two_digits(time.tm_year);
  const int hour = half_hour(time);
  // A name comes before every name that it begins with.
  const std::pair<std::string_view, std::string> variables[] = {
      {"$year_yy_cn", chinese_digits(short_year)},
      {"$year_cn", chinese_digits(year)},
      {"$year_yy", short_year},
      {"$year", year},
      {"$month_mm", two_digits(time.tm_mon + 1)},
      {"$month_cn", chinese_number(time.tm_mon + 1)},
      {"$month", std::to_string(time.tm_mon + 1)},
      {"$day_dd", two_digits(time.tm_mday)},
      {"$day_cn", chinese_number(time.tm_mday)},
      {"$day", std::to_string(time.tm_mday)},
      {"$weekday_cn", kWeekdays[time.tm_wday]},
      {"$weekday", std::to_string(time.tm_wday)},
      {"$fullhour_cn", chinese_number(time.tm_hour)},
      {"$fullhour", two_digits(time.tm_hour)},
      {"$halfhour_cn", chinese_number(hour)},
      {"$halfhour", two_digits(hour)},
      {"$ampm_cn", half_of_day(time)},
      {"$ampm", time.tm_hour < 12 ? "AM" : "PM"},
      {"$minute_cn", chinese_two_digits(time.tm_min)},
      {"$minute", two_digits(time.tm_min)},
      {"$second_cn", chinese_two_digits(time.tm_sec)},
      {"$second", two_digits(time.tm_sec)},
  };

  std::string out;
  std::string_view rest = std::string_view(text).substr(1);
  while (!rest.empty()) {
    const auto variable =
        std::find_if(std::begin(variables), std::end(variables),
                     [&](const auto& candidate) { return rest.starts_with(candidate.first); });
    if (variable == std::end(variables)) {
      out += rest[0];
      rest.remove_prefix(1);
    } else {
      out += variable->second;
      rest.remove_prefix(variable->first.size());
    }
  }
  return out;
}

BuiltinTime builtin_time_for(std::string_view code) {
  const struct {
    std::string_view first;
    std::string_view second;
    BuiltinTime kind;
  } words[] = {
      {"ri", "qi", BuiltinTime::date},
      {"shi", "jian", BuiltinTime::time},
      {"xing", "qi", BuiltinTime::weekday},
  };
  for (const auto& word : words) {
    for (size_t cut = 1; cut < code.size(); ++cut) {
      if (word.first.starts_with(code.substr(0, cut)) &&
          word.second.starts_with(code.substr(cut))) {
        return word.kind;
      }
    }
  }
  return BuiltinTime::none;
}

std::vector<std::string> builtin_time_phrases(BuiltinTime kind, const std::tm& time) {
  switch (kind) {
    case BuiltinTime::none:
      return {};
    case BuiltinTime::date:
      return dates(time);
    case BuiltinTime::time:
      return times(time);
    case BuiltinTime::weekday: {
      const std::string day = kWeekdays[time.tm_wday];
      return {"星期" + day, "周" + day, "礼拜" + day};
    }
  }
  return {};
}

}  // namespace mivora
