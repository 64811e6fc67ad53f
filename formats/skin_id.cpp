#include "formats/skin_id.h"

#include <algorithm>
#include <string>

namespace mivora {
namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_lower_or_digit(char c) { return (c >= 'a' && c <= 'z') || is_digit(c); }

}  // namespace

bool device_name(std::string_view text) {
  std::string name(text.substr(0, text.find('.')));
  for (char& c : name) {
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  }
  if (name == "CON" || name == "PRN" || name == "AUX" || name == "NUL") return true;
  return name.size() == 4 && (name.starts_with("COM") || name.starts_with("LPT")) &&
         is_digit(name[3]);
}

bool valid_skin_id(std::string_view id) {
  return !id.empty() && id.size() <= 64 && is_lower_or_digit(id.front()) && id.back() != '.' &&
         std::all_of(
             id.begin(), id.end(),
             [](char c) { return is_lower_or_digit(c) || c == '-' || c == '.' || c == '_'; }) &&
         !device_name(id);
}

}  // namespace mivora
