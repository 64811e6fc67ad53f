/*
 * Checks the repair of JSON lines and the folding of shown texts with small inputs at the borders
 * of each rule.
 */
#include "service/plugins/plugin_text.h"

#include <gtest/gtest.h>

namespace mivora::plugin {
namespace {

std::string cleaned(const std::string& line) {
  std::string out;
  // Turns a false result into a word, so that one comparison covers both outcomes.
  return clean_message(line, &out) ? out : "refused";
}

TEST(PluginText, MakesLinesStrict) {
  EXPECT_EQ(cleaned("[NaN,1e999,-Infinity,0.5,-2e3,\"NaN\\\"1e999\"]"),
            "[null,null,null,0.5,-2e3,\"NaN\\\"1e999\"]");
  // Has no exponent, so only its length of 402 characters less the brackets sends it to the check
  // for infinity.
  EXPECT_EQ(cleaned("[" + std::string(400, '9') + "]"), "[null]");
  // Depth is all that is judged; brackets left open pass.
  EXPECT_EQ(cleaned(std::string(64, '[')), std::string(64, '['));
  EXPECT_EQ(cleaned(std::string(65, '[')), "refused");
}

TEST(PluginText, RepairsBrokenCharacters) {
  struct {
    const char* line;
    const char* repaired;
    // What repair_utf8() returns, false for a line that was copied as it was.
    bool changed;
  } cases[] = {{"{\"a\":\"\xFF\"}", "{\"a\":\"\xEF\xBF\xBD\"}", true},
               {"\"\\uD800\"", "\"\\uFFFD\"", true},
               {"\"\\uD83D\\uDE00 \\\" 你\"", "\"\\uD83D\\uDE00 \\\" 你\"", false},
               {"\"\\\\uD800\"", "\"\\\\uD800\"", false}};
  for (const auto& [line, repaired, changed] : cases) {
    std::string out;
    EXPECT_EQ(repair_utf8(line, &out), changed) << line;
    EXPECT_EQ(out, repaired);
  }
}

TEST(PluginText, ShowsOnlyWhatCanBeSeen) {
  // Broken sequences become one U+FFFD each, and the letter behind them survives.
  struct {
    const char* text;
    const char* shown;
  } cases[] = {{"  a\tb\u200E c  ", "a b c"},    {"\u200B\u3000", ""},
               {"\x61\xE2\x82\x62", "a\uFFFDb"}, {"\x61\xC0\xAF\x62", "a\uFFFDb"},
               {"\x61\xE2\x82", "a\uFFFD"},      {"你好", "你好"}};
  for (const auto& [text, shown] : cases) EXPECT_EQ(fold_plugin_text(text), shown);
  EXPECT_FALSE(plain_text("a\u202Eb"));
  EXPECT_FALSE(plain_text("\u3000"));
  EXPECT_TRUE(plain_text("你 好"));
}

}  // namespace
}  // namespace mivora::plugin
