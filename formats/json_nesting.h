#pragma once

// A guard before a JSON text from outside is parsed: each level of nesting costs
// memory and stack later on.

#include <string_view>

namespace mivora {

// The deepest nesting of arrays and objects in the text, valid or not.
int json_nesting(std::string_view text);

}  // namespace mivora
