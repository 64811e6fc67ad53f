#pragma once

#include <string>
#include <string_view>

namespace kolva::settings {

// Text from outside for a row: its lines joined with blanks, without those at the ends.
std::string oneLine(std::string_view text);

}  // namespace kolva::settings
