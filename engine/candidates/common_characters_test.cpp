/*
 * Checks the lookup with common characters, rare ones and malformed bytes.
 */
#include "engine/candidates/common_characters.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

TEST(CommonCharacters, AreSingleHanCharactersInEverydayUse) {
  for (const char* common : {"一", "不", "的", "齿", "龟"}) {
    EXPECT_TRUE(is_common_character(common)) << common;
  }
  // In the last text, 0x38 would decode to 一 if continuation bytes went unchecked.
  for (const char* other : {"", "a", "一不", "龘", "媄", "。", "𠮷", "\xE4\xB8", "\xE4\x38\x80"}) {
    EXPECT_FALSE(is_common_character(other)) << other;
  }
}

}  // namespace
}  // namespace mivora
