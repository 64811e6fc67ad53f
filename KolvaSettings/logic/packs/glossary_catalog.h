#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kolva::settings::GlossaryCatalog {

// The languages into which words of a source language are explained, in the order
// in which they are offered.
std::vector<std::string> targets(std::string_view source);

// Every (source, target) that there can be a glossary for.
const std::vector<std::pair<std::string, std::string>>& pairs();

inline std::string id(const std::string& source, const std::string& target) {
  return source + "-" + target;
}

}  // namespace kolva::settings::GlossaryCatalog
