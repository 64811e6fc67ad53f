/*
 * Pins down what models are asked and what people see of their answers, along with the cache key.
 * Expected texts are written out in full, so a changed word in a prompt or a changed digest in a
 * key fails here. Many cases sit right at the limits of bytes or characters.
 */
#include "protocols/translation.h"

#include <gtest/gtest.h>

#include <string>

namespace mivora::mt {
namespace {

// Counts copies, not bytes: 字 takes three bytes in UTF-8, so 32 copies are 96 bytes.
std::string repeated(const char* text, int count) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

TEST(Translation, IsForShortTextsWithLetters) {
  for (const std::string& text : {std::string("hello"), std::string("你好"), std::string("3D"),
                                  std::string("𠮷"), std::string("é"), repeated("字", 32)}) {
    EXPECT_TRUE(translatable(text)) << text;
  }
  // The limit counts characters: 32 pass above, 33 fail here. One letter is enough, as in 3D, but
  // full-width digits are digits too.
  for (const std::string& text :
       {std::string(), std::string("123"), std::string("，。！"), std::string("😀"),
        std::string("→…"), std::string("０１"), repeated("字", 33)}) {
    EXPECT_FALSE(translatable(text)) << text;
  }
}

TEST(Translation, AsksInTheWordsThatModelsKnow) {
  EXPECT_EQ(student_prompt({"en", "你好", "zh"}, ""),
            "<|im_start|>system\nTranslate the input method candidate into English. Use the "
            "context only to pick the meaning. Output only the translation.<|im_end|>\n"
            "<|im_start|>user\nChinese: 你好<|im_end|>\n<|im_start|>assistant\n");
  EXPECT_NE(student_prompt({"xx", "light", "en"}, "我在")
                .find("into xx. Use the context only to pick the meaning. Output only the "
                      "translation.<|im_end|>\n<|im_start|>user\nContext: 我在\nEnglish: light<|"),
            std::string::npos);
  EXPECT_EQ(translation_prompt("ja", "你好", ""),
            "将以下文本翻译为日语，注意只需要输出翻译后的结果，不要额外解释：\n\n你好");
  EXPECT_EQ(translation_prompt("ja", "你好", "我在"),
            "【背景信息】\n我在\n\n请结合背景信息将以下文本翻译为日语，注意只需要输出翻译后的结果"
            "，不要额外解释。\n\n【待翻译文本】\n你好");
}

TEST(Translation, FitsTheContextToTheItems) {
  const auto fit = [](const std::string& context, size_t longest) {
    return fit_translation_context(context,
                                   {{"en", "a", "zh"}, {"en", std::string(longest, 'a'), "zh"}});
  };
  EXPECT_EQ(fit(" \n one \t two \r\n\u2028 three\u0085", 1), "one \t two three");
  // Context and longest item share 368 bytes: an item of 364 leaves just the four of this word.
  EXPECT_EQ(fit("kept", 368 - 4), "kept");
  // Seven of nine bytes remain, which would begin inside 再, so the cut moves on to the next whole
  // character.
  EXPECT_EQ(fit("再见 ok", 368 - 7), "见 ok");
  EXPECT_EQ(fit("再见 ok", 368 - 3), "ok");
  EXPECT_EQ(fit("x", 400), "");
  EXPECT_EQ(fit_translation_context(std::string(400, 'x'), {}).size(), 368U);
}

TEST(Translation, KeepsTheFirstLineOfAnAnswer) {
  const struct {
    const char* answer;
    std::string kept;
  } cases[] = {
      {" \r\n  \"Hello\" \nmore", "Hello"},
      {"'“「x」”'", "x"},
      {"\"", "\""},
      {"a\tb", "a b"},
      {"\n\n", ""},
      {"NiHao", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(clean_translation("nihao", c.answer), c.kept) << c.answer;
  // At most 120 bytes are kept, in whole characters: 30 pairs of four bytes here, and 1 + 39 * 3 =
  // 118 below, where one more 字 would make 121.
  EXPECT_EQ(clean_translation("", repeated("a字", 40)), repeated("a字", 30));
  EXPECT_EQ(clean_translation("", "x" + repeated("字", 40)), "x" + repeated("字", 39));
}

TEST(Translation, ShowsLikelyPartsOfSpeech) {
  // X gets no label however likely it is, and PROPN adds no second "n." to that of NOUN.
  const Translation time{"time", {{"NOUN", .5F}, {"PROPN", .2F}, {"VERB", .3F}, {"X", 1}}};
  EXPECT_EQ(labelled_translation(time, {0.4F, 3}), "n.\x1Ftime");
  EXPECT_EQ(labelled_translation(time, {0.2F, 3}), "n./v.\x1Ftime");
  EXPECT_EQ(labelled_translation(time, {0.2F, 1}), "n.\x1Ftime");
  EXPECT_EQ(labelled_translation(time, {0.2F, 0}), "time");
  EXPECT_EQ(labelled_translation(time, {0.9F, 3}), "time");
  EXPECT_EQ(labelled_translation({"", {{"NOUN", 1}}}, {}), "");
}

TEST(Translation, IsRememberedForItsContext) {
  // The length after the digest is that of the context in bytes, six for 我在. The literal is split
  // after \x1F because a hexadecimal escape would swallow the digits that follow.
  EXPECT_EQ(cache_key("en", "我在", "你好"),
            "en\x1F"
            "456077fc770d7c25:6\x1F你好");
  EXPECT_EQ(cache_key("en", "", "你好"),
            "en\x1F"
            "cbf29ce484222325:0\x1F你好");
}

}  // namespace
}  // namespace mivora::mt
