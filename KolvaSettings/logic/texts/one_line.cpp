/*
 * Makes text of any shape fit a single row, and can cut it to a number of visible characters.
 * Breaks and blanks are told apart in UTF-16, where each is a single unit; the cut is made on the
 * UTF-8 result.
 */
#include "KolvaSettings/logic/texts/one_line.h"

#include <utility>

#include "platform/encodings.h"
#include "platform/graphemes.h"

namespace kolva::settings {
namespace {

bool breaksLine(char16_t c) {
  return (c >= 0x0A && c <= 0x0D) || c == 0x85 || c == 0x2028 || c == 0x2029;
}

bool isSpace(char16_t c) {
  return c == ' ' || c == '\t' || c == 0xA0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200A) ||
         c == 0x202F || c == 0x205F || c == 0x3000;
}

}  // namespace

std::string oneLine(std::string_view text) {
  std::u16string line;
  bool isBroken = false;
  for (const char16_t c : platform::utf8_to_utf16(text)) {
    if (breaksLine(c)) {
      isBroken = true;
      continue;
    }
    // A run of breaks, such as CR LF, gives one blank, and only between characters: "\na\r\nb\n"
    // becomes "a b".
    if (std::exchange(isBroken, false) && !line.empty()) line += u' ';
    line += c;
  }
  while (!line.empty() && isSpace(line.back())) line.pop_back();
  size_t start = 0;
  while (start < line.size() && isSpace(line[start])) ++start;
  return platform::utf16_to_utf8(line.substr(start));
}

std::string oneLine(std::string_view text, size_t most) {
  std::string line = oneLine(text);
  if (line.size() <= most) return line;
  const auto characters = platform::graphemes(line);
  if (characters.size() <= most) return line;
  // The graphemes point into `line`, so the distance to the first one left out is the byte length
  // to keep: "abcd" with 2 gives "ab…".
  return line.substr(0, static_cast<size_t>(characters[most].data() - line.data())) + "…";
}

}  // namespace kolva::settings
