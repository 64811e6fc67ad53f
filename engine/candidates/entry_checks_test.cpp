/*
 * Tries the rules for user words at their limits: byte lengths, letter counts, broken UTF-8 and
 * the border between emoji and symbols.
 */
#include "engine/candidates/entry_checks.h"

#include <gtest/gtest.h>

#include <string>

namespace mivora {
namespace {

TEST(EntryChecks, Text) {
  for (const std::string& good :
       {std::string("你好"), std::string("\xC2\x80"), std::string("\uFFFD"), std::string(" a "),
        std::string(255, 'a')}) {
    EXPECT_TRUE(is_valid_user_dict_text(good)) << good;
  }
  // The explicit length keeps the zero byte inside the string. The byte sequences after DEL are a
  // surrogate, an overlong form, a value above U+10FFFF, a cut-off character and a stray
  // continuation byte.
  for (const std::string& bad :
       {std::string(), std::string(256, 'a'), std::string("a\tb"), std::string("a\0b", 3),
        std::string("\x7F"), std::string("\xED\xA0\x80"), std::string("\xE0\x80\x80"),
        std::string("\xF4\x90\x80\x80"), std::string("a\xC3"), std::string("\x80")}) {
    EXPECT_FALSE(is_valid_user_dict_text(bad)) << bad;
  }
}

TEST(EntryChecks, CodeAndSyllables) {
  // Two halves make exactly 64 letters. With a colon between them they are 65 bytes and still a
  // valid reading; one more letter is too many.
  const std::string half(32, 'a');
  EXPECT_TRUE(is_valid_user_dict_code("nihao"));
  EXPECT_TRUE(is_valid_user_dict_code(half + half));
  for (const std::string& bad :
       {std::string(), half + half + "a", std::string("Ni"), std::string("ni ")}) {
    EXPECT_FALSE(is_valid_user_dict_code(bad)) << bad;
  }
  for (const std::string& good : {std::string(), std::string("ni:hao"), half + ":" + half}) {
    EXPECT_TRUE(is_valid_user_dict_syllables(good)) << good;
  }
  for (const std::string& bad : {std::string(":ni"), std::string("ni:"), std::string("ni::hao"),
                                 std::string("Ni"), std::string(":"), half + ":" + half + ":a"}) {
    EXPECT_FALSE(is_valid_user_dict_syllables(bad)) << bad;
  }
}

TEST(EntryChecks, OrdinaryCandidateText) {
  for (const char* good : {"你好", "abc", "3", "好!", "\U0001F600", "1\uFE0F\u20E3", "1\u20E3",
                           "\u2764\uFE0F", "\U0001F468\u200D\U0001F469", "\U0001FAEF"}) {
    EXPECT_TRUE(is_ordinary_candidate_text(good)) << good;
  }
  for (const char* bad :
       {"", "a\n", "，", "\u2764", "\U0001F600\u00A9", "\u200D", "\u2139", "#\u20E3"}) {
    EXPECT_FALSE(is_ordinary_candidate_text(bad)) << bad;
  }
}

}  // namespace
}  // namespace mivora
