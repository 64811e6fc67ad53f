/*
 * Classifies and measures UTF-8 text by looking at lead and continuation bytes, without any
 * locale.
 */
#include "platform/characters.h"

#include <algorithm>

namespace mivora {

bool is_han(char32_t c) {
  return (c >= 0x4E00 && c <= 0x9FFF) || (c >= 0x3400 && c <= 0x4DBF) || c == 0x3007 ||
         (c >= 0xF900 && c <= 0xFAFF) || (c >= 0x20000 && c <= 0x2FA1F) ||
         (c >= 0x30000 && c <= 0x323AF);
}

char32_t utf8_code_point_at(std::string_view text, size_t* pos) {
  constexpr char32_t kReplacement = 0xFFFD;
  // The least code point for each number of continuation bytes; anything lower is an overlong
  // form.
  constexpr char32_t kLeast[] = {0, 0x80, 0x800, 0x10000};
  // Moves by one byte at once, so each early return below leaves the position right behind the bad
  // byte.
  const size_t start = (*pos)++;
  const auto lead = static_cast<unsigned char>(text[start]);
  if (lead < 0x80) return lead;
  if (lead < 0xC0 || lead >= 0xF8) return kReplacement;
  const size_t more = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
  if (text.size() - start <= more) return kReplacement;

  // Keeps the payload bits of the lead byte. For E8 AF 8D the mask is 0x0F, and 8, 0x2F and 0x0D
  // join to U+8BCD.
  char32_t c = lead & (0x3F >> more);
  for (size_t i = 1; i <= more; ++i) {
    const auto next = static_cast<unsigned char>(text[start + i]);
    if ((next & 0xC0) != 0x80) return kReplacement;
    c = (c << 6) | (next & 0x3F);
  }
  if (c < kLeast[more] || c > 0x10FFFF || (c >= 0xD800 && c <= 0xDFFF)) return kReplacement;
  *pos = start + more + 1;
  return c;
}

std::string_view last_characters(std::string_view text, size_t count) {
  size_t start = text.size();
  while (start > 0 && count > 0) {
    // Continuation bytes don't count, so the loop stops on a lead byte.
    if ((text[--start] & 0xC0) != 0x80) --count;
  }
  return text.substr(start);
}

bool is_ascii_text(std::string_view text) {
  return std::none_of(text.begin(), text.end(), [](char c) { return c & 0x80; });
}

size_t utf16_length(std::string_view text) {
  size_t length = 0;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    // Four-byte characters lie above U+FFFF and need a surrogate pair.
    if ((byte & 0xC0) != 0x80) length += byte >= 0xF0 ? 2 : 1;
  }
  return length;
}

}  // namespace mivora
