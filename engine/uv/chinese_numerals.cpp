/*
 * Turns strings of decimal digits into Chinese text by table lookup, and small integers into Roman
 * numerals. chinese_number() does the reading, in groups of four digits, and the money, clock and
 * candidate functions build on it, while spell() names digits one by one. add_number_candidates()
 * tries the writings in a fixed order, which becomes their order in the list. add_uv_candidate()
 * drops empty and repeated texts, so a writer can return an empty string for a number it does not
 * cover.
 */
#include "engine/uv/chinese_numerals.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace mivora {
namespace {

using Digits = std::array<const char*, 10>;

constexpr Digits kLowerDigits = {"零", "一", "二", "三", "四", "五", "六", "七", "八", "九"};
constexpr Digits kUpperDigits = {"零", "壹", "贰", "叁", "肆", "伍", "陆", "柒", "捌", "玖"};
// Differs from kLowerDigits in the zero alone: 〇 when digits are spelled one by one, 零 within a
// reading.
constexpr Digits kLowerSpelled = {"〇", "一", "二", "三", "四", "五", "六", "七", "八", "九"};

// Places of a group of four digits, and the groups from the right.
constexpr std::array<const char*, 4> kLowerUnits = {"千", "百", "十", ""};
constexpr std::array<const char*, 4> kUpperUnits = {"仟", "佰", "拾", ""};
constexpr std::array<const char*, 4> kGroupUnits = {"", "万", "亿", "万亿"};
// Four groups of four, as many as kGroupUnits has names for; raising this alone would index past
// that table.
constexpr size_t kLongestNumber = 16;

const Digits& reading_digits(bool capitals) { return capitals ? kUpperDigits : kLowerDigits; }

std::string_view without_leading_zeros(std::string_view digits) {
  // For zeros alone the search gives npos, which min() cuts to the whole length: "000" becomes
  // empty, and callers have to take empty as zero.
  digits.remove_prefix(std::min(digits.find_first_not_of('0'), digits.size()));
  return digits;
}

std::string spell(std::string_view digits, const Digits& names) {
  std::string text;
  // Needs decimal digits, since the distance from '0' is the index into the ten names.
  for (const char c : digits) text += names[static_cast<size_t>(c - '0')];
  return text;
}

// "十二元三角四分"; in capitals "整" closes an amount without fen.
std::string money(std::string_view integer, std::string_view fraction, bool capitals) {
  const char* end = capitals ? "整" : "";
  const Digits& digits = reading_digits(capitals);
  integer = without_leading_zeros(integer);
  // A zero integer writes nothing yet, so 0 and 05 give 五分 without 零元 in front. The integer must
  // be short enough for chinese_number(), or 元 would stand alone.
  std::string text = integer.empty() ? "" : chinese_number(integer, capitals) + "元";
  // A missing digit counts as zero: "5" is five jiao and no fen.
  const size_t jiao = !fraction.empty() ? static_cast<size_t>(fraction[0] - '0') : 0;
  const size_t fen = fraction.size() > 1 ? static_cast<size_t>(fraction[1] - '0') : 0;
  if (jiao == 0 && fen == 0) return (text.empty() ? "零元" : text) + end;
  if (jiao != 0) {
    text += std::string(digits[jiao]) + "角";
  } else if (!text.empty()) {
    // Marks the skipped jiao between yuan and fen: 12 and 05 give 十二元零五分.
    text += "零";
  }
  return text + (fen != 0 ? std::string(digits[fen]) + "分" : end);
}

}  // namespace

std::string chinese_number(std::string_view number, bool capitals) {
  // Comes before the length check, so leading zeros do not count towards the 16 digits.
  number = without_leading_zeros(number);
  if (number.empty()) return kLowerDigits[0];
  if (number.size() > kLongestNumber) return {};
  const Digits& digits = reading_digits(capitals);
  const auto& units = capitals ? kUpperUnits : kLowerUnits;

  std::string text;
  bool zero_pending = false;
  bool group_written = false;
  for (size_t i = 0; i < number.size(); ++i) {
    const size_t from_right = number.size() - 1 - i;
    if (const char c = number[i]; c == '0') {
      zero_pending = true;  // the first digit is never zero
    } else {
      // A run of zeros is written once, and only when another digit follows: 10001 gives 一万零一,
      // while 110000 ends without 零.
      if (zero_pending) text += digits[0];
      zero_pending = false;
      text += digits[static_cast<size_t>(c - '0')];
      text += units[3 - from_right % 4];
      group_written = true;
    }
    if (from_right % 4 == 0) {
      // A group of zeros gets no unit: 100000001 is 一亿零一, without 万.
      if (group_written) text += kGroupUnits[from_right / 4];
      group_written = false;
    }
  }
  constexpr std::string_view kOneTen = "一十";
  // Removes 一, half the bytes of 一十, so 110000 becomes 十一万. Capitals keep 壹拾, which does not
  // match.
  if (text.starts_with(kOneTen)) text.erase(0, kOneTen.size() / 2);
  return text;
}

std::string chinese_number(int value, bool capitals) {
  return chinese_number(std::to_string(value), capitals);
}

std::string chinese_digits(std::string_view digits, bool capitals) {
  const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
  if (!std::all_of(digits.begin(), digits.end(), is_digit)) return {};
  return spell(digits, capitals ? kUpperDigits : kLowerSpelled);
}

std::string chinese_clock_part(int value) {
  // Zero is left out because its reading is already 零; 5 becomes 零五.
  return (value >= 1 && value <= 9 ? kLowerDigits[0] : "") + chinese_number(value, false);
}

std::string roman_number(int value) {
  // Pairs such as CM stand among the rest by falling worth, so taking the largest that fits is
  // enough: 2024 gives MM, XX, IV.
  constexpr std::pair<int, const char*> kNumerals[] = {
      {1000, "M"}, {900, "CM"}, {500, "D"}, {400, "CD"}, {100, "C"}, {90, "XC"}, {50, "L"},
      {40, "XL"},  {10, "X"},   {9, "IX"},  {5, "V"},    {4, "IV"},  {1, "I"}};
  std::string text;
  // Zero and negative values need no check, as no numeral fits them and the text stays empty.
  if (value > 3999) return text;
  for (const auto& [worth, numeral] : kNumerals) {
    for (; value >= worth; value -= worth) text += numeral;
  }
  return text;
}

void add_uv_candidate(std::vector<UvCandidate>* list, std::string text, std::string comment) {
  const auto same = [&text](const UvCandidate& candidate) { return candidate.text == text; };
  if (text.empty() || std::any_of(list->begin(), list->end(), same)) return;
  list->push_back({std::move(text), std::move(comment)});
}

void add_number_candidates(std::vector<UvCandidate>* list, std::string_view integer,
                           std::string_view fraction) {
  const bool readable = integer.size() <= kLongestNumber;
  if (!fraction.empty()) {
    if (readable && fraction.size() <= 2) {
      for (const bool capitals : {false, true}) {
        add_uv_candidate(list, money(integer, fraction, capitals));
      }
    }
    if (readable) {
      for (const bool capitals : {false, true}) {
        add_uv_candidate(list, chinese_number(integer, capitals) + "点" +
                                   spell(fraction, reading_digits(capitals)));
      }
    }
    // Adds something only where a zero occurs: 10 and 5 give 一〇点五 besides 十点五, while for 3 and 14
    // both texts are in the list already.
    for (const Digits* names : {&kLowerSpelled, &kUpperDigits}) {
      add_uv_candidate(list, spell(integer, *names) + "点" + spell(fraction, *names));
    }
    return;
  }

  if (readable) {
    for (const bool capitals : {false, true}) {
      add_uv_candidate(list, chinese_number(integer, capitals));
    }
  }
  for (const bool capitals : {false, true}) {
    add_uv_candidate(list, chinese_digits(integer, capitals));
  }
  if (readable) {
    for (const bool capitals : {false, true}) add_uv_candidate(list, money(integer, "", capitals));
  }
  // Four digits reach past 3999 and fit an int. An empty integer leaves the value 0, which adds
  // nothing.
  if (integer.size() <= 4) {
    int value = 0;
    std::from_chars(integer.data(), integer.data() + integer.size(), value);
    add_uv_candidate(list, roman_number(value));
  }
}

}  // namespace mivora
