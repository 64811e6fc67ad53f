/*
 * Decodes one three-byte UTF-8 character and looks it up in a sorted table of 16-bit code points.
 */
#include "engine/candidates/common_characters.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace mivora {
namespace {

constexpr uint16_t kCommonCharacters[] = {
#include "engine/candidates/common_characters.inc"
};
static_assert(std::size(kCommonCharacters) == 3500);

bool continues(unsigned char byte) { return (byte & 0xC0) == 0x80; }

}  // namespace

bool is_common_character(std::string_view text) {
  if (text.size() != 3) return false;
  const auto first = static_cast<unsigned char>(text[0]);
  const auto second = static_cast<unsigned char>(text[1]);
  const auto third = static_cast<unsigned char>(text[2]);
  if ((first & 0xF0) != 0xE0 || !continues(second) || !continues(third)) return false;
  // 4 + 6 + 6 bits just fit: E4 B8 80 gives 0x4000 | 0xE00 | 0 = 0x4E00, 一.
  const auto code_point =
      static_cast<uint16_t>((first & 0x0F) << 12 | (second & 0x3F) << 6 | (third & 0x3F));
  // Needs the included table in ascending order; an entry out of place could be missed.
  return std::binary_search(std::begin(kCommonCharacters), std::end(kCommonCharacters), code_point);
}

std::span<const uint16_t> common_characters() { return kCommonCharacters; }

}  // namespace mivora
