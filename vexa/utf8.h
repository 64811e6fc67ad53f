#pragma once

// Characters of a text as the models count them: a byte that belongs to no valid
// character is a character of its own.

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

std::vector<std::string> utf8_chars(std::string_view text);
size_t utf8_length(std::string_view text);
std::string utf8_tail(std::string_view text, size_t count);

// Left to right, without looking at what was put in. An empty `from` changes nothing.
std::string replace_all(std::string text, std::string_view from, std::string_view to);

}  // namespace vexa
