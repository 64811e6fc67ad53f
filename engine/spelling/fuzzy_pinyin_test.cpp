/*
 * Checks pricing, spelling, splitting and learning on a tiny table of zhang, zang, zan and ni. The
 * table is built in memory, and the prices come from a FuzzyPicks without a history, so each group
 * costs 1 and the expected sums are whole numbers. Only the commit test changes the counts.
 */
#include "engine/spelling/fuzzy_pinyin.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/schemes/spellings_trie.h"
#include "engine/spelling/fuzzy_picks.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Bits 0 and 4 of the group masks, z_zh and an_ang.
constexpr uint16_t kZ = 1, kAn = 0x10;

class FuzzyPinyinTest : public testing::Test {
 protected:
  std::vector<std::string> syllables(const std::vector<FuzzyReading>& readings) {
    std::vector<std::string> texts;
    for (const auto& reading : readings) texts.push_back(reading.syllable);
    return texts;
  }

  // "zan" reaches zhang only through both groups at once, which gives the tests a spelling that
  // costs 2.
  const std::shared_ptr<const PinyinResourceSet> set_ = PinyinResourceSet::create_from_bytes(
      "test", PinyinSchemeKind::full_pinyin,
      serialize_spellings_trie({{"zhang", "zhang", 0, 0, 0},
                                {"zang", "zang", 0, 0, 0},
                                {"zang", "zhang", 1, kZ, 0},
                                {"zan", "zhang", 1, kZ | kAn, 0},
                                {"zhang", "zang", 1, kZ, 0},
                                {"ni", "ni", 0, 0, 0}}),
      nullptr);
  // Must stay before fuzzy_, whose initializer asks it for the prices. Picks counted later do not
  // reach fuzzy_.
  FuzzyPicks picks_;
  FuzzyPinyin fuzzy_{*set_, kZ | kAn, picks_.units()};
};

TEST_F(FuzzyPinyinTest, EachGroupUsedCostsItsUnits) {
  EXPECT_EQ(fuzzy_.syllable_units("zhang", "zhang"), 0);
  EXPECT_EQ(fuzzy_.syllable_units("zang", "zhang"), 1);
  EXPECT_EQ(fuzzy_.syllable_units("zan", "zhang"), 2);
  // No spelling leads from "ni" to zhang, so this is the flat price and not that of a group.
  EXPECT_EQ(fuzzy_.syllable_units("ni", "zhang"), 1);

  EXPECT_EQ(fuzzy_.reading_units("ni'zhang", "ni:zhang"), 0);
  // "zan" costs 2 and "zang" costs 1.
  EXPECT_EQ(fuzzy_.reading_units("zanzang", "zhang:zhang"), 3);
  EXPECT_EQ(fuzzy_.reading_units("nini", "zhang"), 1);
  EXPECT_EQ(fuzzy_.reading_units("ni", ""), 0);
}

TEST_F(FuzzyPinyinTest, SpellsAllTheLettersOrNothing) {
  const auto spelled = fuzzy_.spell("nizan", {"ni", "zhang"});
  EXPECT_THAT(syllables(spelled), ElementsAre("ni", "zhang"));
  EXPECT_EQ(spelled[1].fuzzy_groups, kZ | kAn);
  EXPECT_EQ(spelled[1].units, 2);
  // Both syllables can be spelled, but the last "ni" is left over.
  EXPECT_THAT(fuzzy_.spell("nizhangni", {"ni", "zhang"}), IsEmpty());
  EXPECT_THAT(fuzzy_.spell("ni", {}), IsEmpty());
}

TEST_F(FuzzyPinyinTest, ReadsOneSyllableInEveryAllowedWay) {
  EXPECT_THAT(syllables(fuzzy_.readings("zang")), ElementsAre("zang", "zhang"));
  // Without the z_zh rule only the typed syllable remains.
  EXPECT_THAT(syllables(FuzzyPinyin(*set_, kAn, picks_.units()).readings("zang")),
              ElementsAre("zang"));
}

TEST_F(FuzzyPinyinTest, SplitsTypedLettersPlainly) {
  EXPECT_THAT(fuzzy_.typed_syllables("nizang"), ElementsAre("ni", "zang"));
  EXPECT_THAT(fuzzy_.typed_syllables("zang"), IsEmpty());
  // The joined syllables lack the apostrophe and so differ from the input.
  EXPECT_THAT(fuzzy_.typed_syllables("ni'zang"), IsEmpty());
}

TEST_F(FuzzyPinyinTest, ACommitTeachesWhichGroupsAreWelcome) {
  EXPECT_FALSE(fuzzy_.count_commit(picks_, "nini", "zhang"));
  // A commit that cannot be spelled leaves the counts untouched, so even the version stays at 0.
  EXPECT_EQ(picks_.version(), 0u);

  EXPECT_TRUE(fuzzy_.count_commit(picks_, "ni'zang", "ni:zhang"));
  // One accepted pick gives 2/11, a price of about 0.74. The "ni" part has no other reading and
  // counts nothing.
  EXPECT_LT(picks_.units()[0], 1);
  EXPECT_TRUE(fuzzy_.count_commit(picks_, "zang", "zang"));
  EXPECT_TRUE(fuzzy_.count_commit(picks_, "zang", "zang"));
  // Two plain commits of "zang" passed z_zh over, so 1 accepted and 2 rejected give (1 + 1) / (1 +
  // 2 + 10).
  EXPECT_NEAR(picks_.units()[0], -std::log10(2.0 / 13), 1e-9);
}

TEST(SplitSyllables, AtEveryColon) {
  EXPECT_THAT(split_syllables("a:b"), ElementsAre("a", "b"));
  EXPECT_THAT(split_syllables("a::b:"), ElementsAre("a", "", "b"));
  EXPECT_THAT(split_syllables(""), IsEmpty());
}

}  // namespace
}  // namespace mivora
