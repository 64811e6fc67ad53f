#pragma once

// The characters that every reader of Chinese knows. Rarer ones go to the end of the pages.

#include <cstdint>
#include <span>
#include <string_view>

namespace mivora {

// True for exactly one of the 3,500 common characters, in UTF-8.
bool is_common_character(std::string_view text);

// All of them, by code point.
std::span<const uint16_t> common_characters();

}  // namespace mivora
