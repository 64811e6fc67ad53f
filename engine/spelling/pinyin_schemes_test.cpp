/*
 * Pins down the fallbacks for unknown ids, and the normalized form and index of each sort of
 * shuangpin reference.
 */
#include "engine/spelling/pinyin_schemes.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

TEST(PinyinSchemes, UnknownIdsFallBack) {
  EXPECT_EQ(normalize_pinyin_scheme_id("sogou_shuangpin"), "sogou_shuangpin");
  EXPECT_EQ(normalize_pinyin_scheme_id("Xiaohe_shuangpin"), "full_pinyin");
  EXPECT_EQ(resolve_shuangpin_scheme("abc_shuangpin").id, "abc_shuangpin");
  EXPECT_EQ(resolve_shuangpin_scheme("full_pinyin").id, "xiaohe_shuangpin");
}

// Both functions are checked on the same reference because they may disagree on purpose: "my.pack"
// keeps its name but is numbered 1, as Xiaohe is, while "custom:my.pack" gets the number for
// imported packs. Malformed references lose their name as well.
TEST(PinyinSchemes, AShuangpinReferenceNamesALayoutOrAPack) {
  const struct {
    const char* reference;
    const char* normalized;
    unsigned index;
  } cases[] = {
      {"microsoft_shuangpin", "microsoft_shuangpin", 0},
      {"shoudao_shuangpin", "shoudao_shuangpin", 5},
      {"custom:my.pack", "custom:my.pack", 7},
      {"my.pack", "my.pack", 1},
      {"full_pinyin", "xiaohe_shuangpin", 1},
      {"custom:Bad", "xiaohe_shuangpin", 1},
      {"Bad Id", "xiaohe_shuangpin", 1},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(normalize_shuangpin_scheme_ref(c.reference), c.normalized);
    EXPECT_EQ(shuangpin_scheme_index(c.reference), c.index) << c.reference;
  }
}

}  // namespace
}  // namespace mivora
