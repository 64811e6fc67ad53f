#pragma once

// Lines and texts that plugins write, made safe to read and to show.

#include <string>
#include <string_view>

namespace mivora::plugin {

// The line as strict JSON: numbers that no double holds, and those that are none,
// become null. False when arrays and objects nest deeper than 64.
bool clean_message(std::string_view line, std::string* out);

// Puts U+FFFD for bytes that are no UTF-8 and for escapes of half a character; false
// when nothing had to be changed.
bool repair_utf8(std::string_view line, std::string* out);

// What a user may see of a text: blanks folded, controls and marks of direction gone.
// Empty when nothing visible is left.
std::string fold_plugin_text(std::string_view text);

// Whether the text can be offered as it is: something visible, nothing that hides or
// turns around what stands beside it.
bool plain_text(std::string_view text);

bool refused_char(char32_t c);
bool invisible_char(char32_t c);

}  // namespace mivora::plugin
