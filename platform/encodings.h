#pragma once

// Text in UTF-8, UTF-16, wide strings (one code point a unit), GBK and GB 18030.
//
// The plain forms never fail: what cannot be converted becomes U+FFFD, or "?"
// for a GBK unit. The strict forms answer false and leave `out` empty.

#include <cstddef>
#include <string>
#include <string_view>

namespace kolva::platform {

std::u16string utf8_to_utf16(std::string_view text);
bool utf8_to_utf16_strict(std::string_view text, std::u16string* out);
std::wstring utf8_to_wide(std::string_view text);
bool utf8_to_wide_strict(std::string_view text, std::wstring* out);

std::string utf16_to_utf8(std::u16string_view text);
bool utf16_to_utf8_strict(std::u16string_view text, std::string* out);
std::string wide_to_utf8(std::wstring_view text);
std::wstring utf16_to_wide(std::u16string_view text);
std::u16string wide_to_utf16(std::wstring_view text);

// An odd last byte is ignored; byte-order marks are the caller's business.
std::u16string utf16_from_bytes(const void* bytes, size_t count, bool big_endian);

std::string decode_gbk(std::string_view bytes);
bool decode_gbk_strict(std::string_view bytes, std::string* out);
bool decode_gb18030_strict(std::string_view bytes, std::string* out);

// Appends one code point as UTF-8; U+FFFD for a value that is not one.
void append_utf8(std::string* out, char32_t code_point);

}  // namespace kolva::platform
