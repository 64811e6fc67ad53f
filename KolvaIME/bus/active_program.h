#pragma once

#include <optional>
#include <string>

namespace kolva {

// The name of the program whose window has the keyboard. None without X11.
std::optional<std::string> activeProgram();

}  // namespace kolva
