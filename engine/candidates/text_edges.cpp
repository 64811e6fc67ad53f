/*
 * Joins pieces of text and puts a space where a marked Latin word meets a Han character or another
 * Latin letter. SpacedText remembers the last edge in `spacing`, and each append() weighs it
 * against the first edge of the next piece.
 */
#include "engine/candidates/text_edges.h"

namespace mivora {

namespace {

bool is_latin(char32_t c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }
bool is_word_character(char32_t c) { return is_latin(c) || is_han(c); }

}  // namespace

TextEdge first_edge(std::string_view text, bool mark_latin) {
  if (text.empty()) return {};
  size_t pos = 0;
  const char32_t c = utf8_code_point_at(text, &pos);
  return {c, mark_latin && is_latin(c)};
}

TextEdge last_edge(std::string_view text, bool mark_latin) {
  if (text.empty()) return {};
  size_t start = text.size() - 1;
  // Steps back over continuation bytes, at most three as a UTF-8 character has up to four bytes:
  // in "ok好" from index 4 to 2.
  for (int i = 0; i < 3 && start > 0 && (text[start] & 0xC0) == 0x80; ++i) --start;
  const char32_t c = utf8_code_point_at(text, &start);
  return {c, mark_latin && is_latin(c)};
}

TextEdge caret_edge(char32_t code_point) { return {code_point, is_latin(code_point)}; }

bool word_gap(TextEdge left, TextEdge right) {
  return (left.latin && is_word_character(right.code_point)) ||
         (right.latin && is_word_character(left.code_point));
}

void SpacedText::append(std::string_view piece, bool space_before, bool space_after) {
  if (piece.empty()) return;
  if (spacing.enabled && word_gap(spacing.edge, first_edge(piece, space_before))) text += ' ';
  text += piece;
  spacing.edge = last_edge(piece, space_after);
}

void SpacedText::append_as_typed(std::string_view piece) {
  if (piece.empty()) return;
  text += piece;
  // An unmarked edge without a character keeps the next piece from getting a space.
  spacing.edge = {};
}

}  // namespace mivora
