#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace kolva::settings::GlossaryCatalog {

// The languages into which words of a source language are explained, in the order
// in which they are offered.
std::vector<std::string> targets(std::string_view source);

}  // namespace kolva::settings::GlossaryCatalog
