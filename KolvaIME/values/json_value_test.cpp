/*
 * Checks the JSON reader through its public interface: one document with the different kinds of
 * value, a list of texts that must be refused, and the way numbers are fitted into 32 bits.
 */
#include "KolvaIME/values/json_value.h"

#include <gtest/gtest.h>

#include <limits>

namespace kolva {
namespace {

std::string nestedArrays(int depth) { return std::string(depth, '[') + std::string(depth, ']'); }

TEST(JSONValue, ReadsEveryKindOfValue) {
  // The list stands under the second "a", so finding it also shows that the last of two equal
  // names wins. The byte order mark and the outer spaces must be skipped.
  const auto value = JSONValue::parse(
      "\xEF\xBB\xBF {\"a\":1,\"a\":[1, 2.5,-3e2 ,true,null,\"\\u00e9\\uD83D\\uDE00\\t\"]} ");
  ASSERT_TRUE(value);
  EXPECT_EQ(value->entries()->size(), 2u) << "both of the same name are kept";
  const JSONValue& list = *(*value)["a"];
  const JSONValue::Payload expected[] = {int64_t{1}, 2.5,     -300.0,
                                         true,       nullptr, std::string("é\U0001F600\t")};
  EXPECT_EQ(*list.items(), JSONValue::Array(std::begin(expected), std::end(expected)));
  EXPECT_EQ((*value)["b"], nullptr);
}

TEST(JSONValue, RefusesWhatIsMalformed) {
  for (const char* text :
       {"",       "[1 2]",       "[1,]",        "{\"a\":1,}", "{a:1}",  "[1] x",
        "truex",  "-",           "1.",          ".5",         "1.e3",   "1e",
        "+1",     "\"\\uD83D\"", "\"\\uDE00\"", "\"\\u00\"",  "\"\t\"", "\"\\x\"",
        "\"open", "\"\xFF\"",    "1\f",         "[",          "{\"a\""}) {
    EXPECT_FALSE(JSONValue::parse(text)) << text;
  }
  // 64 is JSONValue::maximumDepth written out; both lines must follow when it changes.
  EXPECT_TRUE(JSONValue::parse(nestedArrays(64)));
  EXPECT_FALSE(JSONValue::parse(nestedArrays(65)));
}

TEST(JSONValue, FitsNumbersInto32Bits) {
  const std::pair<const char*, std::optional<int32_t>> cases[] = {
      {"4294967304", 8},
      {"4294967295", -1},
      {"3000000000.7", 2147483647},
      {"14.9", 14},
      {"-3000000000.0", INT32_MIN},
      {"\"5\"", std::nullopt},
      {"1e999", std::nullopt},
      {"007", 7},
  };
  for (auto [text, expected] : cases) {
    // The result is dereferenced unchecked, so a text added to the cases must parse. Where nothing
    // is expected, it is the accessor that refuses.
    EXPECT_EQ(JSONValue::parse(text)->int32Value(), expected) << text;
  }
  // The comparison covers the kind as well as the number: the largest int64_t stays an integer,
  // and one more becomes a double.
  EXPECT_EQ(JSONValue::parse("9223372036854775807"),
            JSONValue(std::numeric_limits<int64_t>::max()));
  EXPECT_EQ(JSONValue::parse("9223372036854775808"), JSONValue(9223372036854775808.0));
  EXPECT_EQ(JSONValue::parse("1")->boolValue(), std::nullopt);
}

}  // namespace
}  // namespace kolva
