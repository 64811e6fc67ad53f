#pragma once

// Puts the closing bracket or quote behind an opening one, and steps over one
// that stands there already.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace mivora {

struct AutoPair {
  std::string opening;     // empty when the caret only steps over
  std::string closing;     // behind the caret
  int32_t caret_move = 0;  // UTF-16 units
};

std::string_view closing_symbol(std::string_view opening);  // empty when it has none
bool is_word_unit(char32_t code_point);

// `closing` may be empty, and is then the usual one. `after_word`: the text ends a
// word, so that a quotation mark closes. `next` stands behind the caret, or is 0.
std::optional<AutoPair> auto_pair(std::string_view text, std::string_view closing, bool after_word,
                                  char32_t next);

}  // namespace mivora
