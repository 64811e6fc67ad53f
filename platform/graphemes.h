#pragma once

#include <string_view>
#include <vector>

namespace kolva::platform {

// The characters of a UTF-8 text as a reader counts them: a letter with its
// accents, an emoji of several code points.
std::vector<std::string_view> graphemes(std::string_view text);

}  // namespace kolva::platform
