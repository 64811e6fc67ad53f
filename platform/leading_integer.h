#pragma once

#include <charconv>
#include <cstdint>
#include <limits>
#include <string_view>

namespace kolva::platform {

// The number at the start of a field, behind blanks and a sign; 0 when there is
// none. A number that is too large is the largest of its sign.
inline int32_t leading_integer(std::string_view text) {
  const size_t start = text.find_first_not_of(" \t\n\v\f\r");
  if (start == std::string_view::npos) return 0;
  text.remove_prefix(start);
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  int32_t value = 0;
  const auto [end, fault] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (fault != std::errc::result_out_of_range) return value;
  return text[0] == '-' ? std::numeric_limits<int32_t>::min() : std::numeric_limits<int32_t>::max();
}

}  // namespace kolva::platform
