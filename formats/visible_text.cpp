/*
 * Walks through text one UTF-8 character at a time, either to drop invisible characters or to
 * count. Both public functions advance by the length that character_at reports, which is at least
 * 1, so malformed input cannot stall them.
 */
#include "formats/visible_text.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace mivora {
namespace {

struct Character {
  size_t length;
  int32_t value;  // -1 for a byte that is not UTF-8
};

// Takes overlong forms for what they stand for, so that none hides a control.
Character character_at(std::string_view text, size_t pos) {
  const auto byte = [&](size_t i) { return static_cast<unsigned char>(text[i]); };
  const unsigned char lead = byte(pos);
  if (lead < 0x80) return {1, lead};
  // The lead's high bits give the length: 110 means two bytes, 1110 three, 11110 four. Stray
  // continuation bytes get 1 and are turned down on the next line.
  const size_t length = lead >> 5 == 0x6 ? 2 : lead >> 4 == 0xE ? 3 : lead >> 3 == 0x1E ? 4 : 1;
  if (length == 1 || length > text.size() - pos) return {1, -1};
  // Keeps the lead's payload bits: for length 3 the mask is 0x0F, so 0xE5 gives 5.
  int32_t value = lead & (0x7F >> length);
  for (size_t i = pos + 1; i < pos + length; ++i) {
    // Only the lead is given up, so the byte that broke the sequence is read afresh as a possible
    // lead.
    if (byte(i) >> 6 != 0x2) return {1, -1};
    value = value << 6 | (byte(i) & 0x3F);
  }
  return {length, value};
}

struct Range {
  int32_t first;
  int32_t last;
};

// The control and format characters of Unicode 15.
constexpr Range kInvisible[] = {
    {0x0000, 0x001F},   {0x007F, 0x009F},   {0x00AD, 0x00AD},   {0x0600, 0x0605},
    {0x061C, 0x061C},   {0x06DD, 0x06DD},   {0x070F, 0x070F},   {0x0890, 0x0891},
    {0x08E2, 0x08E2},   {0x180E, 0x180E},   {0x200B, 0x200F},   {0x202A, 0x202E},
    {0x2060, 0x2064},   {0x2066, 0x206F},   {0xFEFF, 0xFEFF},   {0xFFF9, 0xFFFB},
    {0x110BD, 0x110BD}, {0x110CD, 0x110CD}, {0x13430, 0x1343F}, {0x1BCA0, 0x1BCA3},
    {0x1D173, 0x1D17A}, {0xE0001, 0xE0001}, {0xE0020, 0xE007F},
};

bool is_invisible(int32_t value) {
  return std::any_of(std::begin(kInvisible), std::end(kInvisible), [&](const Range& range) {
    return value >= range.first && value <= range.last;
  });
}

}  // namespace

std::string strip_invisible_characters(std::string_view text) {
  std::string out;
  for (size_t pos = 0; pos < text.size();) {
    const Character c = character_at(text, pos);
    // Undecodable bytes have the value -1, below all the ranges, and so are kept.
    if (!is_invisible(c.value)) out.append(text.substr(pos, c.length));
    pos += c.length;
  }
  return out;
}

size_t utf8_length(std::string_view text) {
  size_t count = 0;
  for (size_t pos = 0; pos < text.size(); ++count) pos += character_at(text, pos).length;
  return count;
}

}  // namespace mivora
