#pragma once

// Names and notes that packages bring along, made fit to be shown.

#include <cstddef>
#include <string>
#include <string_view>

namespace mivora {

// Drops control and format characters. Bytes that are not UTF-8 stay.
std::string strip_invisible_characters(std::string_view text);

// Characters, each byte that is not UTF-8 counting as one.
size_t utf8_length(std::string_view text);

}  // namespace mivora
