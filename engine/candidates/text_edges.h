#pragma once

// Where a space goes when Latin words and Chinese text are joined.

#include <string>
#include <string_view>

#include "platform/characters.h"

namespace mivora {

// The character at one end of a text. `latin` marks the edge of a Latin word;
// only such an edge ever gets a gap.
struct TextEdge {
  char32_t code_point = 0;
  bool latin = false;
};

TextEdge first_edge(std::string_view text, bool mark_latin);
TextEdge last_edge(std::string_view text, bool mark_latin);
TextEdge caret_edge(char32_t code_point);
bool word_gap(TextEdge left, TextEdge right);

// Whether spacing applies, and the edge of what stands before the caret.
struct WordSpacing {
  bool enabled = false;
  TextEdge edge;
};

// Builds committed text piece by piece.
struct SpacedText {
  WordSpacing spacing;
  std::string text;

  void append(std::string_view piece, bool space_before, bool space_after);
  void append_as_typed(std::string_view piece);
};

}  // namespace mivora
