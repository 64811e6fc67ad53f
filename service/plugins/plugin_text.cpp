/*
 * Checks and rewrites text from plugins, both the JSON lines they send and the texts shown to a
 * user. clean_message() and repair_utf8() each walk a line once and keep track of whether they are
 * inside a JSON string, since the same characters mean something else there. fold_plugin_text()
 * and plain_text() decode with next_shown() and judge each character by the two range tables. No
 * state is kept between calls apart from one locale.
 */
#include "service/plugins/plugin_text.h"

#include <locale.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <iterator>

#include "platform/encodings.h"

namespace mivora::plugin {
namespace {

constexpr int kDeepest = 64;
// The largest number of 308 digits is just below 1e308, and a double reaches about 1.79e308, so a
// number this short without an exponent always fits.
constexpr size_t kSafeDigits = 308;
constexpr std::string_view kReplacement = "\xEF\xBF\xBD";

// Both ends belong to the range.
struct Range {
  char32_t first;
  char32_t last;
};
// Characters that plain_text() rejects and fold_plugin_text() drops. The folding looks for blanks
// first, so tab, newline, U+2028 and U+2029 become a space there instead.
constexpr Range kRefused[] = {{0x0000, 0x001F}, {0x007F, 0x009F}, {0x061C, 0x061C},
                              {0x200E, 0x200F}, {0x2028, 0x202E}, {0x2066, 0x2069}};
// These do not count as something visible, but folding keeps those that are not refused as well.
// U+200D, for example, stays, so joined emoji hold together.
constexpr Range kInvisible[] = {
    {0x0020, 0x0020}, {0x00A0, 0x00A0},  {0x00AD, 0x00AD}, {0x034F, 0x034F}, {0x115F, 0x1160},
    {0x17B4, 0x17B5}, {0x180E, 0x180E},  {0x2000, 0x200F}, {0x202F, 0x202F}, {0x205F, 0x206F},
    {0x3000, 0x3000}, {0x3164, 0x3164},  {0xFE00, 0xFE0F}, {0xFEFF, 0xFEFF}, {0xFFA0, 0xFFA0},
    {0xFFF9, 0xFFFB}, {0xE0000, 0xE01EF}};

template <size_t N>
bool is_in(const Range (&ranges)[N], char32_t c) {
  return std::any_of(std::begin(ranges), std::end(ranges),
                     [c](const Range& range) { return c >= range.first && c <= range.last; });
}

bool is_digit(char c) { return c >= '0' && c <= '9'; }

size_t digits_end(std::string_view text, size_t pos) {
  while (pos < text.size() && is_digit(text[pos])) ++pos;
  return pos;
}

// The end of the number that starts at `pos`, or `pos` when none does.
size_t number_end(std::string_view text, size_t pos) {
  const size_t digits = pos + (text[pos] == '-' ? 1 : 0);
  size_t end = digits_end(text, digits);
  // A lone minus is no number.
  if (end == digits) return pos;
  if (end < text.size() && text[end] == '.') end = digits_end(text, end + 1);
  if (end < text.size() && (text[end] | 0x20) == 'e') {
    size_t exponent = end + 1;
    if (exponent < text.size() && (text[exponent] == '+' || text[exponent] == '-')) ++exponent;
    // An exponent without digits is not taken: "1e+" ends behind the 1, while "-2e3" is taken
    // whole.
    if (const size_t after = digits_end(text, exponent); after > exponent) end = after;
  }
  return end;
}

bool is_too_large(const std::string& number) {
  if (number.size() <= kSafeDigits && number.find_first_of("eE") == std::string::npos) return false;
  // Made once and kept. The "C" locale makes the point the decimal sign whatever locale the
  // process has set.
  static const locale_t plain = ::newlocale(LC_ALL_MASK, "C", nullptr);
  // Only overflow counts: 1e999 becomes infinity, while a tiny 1e-999 becomes zero and stays as it
  // was written.
  return std::isinf(::strtod_l(number.c_str(), nullptr, plain));
}

// Of the well-formed character at `pos`; 0 when there is none.
size_t character_length(std::string_view text, size_t pos) {
  const auto byte = [&](size_t i) {
    // Beyond the end this gives 0, which is no continuation byte, so a character cut off by the
    // end fails below without checks of its own.
    return pos + i < text.size() ? static_cast<unsigned char>(text[pos + i]) : 0;
  };
  const auto follows = [&](size_t i) { return (byte(i) & 0xC0) == 0x80; };
  const unsigned lead = byte(0);
  const unsigned second = byte(1);
  if (lead < 0x80) return 1;
  // C0 and C1 could only begin longer forms of ASCII characters, which UTF-8 forbids.
  if (lead >= 0xC2 && lead <= 0xDF) return follows(1) ? 2 : 0;
  if (lead >= 0xE0 && lead <= 0xEF) {
    // After E0 a smaller second byte would be an overlong form; after ED a larger one would be a
    // surrogate, U+D800 to U+DFFF.
    const bool possible = (lead != 0xE0 || second >= 0xA0) && (lead != 0xED || second <= 0x9F);
    return possible && follows(1) && follows(2) ? 3 : 0;
  }
  if (lead >= 0xF0 && lead <= 0xF4) {
    // The same for four bytes: F0 must reach U+10000 and F4 must not pass U+10FFFF.
    const bool possible = (lead != 0xF0 || second >= 0x90) && (lead != 0xF4 || second <= 0x8F);
    return possible && follows(1) && follows(2) && follows(3) ? 4 : 0;
  }
  return 0;
}

// The four digits behind "\u" at `pos`, or a value above all of them.
uint32_t escaped_unit(std::string_view text, size_t pos) {
  constexpr uint32_t kNone = ~0U;
  // The position may lie beyond the end, as when repair_utf8() looks for a second escape; the
  // length is tested before any byte is read.
  if (pos + 6 > text.size() || text[pos] != '\\' || text[pos + 1] != 'u') return kNone;
  uint32_t value = 0;
  for (const char c : text.substr(pos + 2, 4)) {
    // Setting this bit turns A to F into lower case, so both spellings share one branch.
    const char letter = static_cast<char>(c | 0x20);
    if (!is_digit(c) && (letter < 'a' || letter > 'f')) return kNone;
    value = value * 16 + static_cast<uint32_t>(is_digit(c) ? c - '0' : letter - 'a' + 10);
  }
  return value;
}

// Decodes for display: a broken character is one U+FFFD with all of its bytes.
char32_t next_shown(std::string_view text, size_t* pos) {
  const auto follows = [&](size_t i) {
    return i < text.size() && (static_cast<unsigned char>(text[i]) & 0xC0) == 0x80;
  };
  const auto lead = static_cast<unsigned char>(text[(*pos)++]);
  if (lead < 0x80) return lead;
  const size_t wanted = lead >= 0xC2 && lead <= 0xDF   ? 1
                        : lead >= 0xE0 && lead <= 0xEF ? 2
                        : lead >= 0xF0 && lead <= 0xF4 ? 3
                                                       : 0;
  // A byte that cannot lead takes the continuation bytes behind it along: C0 AF is shown as one
  // U+FFFD, not two.
  if (wanted == 0) {
    while (follows(*pos)) ++*pos;
    return 0xFFFD;
  }
  // Keeps the bits of the lead byte that carry the value: five, four or three for one, two or
  // three bytes to follow.
  char32_t value = lead & (0x3F >> wanted);
  for (size_t i = 0; i < wanted; ++i) {
    // The byte that breaks the character is not consumed. E2 82 62 gives U+FFFD, and the next call
    // returns "b".
    if (!follows(*pos)) return 0xFFFD;
    value = value << 6 | (static_cast<unsigned char>(text[(*pos)++]) & 0x3F);
  }
  // The least value for each count of following bytes; anything smaller is an overlong form.
  constexpr char32_t kLeast[] = {0, 0x80, 0x800, 0x10000};
  const bool possible =
      value >= kLeast[wanted] && value <= 0x10FFFF && (value < 0xD800 || value > 0xDFFF);
  return possible ? value : 0xFFFD;
}

}  // namespace

bool clean_message(std::string_view line, std::string* out) {
  // The output is emptied before the line is read, so `line` must not be a view of it.
  out->clear();
  out->reserve(line.size());
  int depth = 0;
  bool in_text = false;
  for (size_t i = 0; i < line.size();) {
    const char c = line[i];
    size_t length = 1;
    std::string_view instead;
    if (in_text) {
      // An escape is copied as a pair, so that \" does not end the text.
      if (c == '\\' && i + 1 < line.size()) length = 2;
      if (c == '"') in_text = false;
    } else if (c == '"') {
      in_text = true;
    } else if (c == '[' || c == '{') {
      if (++depth > kDeepest) return false;
    } else if (c == ']' || c == '}') {
      --depth;
    } else if (is_digit(c) || c == '-' || c == 'N' || c == 'I') {
      // Tried before numbers, because "-Infinity" begins with a minus like a number does.
      for (const std::string_view word : {"NaN", "Infinity", "-Infinity"}) {
        if (line.substr(i, word.size()) == word) {
          length = word.size();
          instead = "null";
        }
      }
      if (const size_t end = number_end(line, i); instead.empty() && end > i) {
        length = end - i;
        if (is_too_large(std::string(line.substr(i, length)))) instead = "null";
      }
    }
    out->append(instead.empty() ? line.substr(i, length) : instead);
    i += length;
  }
  return true;
}

bool repair_utf8(std::string_view line, std::string* out) {
  out->clear();
  bool in_text = false;
  bool changed = false;
  for (size_t i = 0; i < line.size();) {
    size_t length = character_length(line, i);
    if (length == 0) {
      out->append(kReplacement);
      changed = true;
      // Moves on by one byte only, so each broken byte gets its own U+FFFD, unlike in
      // next_shown().
      ++i;
      continue;
    }
    if (line[i] == '"') in_text = !in_text;
    if (in_text && line[i] == '\\') {
      const uint32_t unit = escaped_unit(line, i);
      const uint32_t next = escaped_unit(line, i + 6);
      if (unit >= 0xD800 && unit <= 0xDBFF && next >= 0xDC00 && next <= 0xDFFF) {
        length = 12;
      } else if (unit >= 0xD800 && unit <= 0xDFFF) {
        out->append("\\uFFFD");
        changed = true;
        i += 6;
        continue;
      } else if (i + 1 < line.size() && static_cast<unsigned char>(line[i + 1]) < 0x80) {
        length = 2;
      }
    }
    out->append(line.substr(i, length));
    i += length;
  }
  return changed;
}

std::string fold_plugin_text(std::string_view text) {
  std::string folded;
  bool blank = false;
  bool visible = false;
  for (size_t i = 0; i < text.size();) {
    const char32_t c = next_shown(text, &i);
    if (c < 0x21 || c == 0x2028 || c == 0x2029) {
      // Only remembered here and written before the next kept character, so blanks at both ends
      // vanish and a run becomes one space.
      blank = !folded.empty();
    } else if (!refused_char(c)) {
      if (blank) folded += ' ';
      blank = false;
      kolva::platform::append_utf8(&folded, c);
      visible = visible || !invisible_char(c);
    }
  }
  return visible ? folded : "";
}

bool plain_text(std::string_view text) {
  bool visible = false;
  for (size_t i = 0; i < text.size();) {
    const char32_t c = next_shown(text, &i);
    if (refused_char(c)) return false;
    visible = visible || !invisible_char(c);
  }
  return visible;
}

bool refused_char(char32_t c) { return is_in(kRefused, c); }
bool invisible_char(char32_t c) { return is_in(kInvisible, c); }

}  // namespace mivora::plugin
