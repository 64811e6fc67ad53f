#pragma once

#include <string>

namespace mivora {

// Exactly this family, in any letter case.
bool has_system_font(const std::string& family);

}  // namespace mivora
