#pragma once

#include <string>
#include <string_view>

namespace kolva::settings {

// Text from outside for a row: its lines joined with blanks, without those at the ends.
std::string oneLine(std::string_view text);
// With "…" in place of what comes after `most` characters.
std::string oneLine(std::string_view text, size_t most);

}  // namespace kolva::settings
