#pragma once

#include <string>

namespace kolva::platform {

constexpr bool is_ascii_capital(char c) { return c >= 'A' && c <= 'Z'; }

// Lower-cases A-Z and nothing else, whatever the locale.
template <typename Char>
std::basic_string<Char> ascii_lower(std::basic_string<Char> text) {
  for (Char& c : text) {
    if (c >= 'A' && c <= 'Z') c = static_cast<Char>(c - 'A' + 'a');
  }
  return text;
}

}  // namespace kolva::platform
