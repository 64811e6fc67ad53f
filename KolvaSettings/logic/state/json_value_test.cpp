#include "KolvaSettings/logic/state/json_value.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace kolva::settings {
namespace {

using Path = std::vector<std::string>;

JSONValue json(std::string_view text) {
  auto value = JSONValue::parsed(text);
  EXPECT_TRUE(value) << text;
  return value.value_or(JSONValue());
}

TEST(JSONValue, SaysWhereATextIsWrong) {
  const std::string deep(66, '[');
  const struct {
    std::string text;
    int64_t offset;
    const char* reason;
  } cases[] = {
      {"", 0, "unexpected end"},
      {"\xEF\xBB\xBF", 3, "unexpected end"},
      {R"({"a":1,})", 7, "expected a key"},
      {"{", 1, "expected a key"},
      {R"({"a" 1})", 5, "expected ':'"},
      {R"({"a":1 "b":2})", 7, "expected ',' or '}'"},
      {"[1 2]", 3, "expected ',' or ']'"},
      {"[1,]", 3, "unexpected character"},
      {"[1", 2, "unexpected end"},
      {"nul", 0, "bad literal"},
      {"truex", 4, "text after the value"},
      {"+1", 0, "unexpected character"},
      {"-", 1, "digit expected"},
      {"01", 1, "leading zero"},
      {"1.", 2, "digit expected after '.'"},
      {"1e+", 3, "digit expected in the exponent"},
      {"1e400", 5, "number out of range"},
      {"\"a", 2, "unterminated string"},
      {"\"a\n\"", 2, "control character in a string"},
      {"\"\xFF\"", 2, "invalid UTF-8"},
      {"\"\xED\xA0\x80\"", 4, "invalid UTF-8"},
      {"\"\\", 2, "unterminated escape"},
      {"\"\\x\"", 3, "bad escape"},
      {"\"\\u00", 3, "short \\u escape"},
      {"\"\\u00g0\"", 5, "bad \\u escape"},
      {"\"\\uD83D\"", 7, "lone high surrogate"},
      {"\"\\uD83D\\u0041\"", 13, "bad surrogate pair"},
      {"\"\\uDE00\"", 7, "lone low surrogate"},
      {deep, 65, "nested too deeply"},
  };
  for (const auto& one : cases) {
    const auto read = JSONValue::parse(one.text);
    ASSERT_TRUE(std::holds_alternative<JSONError>(read)) << one.text;
    EXPECT_EQ(std::get<JSONError>(read).description(),
              (JSONError{one.offset, one.reason}).description())
        << one.text;
  }
}

TEST(JSONValue, WritesWhatItReads) {
  const std::pair<const char*, const char*> cases[] = {
      {R"( {"b" : 1, "a":[true,null,"x\ny"]} )", R"({"a":[true,null,"x\ny"],"b":1})"},
      {R"({"a":1,"a":2})", R"({"a":2})"},
      {R"("\uD83D\uDE00\u0041\/\u0001\b")", "\"😀A/\\u0001\\u0008\""},
      {"9223372036854775807", "9223372036854775807"},
      {"-0", "0"},
      {"1E2", "100.0"},
      {"0.1", "0.1"},
      {"1e-400", "0.0"},
  };
  for (const auto& [text, written] : cases) {
    EXPECT_EQ(json(text).serialized(), written);
    EXPECT_EQ(json(written).serialized(), written);
  }
  EXPECT_EQ(json("9223372036854775808").intValue(), std::nullopt);
  EXPECT_EQ(JSONValue(NAN).serialized(), "null");
  EXPECT_TRUE(JSONValue::parsed(std::string(65, '[') + std::string(65, ']')));
}

TEST(JSONValue, TellsNumbersAndKindsApart) {
  EXPECT_EQ(json("1"), json("1.0"));
  EXPECT_NE(json("1"), json("true"));
  EXPECT_NE(json("\"\""), json("null"));
  EXPECT_EQ(json("3.0").intValue(), 3);
  EXPECT_EQ(json("3.5").intValue(), std::nullopt);
  EXPECT_EQ(json("1e15").intValue(), std::nullopt);
  EXPECT_EQ(json("true").intValue(), std::nullopt);
}

TEST(JSONValue, ChangesCopiesAtAPath) {
  const Path path = {"a", "b"};
  EXPECT_EQ(JSONValue(5).setting(path, 1), json(R"({"a":{"b":1}})"));
  const JSONValue document = json(R"({"a":{"b":1},"c":2})");
  EXPECT_EQ(document.removing(path, true), json(R"({"c":2})"));
  EXPECT_EQ(document.removing(path, false), json(R"({"a":{},"c":2})"));
  EXPECT_EQ(document.removing(Path{"a", "x"}, true), document);
  EXPECT_EQ(*document.value(path), JSONValue(1));
  EXPECT_EQ(document.value(Path{"c", "b"}), nullptr);
  EXPECT_EQ(json(R"({"a":null,"b":[null,{"c":null}]})").strippingNulls(),
            json(R"({"b":[null,{}]})"));
}

TEST(MergePatch, LeadsFromOneDocumentToAnother) {
  const JSONValue old = json(R"({"a":1,"b":{"c":2,"d":3}})");
  const JSONValue changed = json(R"({"a":1,"b":{"c":4},"e":[1]})");
  const auto patch = MergePatch::diff(old, changed);
  ASSERT_TRUE(patch);
  EXPECT_EQ(patch->serialized(), R"({"b":{"c":4,"d":null},"e":[1]})");
  EXPECT_EQ(MergePatch::leafPaths(*patch), (std::vector<Path>{{"b", "c"}, {"b", "d"}, {"e"}}));
  EXPECT_EQ(MergePatch::apply(*patch, old), changed);

  EXPECT_EQ(MergePatch::diff(old, old), std::nullopt);
  EXPECT_EQ(MergePatch::diff(json(R"({"a":[1,2]})"), json(R"({"a":[1]})")), json(R"({"a":[1]})"));
  EXPECT_EQ(MergePatch::apply(json(R"({"a":{"b":null,"c":1}})"), 3), json(R"({"a":{"c":1}})"));
}

TEST(JSONValue, SurvivesAnyBytes) {
  std::mt19937 random(17);
  const std::string_view pieces = "{}[]\",:\\u0D8\xE4\xBD\xA0 1.eE-+truefalsn\x01\xFF";
  for (int round = 0; round < 20000; ++round) {
    std::string text(random() % 24, ' ');
    for (char& c : text) c = pieces[random() % pieces.size()];
    if (const auto value = JSONValue::parsed(text)) {
      EXPECT_EQ(json(value->serialized()), *value) << text;
    }
  }
}

}  // namespace
}  // namespace kolva::settings
