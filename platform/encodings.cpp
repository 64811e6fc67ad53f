/*
 * Converts text by way of single code points: from_utf8 and from_utf16 decode and check, and the
 * append overload for the output type encodes. The strict and the plain functions share these
 * loops and differ in one flag, which decides whether a fault ends the conversion or leaves a
 * replacement. GBK goes through the system's converter in runs, interrupted for the characters
 * that are mapped here by arithmetic. No state outlives a call.
 */
#include "platform/encodings.h"

#include <iconv.h>

#include <cstdint>

namespace kolva::platform {
namespace {

constexpr char32_t kReplacement = 0xFFFD;

bool is_surrogate(char32_t c) { return c >= 0xD800 && c <= 0xDFFF; }
bool is_scalar(char32_t c) { return c <= 0x10FFFF && !is_surrogate(c); }

// The append overloads have to stand above the templates that call them. Their arguments belong to
// no type of this namespace, so one declared further down would not be found.
void append(std::wstring* out, char32_t c) { out->push_back(static_cast<wchar_t>(c)); }

void append(std::u16string* out, char32_t c) {
  if (c < 0x10000) {
    out->push_back(static_cast<char16_t>(c));
  } else {
    // U+1F600 less 0x10000 is 0xF600: its upper ten bits, 0x3D, give D83D and its lower ten,
    // 0x200, give DE00. The lower half needs no subtraction because 0x10000 has no bits there.
    out->push_back(static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10)));
    out->push_back(static_cast<char16_t>(0xDC00 + (c & 0x3FF)));
  }
}

// Expects a scalar value; append_utf8 checks for callers that cannot promise one. The longer forms
// write their upper bytes and then share the last steps: U+4F60 gives E4, then BD, then A0.
void append(std::string* out, char32_t c) {
  if (c < 0x80) {
    out->push_back(static_cast<char>(c));
    return;
  }
  if (c < 0x800) {
    out->push_back(static_cast<char>(0xC0 | (c >> 6)));
  } else {
    if (c < 0x10000) {
      out->push_back(static_cast<char>(0xE0 | (c >> 12)));
    } else {
      out->push_back(static_cast<char>(0xF0 | (c >> 18)));
      out->push_back(static_cast<char>(0x80 | ((c >> 12) & 0x3F)));
    }
    out->push_back(static_cast<char>(0x80 | ((c >> 6) & 0x3F)));
  }
  out->push_back(static_cast<char>(0x80 | (c & 0x3F)));
}

// What may follow a lead byte: the number of bytes after it, and the range of
// the first of them, which rules out overlong forms, surrogates and values
// beyond U+10FFFF.
struct Sequence {
  // 0 marks a byte that cannot begin a character of several bytes.
  int more;
  uint8_t low;
  uint8_t high;
};

// For bytes from 0x80 up. ED stops at 9F because ED A0 would begin U+D800, and F4 stops at 8F
// because F4 90 would begin U+110000.
Sequence sequence_of(uint8_t lead) {
  if (lead < 0xC2 || lead > 0xF4) return {0, 0, 0};
  if (lead < 0xE0) return {1, 0x80, 0xBF};
  if (lead < 0xF0) {
    return {2, static_cast<uint8_t>(lead == 0xE0 ? 0xA0 : 0x80),
            static_cast<uint8_t>(lead == 0xED ? 0x9F : 0xBF)};
  }
  return {3, static_cast<uint8_t>(lead == 0xF0 ? 0x90 : 0x80),
          static_cast<uint8_t>(lead == 0xF4 ? 0x8F : 0xBF)};
}

template <typename Text>
bool from_utf8(std::string_view text, bool strict, Text* out) {
  out->clear();
  // Enough for UTF-16 and wide output alike, since no byte yields more than one unit: four bytes
  // make two UTF-16 units at most.
  out->reserve(text.size());
  size_t i = 0;
  while (i < text.size()) {
    const auto lead = static_cast<uint8_t>(text[i++]);
    if (lead < 0x80) {
      append(out, lead);
      continue;
    }
    auto [more, low, high] = sequence_of(lead);
    bool whole = more > 0;
    // Keeps the payload of the lead byte: five bits when one byte follows, four for two, three for
    // three.
    char32_t c = lead & (0x3F >> more);
    for (; more > 0; --more) {
      // Past the end this is 0, below every lower bound, so a cut-off character takes the same
      // path as a wrong byte.
      const uint8_t next = i < text.size() ? static_cast<uint8_t>(text[i]) : 0;
      if (next < low || next > high) {
        whole = false;
        // The offending byte is not consumed and is read again as a possible lead: E4 41 gives
        // U+FFFD and then "A".
        break;
      }
      c = (c << 6) | (next & 0x3F);
      // Only the first byte after the lead has a special range.
      low = 0x80;
      high = 0xBF;
      ++i;
    }
    if (!whole && strict) {
      out->clear();
      return false;
    }
    append(out, whole ? c : kReplacement);
  }
  return true;
}

template <typename Text>
bool from_utf16(std::u16string_view text, bool strict, Text* out) {
  out->clear();
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t c = text[i];
    if (is_surrogate(c)) {
      const char32_t next = i + 1 < text.size() ? text[i + 1] : 0;
      // A high surrogate counts only with a low one right after it: D83D DE00 gives 0x10000 +
      // 0xF400 + 0x200 = U+1F600. Otherwise just this unit is replaced, and the next one is
      // examined by itself.
      if (c < 0xDC00 && next >= 0xDC00 && next <= 0xDFFF) {
        c = 0x10000 + ((c - 0xD800) << 10) + (next - 0xDC00);
        ++i;
      } else if (strict) {
        out->clear();
        return false;
      } else {
        c = kReplacement;
      }
    }
    append(out, c);
  }
  return true;
}

// The system's converter from one encoding to UTF-8. It refuses what it cannot
// convert.
class Converter {
 public:
  explicit Converter(const char* encoding) : handle_(::iconv_open("UTF-8", encoding)) {}
  ~Converter() {
    if (valid()) ::iconv_close(handle_);
  }
  Converter(const Converter&) = delete;
  Converter& operator=(const Converter&) = delete;

  // Appends the converted bytes; nothing when it fails.
  bool append_to(std::string* out, std::string_view bytes) {
    // Comes before the check of the handle, so empty text succeeds even when the system does not
    // know the encoding.
    if (bytes.empty()) return true;
    if (!valid()) return false;
    ::iconv(handle_, nullptr, nullptr, nullptr, nullptr);

    // No character of these encodings takes more than three bytes of UTF-8 for
    // each byte it has.
    const size_t before = out->size();
    out->resize(before + bytes.size() * 3);
    // iconv asks for a pointer to non-const but does not write to the input.
    char* in = const_cast<char*>(bytes.data());
    size_t in_left = bytes.size();
    char* to = out->data() + before;
    size_t to_left = out->size() - before;
    const bool done =
        ::iconv(handle_, &in, &in_left, &to, &to_left) != static_cast<size_t>(-1) && in_left == 0;
    // Cuts off the unused room, or on failure everything written by this call, so that text
    // already in `out` survives. append_gbk_run needs this to try again piece by piece.
    out->resize(done ? out->size() - to_left : before);
    return done;
  }

 private:
  bool valid() const { return handle_ != reinterpret_cast<iconv_t>(-1); }

  iconv_t handle_;
};

bool is_gbk_lead(uint8_t byte) { return byte >= 0x81 && byte <= 0xFE; }
bool is_gbk_trail(uint8_t byte) { return byte >= 0x40 && byte <= 0xFE && byte != 0x7F; }

// The private-use code point of a character in one of the three areas that GBK
// leaves to its users, else 0. The system's converter refuses them.
char32_t gbk_user_defined(uint8_t lead, uint8_t trail) {
  if (lead >= 0xAA && lead <= 0xAF && trail >= 0xA1) {
    return 0xE000 + (lead - 0xAA) * 94 + (trail - 0xA1);
  }
  if (lead >= 0xF8 && trail >= 0xA1) return 0xE234 + (lead - 0xF8) * 94 + (trail - 0xA1);
  if (lead >= 0xA1 && lead <= 0xA7 && trail <= 0xA0) {
    return 0xE4C6 + (lead - 0xA1) * 96 + (trail - 0x40) - (trail > 0x7F ? 1 : 0);
  }
  return 0;
}

// Converts the run in one call and goes through it character by character only if that fails. A
// bad byte costs one "?" and nothing around it: C4 E3 FF BA C3 keeps both characters beside the
// FF.
bool append_gbk_run(Converter* converter, std::string_view run, bool strict, std::string* out) {
  if (converter->append_to(out, run)) return true;
  if (strict) return false;
  while (!run.empty()) {
    const auto lead = static_cast<uint8_t>(run[0]);
    const bool pair = run.size() > 1 && is_gbk_lead(lead) && is_gbk_trail(run[1]);
    const std::string_view unit = run.substr(0, pair ? 2 : 1);
    if (!converter->append_to(out, unit)) out->push_back('?');
    run.remove_prefix(unit.size());
  }
  return true;
}

bool decode_cp936(std::string_view bytes, bool strict, std::string* out) {
  out->clear();
  Converter converter("GBK");
  // The bytes from `run` up to `at` have been looked at but not yet converted.
  size_t run = 0;
  size_t at = 0;
  const auto flush_run = [&] {
    return append_gbk_run(&converter, bytes.substr(run, at - run), strict, out);
  };
  while (at < bytes.size()) {
    const auto lead = static_cast<uint8_t>(bytes[at]);
    // 0 at the end of the text, which is no trail byte, so `at` never passes the end.
    const uint8_t trail = at + 1 < bytes.size() ? static_cast<uint8_t>(bytes[at + 1]) : 0;
    const bool pair = is_gbk_lead(lead) && is_gbk_trail(trail);
    const char32_t own = lead == 0x80 ? U'€' : pair ? gbk_user_defined(lead, trail) : 0;
    const size_t length = pair ? 2 : 1;
    if (own == 0) {
      at += length;
      continue;
    }
    // What was gathered must go out before the character mapped here, or the order would change.
    // Only a strict conversion can fail at this point, and `at` is then short of the end, which
    // leads to the failure below.
    if (!flush_run()) break;
    append(out, own);
    at += length;
    run = at;
  }
  if (at == bytes.size() && flush_run()) return true;
  out->clear();
  return false;
}

}  // namespace

std::u16string utf8_to_utf16(std::string_view text) {
  std::u16string out;
  from_utf8(text, false, &out);
  return out;
}

bool utf8_to_utf16_strict(std::string_view text, std::u16string* out) {
  return from_utf8(text, true, out);
}

std::wstring utf8_to_wide(std::string_view text) {
  std::wstring out;
  from_utf8(text, false, &out);
  return out;
}

bool utf8_to_wide_strict(std::string_view text, std::wstring* out) {
  return from_utf8(text, true, out);
}

std::string utf16_to_utf8(std::u16string_view text) {
  std::string out;
  // Three bytes a unit suffice: a surrogate pair takes four bytes for its two units.
  out.reserve(text.size() * 3);
  from_utf16(text, false, &out);
  return out;
}

bool utf16_to_utf8_strict(std::u16string_view text, std::string* out) {
  return from_utf16(text, true, out);
}

std::string wide_to_utf8(std::wstring_view text) {
  std::string out;
  out.reserve(text.size() * 3);
  for (const wchar_t c : text) append_utf8(&out, static_cast<char32_t>(c));
  return out;
}

std::wstring utf16_to_wide(std::u16string_view text) {
  std::wstring out;
  from_utf16(text, false, &out);
  return out;
}

std::u16string wide_to_utf16(std::wstring_view text) {
  std::u16string out;
  out.reserve(text.size());
  for (const wchar_t unit : text) {
    const auto c = static_cast<char32_t>(unit);
    // Surrogates in a wide string are not joined into a pair; each becomes U+FFFD.
    append(&out, is_scalar(c) ? c : kReplacement);
  }
  return out;
}

std::u16string utf16_from_bytes(const void* bytes, size_t count, bool big_endian) {
  const auto* from = static_cast<const uint8_t*>(bytes);
  std::u16string out(count / 2, u'\0');
  for (size_t i = 0; i < out.size(); ++i) {
    const int first = from[2 * i];
    const int second = from[2 * i + 1];
    // Built from single bytes, so neither the alignment of the buffer nor the byte order of the
    // machine matters: 60 4F in little-endian order gives 4F60.
    out[i] = static_cast<char16_t>(big_endian ? first << 8 | second : second << 8 | first);
  }
  return out;
}

std::string decode_gbk(std::string_view bytes) {
  std::string out;
  // The result needs no check, because without `strict` the conversion has no way to fail.
  decode_cp936(bytes, false, &out);
  return out;
}

bool decode_gbk_strict(std::string_view bytes, std::string* out) {
  return decode_cp936(bytes, true, out);
}

bool decode_gb18030_strict(std::string_view bytes, std::string* out) {
  out->clear();
  Converter converter("GB18030");
  // On failure `out` is cut back to the length it had before, which is 0 after the clear above.
  return converter.append_to(out, bytes);
}

void append_utf8(std::string* out, char32_t code_point) {
  append(out, is_scalar(code_point) ? code_point : kReplacement);
}

}  // namespace kolva::platform
