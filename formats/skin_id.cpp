/*
 * Decides whether a text can name a folder, first by length and characters, then by comparing the
 * part before its first dot with the reserved device names.
 */
#include "formats/skin_id.h"

#include <algorithm>
#include <string>

#include "platform/ascii.h"

namespace mivora {
namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_lower_or_digit(char c) { return (c >= 'a' && c <= 'z') || is_digit(c); }

}  // namespace

bool device_name(std::string_view text) {
  const std::string name =
      kolva::platform::ascii_lower(std::string(text.substr(0, text.find('.'))));
  if (name == "con" || name == "prn" || name == "aux" || name == "nul") return true;
  // The size test lets "com10" through, while "lpt0" is caught.
  return name.size() == 4 && (name.starts_with("com") || name.starts_with("lpt")) &&
         is_digit(name[3]);
}

bool valid_skin_id(std::string_view id) {
  // The empty test must stay first, since front() and back() need at least one character.
  return !id.empty() && id.size() <= 64 && is_lower_or_digit(id.front()) && id.back() != '.' &&
         std::all_of(
             id.begin(), id.end(),
             [](char c) { return is_lower_or_digit(c) || c == '-' || c == '.' || c == '_'; }) &&
         !device_name(id);
}

}  // namespace mivora
