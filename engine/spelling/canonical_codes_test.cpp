/*
 * Checks which codes are accepted as they stand and what others are turned into. The shuangpin
 * case builds a small spellings table in memory, so it needs no resource file.
 */
#include <gtest/gtest.h>

#include "engine/schemes/spellings_trie.h"
#include "engine/spelling/pinyin_schemes.h"

namespace mivora {
namespace {

TEST(CanonicalCodes, AWordsCodeIsFullPinyinAndItsSyllablesSpellIt) {
  // "nih:ao" joins to the right letters but nih is no syllable; "ni:ha" has good syllables but
  // loses the final o. "n:i:hao" passes because single letters may stand as pieces.
  const struct {
    const char* code;
    const char* syllables;
    bool canonical;
  } cases[] = {
      {"nihao", "ni:hao", true}, {"nihao", "n:i:hao", true},
      {"nihao", "", true},       {"nihao", "nih:ao", false},
      {"nihao", "ni:ha", false}, {"nih", "", false},
      {"Nihao", "", false},      {"", "", false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(is_canonical_pinyin_user_code(c.code, c.syllables), c.canonical)
        << c.code << " " << c.syllables;
  }
}

// Both codes are accepted, but "xian" can be one syllable or xi:an, so its syllables come back
// empty. "women" divides in one way only.
TEST(CanonicalCodes, SyllablesOfAnAmbiguousCodeStayOpen) {
  std::string code, syllables;
  EXPECT_TRUE(canonicalize_pinyin_user_code("xian", PinyinSchemeKind::full_pinyin, nullptr, &code,
                                            &syllables));
  EXPECT_EQ(code, "xian");
  EXPECT_EQ(syllables, "");
  EXPECT_TRUE(canonicalize_pinyin_user_code("women", PinyinSchemeKind::full_pinyin, nullptr, &code,
                                            &syllables));
  EXPECT_EQ(syllables, "wo:men");
}

TEST(CanonicalCodes, ShuangpinCodesBecomeFullPinyin) {
  // "go" has two rows. The result guo depends on gou not counting as an exact spelling: if both
  // did, their letters would differ and "vsgo" would be refused.
  const auto set =
      PinyinResourceSet::create_from_bytes("test", PinyinSchemeKind::shuangpin,
                                           serialize_spellings_trie({{"vs", "zhong", 0, 0, 0},
                                                                     {"go", "guo", 0, 0, 0},
                                                                     {"go", "gou", 1, 1, 0},
                                                                     {"v", "zhong", 2, 0, 0}}),
                                           nullptr);
  ASSERT_TRUE(set);
  std::string code, syllables;
  EXPECT_TRUE(canonicalize_pinyin_user_code("vsgo", PinyinSchemeKind::shuangpin, set.get(), &code,
                                            &syllables));
  EXPECT_EQ(code, "zhongguo");
  EXPECT_EQ(syllables, "zhong:guo");
  // In turn: an odd number of keys, a single key though the table has a row for it, a separator,
  // and a pair of keys without a row.
  for (const char* other : {"vsg", "v", "vs'go", "xx"}) {
    EXPECT_FALSE(canonicalize_pinyin_user_code(other, PinyinSchemeKind::shuangpin, set.get(), &code,
                                               &syllables))
        << other;
    // Both strings still held the result of the call before the loop, so this also shows that a
    // refusal empties them.
    EXPECT_EQ(code + syllables, "");
  }
}

TEST(CanonicalCodes, ALongCodeThatCannotBeSplitIsRefusedAtOnce) {
  // Each of the 15 copies can be read as xian or xi:an, which gives at least 2^15 = 32768
  // divisions of the front part. The "vvv" at the end spoils every one, so listing them all first
  // would be wasted work.
  std::string code;
  while (code.size() < 60) code += "xian";
  EXPECT_FALSE(is_canonical_pinyin_user_code(code + "vvv", ""));
}

}  // namespace
}  // namespace mivora
