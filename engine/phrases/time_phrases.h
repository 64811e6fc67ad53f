#pragma once

// Date and time as text: the templates of custom phrases ("#$year年"), and what
// "rq", "sj" and "xq" offer by themselves. Times are local.

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

// The phrase's text with its variables replaced; a text without "#" in front as it is.
std::string expand_custom_phrase(const std::string& text, const std::tm& time);

enum class BuiltinTime : int32_t { none = 0, date = 1, time = 2, weekday = 3 };

// What a code asks for: beginnings of the two syllables of 日期, 时间 or 星期.
BuiltinTime builtin_time_for(std::string_view code);
std::vector<std::string> builtin_time_phrases(BuiltinTime kind, const std::tm& time);

}  // namespace mivora
