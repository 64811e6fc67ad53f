#pragma once

#include <cstddef>
#include <string_view>

namespace mivora {

// A Han ideograph, the zero 〇 included.
bool is_han(char32_t code_point);

// The code point that starts at `*pos`, which moves behind it. What is not valid
// UTF-8 reads as U+FFFD and moves by one byte. `*pos` must lie inside the text.
char32_t utf8_code_point_at(std::string_view text, size_t* pos);

bool is_ascii_text(std::string_view text);
size_t utf16_length(std::string_view text);

// At most `count` characters from the end of valid UTF-8.
std::string_view last_characters(std::string_view text, size_t count);

}  // namespace mivora
