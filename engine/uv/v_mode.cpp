/*
 * Offers candidates for a typed text by trying the ways it can be read. v_mode_candidates asks
 * first for a character code, which excludes the rest, then for a time if there is a colon;
 * otherwise dates, numbers and formulas add to one list in that order. A reader that does not
 * recognise the text adds nothing, so one text can give several kinds: 3-2 is both the second of
 * March and the number 1. lunar_date serves the dates and can also be called by itself.
 */
#include "engine/uv/v_mode.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "engine/aux/text_rows.h"
#include "engine/uv/chinese_numerals.h"
#include "engine/uv/formula.h"
#include "platform/characters.h"
#include "platform/encodings.h"
#include "platform/system_facts.h"

namespace mivora {
namespace {

constexpr std::string_view kSymbols = ".+-*/^%!(),:";
constexpr std::array kWeekdays = {"日", "一", "二", "三", "四", "五", "六"};
constexpr std::array kLunarMonths = {"正", "二", "三", "四", "五", "六",
                                     "七", "八", "九", "十", "冬", "腊"};
constexpr std::array kLunarTens = {"初", "十", "廿", "三"};

using Candidates = std::vector<UvCandidate>;

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool all_digits(std::string_view text) { return std::all_of(text.begin(), text.end(), is_digit); }
bool is_short_number(std::string_view text) {
  return (text.size() == 1 || text.size() == 2) && all_digits(text);
}

int to_int(std::string_view digits) {
  int value = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), value);
  return value;
}

// False unless all of the text is lower-case hexadecimal.
bool parse_hex(std::string_view text, uint32_t* value) {
  const auto is_hex = [](char c) { return is_digit(c) || (c >= 'a' && c <= 'f'); };
  // from_chars stops at the first foreign letter and still succeeds, so 4g would pass as 4 without
  // this test. Empty text gets through here and fails below.
  if (!std::all_of(text.begin(), text.end(), is_hex)) return false;
  return std::from_chars(text.data(), text.data() + text.size(), *value, 16).ec == std::errc();
}

// "u4e2d"
std::string unicode_character(std::string_view text) {
  uint32_t code = 0;
  // Takes one to six digits, as many as 10ffff needs, and refuses surrogates and control
  // characters.
  if (text.size() < 2 || text.size() > 7 || text[0] != 'u' || !parse_hex(text.substr(1), &code) ||
      code < 0x20 || code > 0x10FFFF || (code >= 0xD800 && code <= 0xDFFF) ||
      (code >= 0x7F && code <= 0x9F)) {
    return {};
  }
  std::string character;
  kolva::platform::append_utf8(&character, code);
  return character;
}

// "gbd6d0"
std::string gb_character(std::string_view text) {
  if (text.size() < 4 || text.size() > 10 || text.size() % 2 != 0 || !text.starts_with("gb")) {
    return {};
  }
  std::string bytes;
  for (size_t i = 2; i < text.size(); i += 2) {
    uint32_t byte = 0;
    if (!parse_hex(text.substr(i, 2), &byte)) return {};
    bytes += static_cast<char>(byte);
  }
  std::string character;
  if (!kolva::platform::decode_gb18030_strict(bytes, &character) || character.empty()) return {};
  size_t end = 0;
  const char32_t code = utf8_code_point_at(character, &end);
  // Up to four bytes can decode to more than one character, as d6d0d6d0 does; the end of the first
  // then falls short of the whole and nothing is given.
  return code >= 0x20 && end == character.size() ? character : std::string();
}

void add_times(Candidates* list, std::string_view text) {
  const std::vector<std::string_view> typed = split(text, ':');
  if (typed.size() > 3 || !std::all_of(typed.begin(), typed.end(), is_short_number)) return;
  std::array<int, 3> parts{};
  std::transform(typed.begin(), typed.end(), parts.begin(), to_int);
  const std::string first = chinese_number(parts[0], false);
  const std::string second = chinese_clock_part(parts[1]);
  const auto as_typed = [&typed](const char* unit, const char* next) {
    return std::string(typed[0]) + unit + std::string(typed[1]) + next;
  };
  if (parts[1] > 59 || parts[2] > 59) return;
  if (typed.size() == 3) {
    if (parts[0] > 24) return;
    add_uv_candidate(list, first + "时" + second + "分" + chinese_clock_part(parts[2]) + "秒");
    add_uv_candidate(list, as_typed("时", "分") + std::string(typed[2]) + "秒");
    return;
  }
  // Hours and minutes, or minutes and seconds.
  const bool even = parts[1] == 0;
  // Both readings may apply: 3:00 is given as hours and as minutes, each with 整 for the zero,
  // while 30:15 can only be minutes and seconds.
  if (parts[0] <= 24) {
    add_uv_candidate(list, first + "时" + (even ? "整" : second + "分"));
    add_uv_candidate(list, as_typed("时", "分"));
  }
  if (parts[0] <= 59) {
    add_uv_candidate(list, first + "分" + (even ? "整" : second + "秒"));
    add_uv_candidate(list, as_typed("分", "秒"));
  }
}

int days_in_month(int year, int month) {
  constexpr std::array kDays = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  // A date typed without a year has year 0, which counts as leap here, so 2-29 is accepted.
  const bool leap = year % 400 == 0 || (year % 4 == 0 && year % 100 != 0);
  return month == 2 && leap ? 29 : kDays[static_cast<size_t>(month - 1)];
}

// 0 is Sunday.
size_t weekday(int year, int month, int day) {
  constexpr std::array kOffsets = {0, 3, 2, 5, 0, 3, 5, 1, 4, 6, 2, 4};
  // January and February count as the end of the year before, which puts the leap day last. For
  // 2024-1-1 the sum is 2023 + 505 - 20 + 5 = 2513; adding 0 and 1 gives 2514, and 2514 % 7 is 1,
  // a Monday.
  if (month < 3) --year;
  const int days = year + year / 4 - year / 100 + year / 400;
  return static_cast<size_t>(days + kOffsets[static_cast<size_t>(month - 1)] + day) % 7;
}

// A part that was not typed is 0.
struct TypedDate {
  int year = 0;
  int month = 0;
  int day = 0;
};

bool parse_date(std::string_view text, TypedDate* date) {
  const size_t separator = text.find_first_of("-./");
  if (separator == text.npos) return false;
  // The first separator cuts the text; a different one further on stays inside a piece and makes
  // it fail as a number, as in 2024-1/2.
  const std::vector<std::string_view> parts = split(text, text[separator]);
  const bool with_year = parts[0].size() == 4 && all_digits(parts[0]);
  if (parts.size() > 3 || (parts.size() == 3 && !with_year) ||
      !std::all_of(parts.begin() + with_year, parts.end(), is_short_number)) {
    return false;
  }
  if (with_year) date->year = to_int(parts[0]);
  date->month = to_int(parts[with_year]);
  if (parts.size() > 1u + with_year) date->day = to_int(parts[1 + with_year]);
  // The month is tested first because days_in_month uses it as an index.
  return date->month >= 1 && date->month <= 12 &&
         date->day <= days_in_month(date->year, date->month) && (date->year != 0 || date->day != 0);
}

void add_dates(Candidates* list, std::string_view text) {
  TypedDate date;
  if (!parse_date(text, &date)) return;
  // Takes the writing of years and of numbers as two functions, so that digits, Chinese numerals
  // and capitals share one layout and leave out the same missing parts.
  const auto written = [&date](auto year, auto number) {
    std::string result;
    if (date.year != 0) result += year(std::to_string(date.year)) + "年";
    result += number(date.month) + "月";
    if (date.day != 0) result += number(date.day) + "日";
    return result;
  };
  add_uv_candidate(list, written([](const std::string& year) { return year; },
                                 [](int value) { return std::to_string(value); }));
  for (const bool capitals : {false, true}) {
    add_uv_candidate(
        list, written([=](const std::string& year) { return chinese_digits(year, capitals); },
                      [=](int value) { return chinese_number(value, capitals); }));
  }
  if (date.year == 0 || date.day == 0) return;
  add_uv_candidate(list, lunar_date(date.year, date.month, date.day));
  add_uv_candidate(list, std::string("星期") + kWeekdays[weekday(date.year, date.month, date.day)]);
}

void add_numbers(Candidates* list, std::string_view text) {
  const size_t point = text.find('.');
  const std::string_view integer = text.substr(0, point);
  const std::string_view fraction =
      point == text.npos ? std::string_view() : text.substr(point + 1);
  // Digits are demanded before the point but not after it: 12. passes, .5 does not. In 1.2.3 the
  // fraction is 2.3, which fails on its point.
  if (integer.empty() || !all_digits(integer) || !all_digits(fraction)) return;
  add_number_candidates(list, integer, fraction);
}

void add_formula(Candidates* list, std::string_view text) {
  const auto is_operation = [](char c) {
    return (c >= 'a' && c <= 'z') || std::string_view("!%(*+-/^").find(c) != std::string_view::npos;
  };
  double value = 0;
  // A plain number such as 12.5 is a formula too, but its result would repeat what was typed, so
  // an operator, bracket or letter is required.
  if (std::none_of(text.begin(), text.end(), is_operation) || !evaluate_formula(text, &value)) {
    return;
  }
  const std::string written = format_number(value);
  add_uv_candidate(list, written);
  add_uv_candidate(list, std::string(text) + "=" + written);
}

}  // namespace

std::vector<UvCandidate> v_mode_candidates(std::string_view text) {
  if (text.empty()) return {{"v", "数字 日期 时间 公式 编码"}};
  Candidates list;
  add_uv_candidate(&list, unicode_character(text));
  // The order relies on add_uv_candidate adding nothing for an empty text; otherwise the line
  // above would already end the search.
  if (list.empty()) add_uv_candidate(&list, gb_character(text));
  if (!list.empty()) return list;
  if (text.find(':') != text.npos) {
    add_times(&list, text);
    return list;
  }
  add_dates(&list, text);
  add_numbers(&list, text);
  add_formula(&list, text);
  return list;
}

bool is_v_mode_symbol(char c) { return kSymbols.find(c) != kSymbols.npos; }

bool v_mode_letters_choose(std::string_view text) {
  // u and gb begin character codes, which may go on in letters, as gbd6d0 does after gb, so these
  // texts answer false even when they end in a digit.
  return !text.empty() && !(text.back() >= 'a' && text.back() <= 'z') && text.front() != 'u' &&
         !text.starts_with("gb");
}

std::string lunar_date(int year, int month, int day) {
  kolva::platform::ChineseDate date;
  if (!kolva::platform::chinese_calendar_date(year, month, day, &date)) return {};
  std::string text = "农历" + chinese_digits(std::to_string(date.year), false) + "年";
  if (date.is_leap_month) text += "闰";
  text += kLunarMonths[static_cast<size_t>(date.month - 1)];
  text += "月";
  // Round days have no digit to follow: 21 is 廿 and the number 1, but 20 is written out whole.
  if (date.day % 10 != 0) {
    text += kLunarTens[static_cast<size_t>(date.day / 10)] + chinese_number(date.day % 10, false);
  } else {
    text += date.day == 10 ? "初十" : date.day == 20 ? "二十" : "三十";
  }
  return text;
}

}  // namespace mivora
