/*
 * Checks which marks are replaced and where long text is cut, the last case being a character that
 * straddles the limit.
 */
#include "service/voice/voice_text.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

TEST(VoiceText, TakesTheMarksOfTheField) {
  struct Case {
    bool chinese;
    std::string text;
    std::string tidy;
  };
  const Case cases[] = {
      {false, "你好，世界。", "你好, 世界."},
      {false, " 一、二，  三！四？ ", " 一, 二, 三! 四?"},
      {false, "a, b; c：d；", "a, b; c: d;"},
      {true, "你好, 世界。 ", "你好, 世界。 "},
      {true, std::string(2047, 'a'), std::string(2047, 'a')},
      {true, std::string(2048, 'a'), std::string(2047, 'a')},
      {true, std::string(2046, 'a') + "你", std::string(2046, 'a')},
  };
  // No table is given, so with `chinese` set only the length limit can change the text.
  for (const Case& c : cases) EXPECT_EQ(tidy_voice_text(c.text, {c.chinese}), c.tidy) << c.text;
}

}  // namespace
}  // namespace mivora
