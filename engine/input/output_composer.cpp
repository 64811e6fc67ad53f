/*
 * Widens printable ASCII to full shape and swaps letter case for plain text under Caps Lock,
 * without keeping any state.
 */
#include "engine/input/output_composer.h"

#include <algorithm>

namespace mivora {

bool OutputComposer::intercept_key(const KeyEvent& key, const OutputOptions& options,
                                   std::string* text) {
  if (key.key_up || options.chinese || !options.full_shape || !is_digit_key(key.vk) ||
      key.modifiers & kShiftModifier) {
    return false;
  }
  *text = to_full_width(static_cast<char>(key.vk));
  return true;
}

std::string OutputComposer::to_full_width(char c) {
  if (c == ' ') return "\u3000";
  // '5' is 0x35 and becomes U+FF15, in UTF-8 EF BC 95. The space is handled above because its wide
  // form lies outside this range.
  const int code_point = c + 0xFEE0;
  return {static_cast<char>(0xEF), static_cast<char>(0x80 | (code_point >> 6 & 0x3F)),
          static_cast<char>(0x80 | (code_point & 0x3F))};
}

std::string OutputComposer::transform(const std::string& text, const OutputOptions& options,
                                      CommitSource source) {
  std::string result = text;
  if (source != CommitSource::plain || !options.caps_lock) return result;
  for (char& c : result) {
    // Bytes of multi-byte UTF-8 characters never match these ranges.
    if ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z')) c ^= 'a' ^ 'A';
  }
  return result;
}

}  // namespace mivora
