#pragma once

// The index of short codes (see engine/dict/short_code_cache.h), made from an
// open dictionary.

#include <string>
#include <string_view>
#include <unordered_set>

#include "engine/dict/dict.h"

namespace kolva::resources {

using WordSet = std::unordered_set<std::string>;

inline std::string word_id(std::string_view text, std::string_view reading) {
  return std::string(text) + '\t' + std::string(reading);
}

// Of `runs`, by their ids, only the common ones are found, and only by their initials.
bool write_top_n_index(const mivora::Dict& dict, const WordSet& runs, const std::string& path);

}  // namespace kolva::resources
