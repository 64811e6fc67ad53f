/*
 * Walks through text one character at a time, and every function that counts or cuts characters
 * takes its step from character_at(), so they agree on damaged text too.
 */
#include "vexa/utf8.h"

#include <algorithm>

namespace vexa {
namespace {

// Gives at least 1 and never more than what is left, so the loops below end and stay inside the
// text. `pos` must lie before the end.
size_t character_at(std::string_view text, size_t pos) {
  const auto byte = static_cast<unsigned char>(text[pos]);
  const size_t length = byte >= 0xF8   ? 1
                        : byte >= 0xF0 ? 4
                        : byte >= 0xE0 ? 3
                        : byte >= 0xC0 ? 2
                                       : 1;
  if (length > text.size() - pos) return 1;
  for (size_t i = 1; i < length; ++i) {
    if ((static_cast<unsigned char>(text[pos + i]) & 0xC0) != 0x80) return 1;
  }
  return length;
}

}  // namespace

std::vector<std::string> utf8_chars(std::string_view text) {
  std::vector<std::string> characters;
  for (size_t pos = 0; pos < text.size(); pos += characters.back().size()) {
    characters.emplace_back(text.substr(pos, character_at(text, pos)));
  }
  return characters;
}

size_t utf8_length(std::string_view text) {
  size_t count = 0;
  for (size_t pos = 0; pos < text.size(); pos += character_at(text, pos)) ++count;
  return count;
}

std::string utf8_tail(std::string_view text, size_t count) {
  size_t skipped = utf8_length(text);
  // Of 5 characters with `count` 2, 3 are skipped; a `count` above the length skips none.
  skipped -= std::min(skipped, count);
  size_t pos = 0;
  for (; skipped > 0; --skipped) pos += character_at(text, pos);
  return std::string(text.substr(pos));
}

std::string replace_all(std::string text, std::string_view from, std::string_view to) {
  if (from.empty()) return text;
  // Going on behind the new text lets "a" become "aa" without an endless loop.
  for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size()) {
    text.replace(at, from.size(), to);
  }
  return text;
}

}  // namespace vexa
