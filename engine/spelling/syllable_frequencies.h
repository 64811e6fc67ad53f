#pragma once

#include <string_view>

namespace mivora {

// How often a syllable, or a letter that stands for itself, is used: the natural
// logarithm of its share of all text; -25 for anything unknown.
float syllable_frequency(std::string_view syllable);

}  // namespace mivora
