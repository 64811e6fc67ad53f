/*
 * Compares formatted messages with the text they must give, from widths and integer sizes to
 * strings, null and broken formats.
 */
#include "platform/debug_log.h"

#include <gtest/gtest.h>

namespace kolva::platform {
namespace {

TEST(DebugLog, FormatsLikeTheWidePrintfFamily) {
  const wchar_t* const nothing = nullptr;
  // 1.005 is stored slightly below its value and so rounds to 1.00; 0x110000 lies just past the
  // last code point and becomes U+FFFD.
  const struct {
    std::string text;
    const char* wanted;
  } cases[] = {
      {format_log(L"\u4F60 100%%"), "\u4F60 100%"},
      {format_log(L"[%5d|%-5d|%*d|%05d]", 42, 42, 4, 7, -3), "[   42|42   |   7|-0003]"},
      {format_log(L"%I64d %lld %I32u %zu", -1LL, -1LL, 7u, size_t{9}), "-1 -1 7 9"},
      {format_log(L"%.2f %x %hhu", 1.005, 255, 257), "1.00 ff 1"},
      {format_log(L"%s %.*s|%S %hs", L"\u4F60\u597D", 1, L"\u4F60\u597D", "S", "hs"),
       "\u4F60\u597D \u4F60|S hs"},
      {format_log(L"%c%C%c", 0x4E2D, 65, 0x110000), "\u4E2D\x41\uFFFD"},
      {format_log(L"%8s", nothing), "  (null)"},
      {format_log(L"a %y %d", 1), "a %y %d"},
      {format_log(L"a %-"), "a "},
  };
  for (const auto& c : cases) EXPECT_EQ(c.text, c.wanted);
}

}  // namespace
}  // namespace kolva::platform
