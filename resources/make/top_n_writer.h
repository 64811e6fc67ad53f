#pragma once

// The index of short codes (see engine/dict/short_code_cache.h), made from an
// open dictionary.

#include <string>

#include "engine/dict/dict.h"

namespace kolva::resources {

bool write_top_n_index(const mivora::Dict& dict, const std::string& path);

}  // namespace kolva::resources
