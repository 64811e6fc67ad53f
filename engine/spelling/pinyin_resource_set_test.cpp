/*
 * Checks when a set without spellings is refused and where the erhua key comes from, with small
 * tries serialized in memory so that no spellings file is needed.
 */
#include "engine/spelling/pinyin_resource_set.h"

#include <gtest/gtest.h>

#include "engine/schemes/spellings_trie.h"
#include "engine/spelling/shuangpin_pack_info.h"

namespace mivora {
namespace {

TEST(PinyinResourceSet, OnlyFullPinyinDoesWithoutSpellings) {
  using enum PinyinSchemeKind;
  using enum PinyinSpellingRequirement;
  EXPECT_FALSE(PinyinResourceSet::create("x", shuangpin, "", optional));
  EXPECT_FALSE(PinyinResourceSet::create("x", full_pinyin, "missing", required));
  const auto set = PinyinResourceSet::create("x", full_pinyin, "missing", optional);
  ASSERT_TRUE(set);
  // The set that was made without its file can still be queried; it finds no path.
  EXPECT_TRUE(set->segment("ni", nullptr, {}).paths.empty());
  // These bytes come from an empty list of spellings, and this factory has no optional mode to
  // accept them.
  EXPECT_FALSE(
      PinyinResourceSet::create_from_bytes("x", shuangpin, serialize_spellings_trie({}), nullptr));
}

TEST(PinyinResourceSet, APackSetsTheErhuaKey) {
  auto pack = std::make_shared<ShuangpinPackInfo>();
  pack->erhua_key = 'q';
  const auto set = PinyinResourceSet::create_from_bytes(
      "x", PinyinSchemeKind::shuangpin, serialize_spellings_trie({{"hx", "hua", 0, 0, 0}}), pack);
  ASSERT_TRUE(set);
  EXPECT_EQ(set->segment("hxq", nullptr, {}).paths.size(), 1u);
  // The pack's 'q' replaces the default 'r' and does not join it, so "hxr" yields no second
  // syllable.
  EXPECT_TRUE(set->segment("hxr", nullptr, {}).paths.size() == 1u &&
              set->segment("hxr", nullptr, {}).paths[0].syllables.size() == 1u);
}

}  // namespace
}  // namespace mivora
