#pragma once

// The names that skin and scheme folders may have. They must work as folder
// names on every system that packages travel to.

#include <string_view>

namespace mivora {

// 1 to 64 of a-z, 0-9, "-", "." and "_", with a letter or digit first, no "."
// last, and no device name.
bool valid_skin_id(std::string_view id);

// "con", "Aux.png", "lpt9.json": names that Windows keeps for devices.
bool device_name(std::string_view text);

}  // namespace mivora
