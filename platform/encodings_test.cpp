/*
 * Checks the conversions against small tables of input, expected text and whether the strict form
 * accepts it. One row serves both forms, and the strict output starts as "old" to show that a
 * failure empties it. The last test compares how another reader of UTF-8 steps over broken text.
 */
#include "platform/encodings.h"

#include <gtest/gtest.h>

#include "platform/characters.h"

namespace kolva::platform {
namespace {

// The number of replacements shows how far the decoder moved. C0 and ED A0 fail at once, so each
// following byte earns its own mark, while E4 B8 is a valid beginning cut short and gives a single
// one.
TEST(Encodings, Utf8IsReadAsTheStandardSays) {
  const struct {
    const char* utf8;
    std::wstring wide;
    bool valid;
  } cases[] = {
      {"", L"", true},
      {"a\u4F60\U0001F600", L"a\u4F60\U0001F600", true},
      {"\xC0\x80", L"\uFFFD\uFFFD", false},
      {"\xED\xA0\x80", L"\uFFFD\uFFFD\uFFFD", false},
      {"\xE4\xB8", L"\uFFFD", false},
      {"\xE4\x41", L"\uFFFD\x41", false},
      {"\xF0\x9F\x98\x41", L"\uFFFD\x41", false},
      {"\xF4\x90\x80\x80", L"\uFFFD\uFFFD\uFFFD\uFFFD", false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(utf8_to_wide(c.utf8), c.wide);
    std::wstring strict = L"old";
    EXPECT_EQ(utf8_to_wide_strict(c.utf8, &strict), c.valid);
    EXPECT_EQ(strict, c.valid ? c.wide : L"");
  }
}

TEST(Encodings, Utf16PairsGoThereAndBack) {
  const std::u16string smile = {0xD83D, 0xDE00};
  EXPECT_EQ(utf8_to_utf16("\U0001F600"), smile);
  EXPECT_EQ(utf16_to_utf8(smile), "\U0001F600");
  EXPECT_EQ(utf16_to_wide(smile), L"\U0001F600");
  EXPECT_EQ(wide_to_utf16(L"\U0001F600"), smile);

  // A high surrogate before a letter and a low one at the end: each is replaced alone, and the
  // letter between them is kept.
  const std::u16string lone = {0xD83D, 0x41, 0xDC00};
  EXPECT_EQ(utf16_to_utf8(lone), "\uFFFD\x41\uFFFD");
  std::string out = "old";
  EXPECT_FALSE(utf16_to_utf8_strict(lone, &out));
  EXPECT_EQ(out, "");

  // One value beyond U+10FFFF and one surrogate, the two kinds that are no scalar value.
  const std::wstring no_characters = {static_cast<wchar_t>(0x110000), static_cast<wchar_t>(0xD800)};
  EXPECT_EQ(wide_to_utf8(no_characters), "\uFFFD\uFFFD");
  EXPECT_EQ(wide_to_utf16(no_characters), u"\uFFFD\uFFFD");

  // The count of 5 takes in the zero byte and a lone fifth byte, which must not show up in the
  // result.
  EXPECT_EQ(utf16_from_bytes("\x60\x4F\x41\x00!", 5, false), u"\u4F60\x41");
  EXPECT_EQ(utf16_from_bytes("\x4F\x60", 2, true), u"\u4F60");
}

// The rows touch the edges of the areas: AA A1 is the first character of the first area, FE FE the
// last of the second, A1 40 and A7 A0 the ends of the third. A1 80 lies just after the gap at 7F.
TEST(Encodings, GbkCoversTheUserDefinedAreas) {
  const struct {
    const char* gbk;
    const char* utf8;
    bool valid;
  } cases[] = {
      {"", "", true},
      {"\xC4\xE3", "\u4F60", true},
      {"a\x80\xC4\xE3", "a\u20AC\u4F60", true},
      {"\xAA\xA1", "\uE000", true},
      {"\xFE\xFE", "\uE4C5", true},
      {"\xA1\x40", "\uE4C6", true},
      {"\xA1\x80", "\uE505", true},
      {"\xA7\xA0", "\uE765", true},
      {"\x81", "?", false},
      {"\xC4\xE3\xFF\xBA\xC3", "\u4F60?\u597D", false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(decode_gbk(c.gbk), c.utf8);
    std::string strict = "old";
    EXPECT_EQ(decode_gbk_strict(c.gbk, &strict), c.valid) << c.utf8;
    EXPECT_EQ(strict, c.valid ? c.utf8 : "");
  }
}

TEST(Encodings, Gb18030HasFourByteCharacters) {
  std::string out;
  EXPECT_TRUE(decode_gb18030_strict("\xC4\xE3\x94\x39\xFC\x36", &out));
  EXPECT_EQ(out, "\u4F60\U0001F600");
  // `out` still holds the text of the call before, so the check that follows proves that it was
  // emptied.
  EXPECT_FALSE(decode_gb18030_strict("\xC4\xE3\x80", &out));
  EXPECT_EQ(out, "");
}

TEST(Characters, InvalidTextMovesByOneByte) {
  const std::string text = "\u4F60\xE4\xB8";
  size_t pos = 0;
  EXPECT_EQ(mivora::utf8_code_point_at(text, &pos), U'\u4F60');
  EXPECT_EQ(pos, 3u);
  // Moves past E4 alone, whereas utf8_to_wide covers E4 B8 with one replacement.
  EXPECT_EQ(mivora::utf8_code_point_at(text, &pos), 0xFFFDu);
  EXPECT_EQ(pos, 4u);
}

}  // namespace
}  // namespace kolva::platform
