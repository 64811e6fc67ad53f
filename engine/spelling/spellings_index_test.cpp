/*
 * Checks the index's prefix and completion lookups against small tables made in each test. The
 * fixture turns entries into records, serializes them, writes them to a scratch folder and loads
 * that file, so the file format is exercised along with the searches. Matches are flattened to
 * short texts, which pins their order too.
 */
#include "engine/spelling/spellings_index.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tuple>

#include "engine/schemes/spellings_trie.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The shift binds tighter than the or: the kind fills the low byte and group 0x10 sits above it.
constexpr int kFuzzyAnAng = kFuzzySpelling | 0x10 << 8;

class SpellingsIndexTest : public testing::Test {
 protected:
  // Key, syllable, kind | fuzzy groups << 8, weight
  using Entry = std::tuple<std::string, std::string, int, float>;

  // Each call rewrites x.bin and reloads the index. A failed assertion leaves only this helper,
  // not the calling test.
  void write(const std::vector<Entry>& entries) {
    std::vector<SpellingRecord> records;
    for (const auto& [key, syllable, packed, weight] : entries) {
      records.push_back(
          {key, syllable, packed & 0xFF, static_cast<uint16_t>(packed >> 8 & 0xFFFF), weight});
    }
    const std::vector<uint8_t> bytes = serialize_spellings_trie(records);
    ASSERT_TRUE(kolva::platform::write_file_atomically(
        folder_ / "x.bin", {reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
    ASSERT_TRUE(index_.load(folder_ / "x.bin"));
  }
  static std::vector<std::string> found(const std::vector<SpellingMatch>& matches) {
    std::vector<std::string> texts;
    for (const auto& match : matches) {
      texts.push_back(match.syllable + " " + std::to_string(match.end));
    }
    return texts;
  }

  kolva::platform::TestFolder folder_;
  SpellingsIndex index_;
};

TEST_F(SpellingsIndexTest, FindsShorterSpellingsFirst) {
  write({{"zhang", "zhang", 0, 0}, {"zha", "zha", 0, 0}, {"zhe", "zhe", 0, 0}});
  EXPECT_THAT(found(index_.prefix_search("zhangzha", false, 0)), ElementsAre("zha 3", "zhang 5"));
  EXPECT_THAT(index_.prefix_search("zhi", false, 0), IsEmpty());
  EXPECT_THAT(index_.prefix_search("", false, 0), IsEmpty());
}

TEST_F(SpellingsIndexTest, CompletionsAreLongerThanTheKey) {
  write({{"xi", "xi", 0, 0}, {"xia", "xia", 0, 0}, {"xian", "xian", 0, 0}, {"xie", "xie", 0, 0}});
  // Shorter completions come first; between equal lengths the expected order isn't alphabetical.
  EXPECT_THAT(found(index_.completion_search("xi", false, 0)),
              ElementsAre("xie 3", "xia 3", "xian 4"));
  EXPECT_THAT(found(index_.completion_search("xian", false, 0)), IsEmpty());
  EXPECT_THAT(found(index_.completion_search("xib", false, 0)), IsEmpty());
}

TEST_F(SpellingsIndexTest, FuzzySpellingsNeedTheirGroups) {
  write({{"an", "an", 0, 0},
         {"an", "ang", kFuzzyAnAng, 0},
         {"an", "en", kFuzzySpelling, 0},
         {"an", "yan", 0x10 << 8, 0}});
  // With fuzzy off the mask opens nothing: "yan" has kind 0 but carries a group, so it stays out
  // too.
  EXPECT_THAT(found(index_.prefix_search("an", false, 0x3FF)), ElementsAre("an 2"));
  // Having no groups, "en" needs only the switch.
  EXPECT_THAT(found(index_.prefix_search("an", true, 0)), ElementsAre("an 2", "en 2"));
  EXPECT_THAT(found(index_.prefix_search("an", true, 0x10)),
              ElementsAre("an 2", "ang 2", "en 2", "yan 2"));
}

TEST_F(SpellingsIndexTest, AFailedLoadLeavesNothingBehind) {
  write({{"an", "an", 0, 0}});
  EXPECT_TRUE(index_.has_spellings());
  // The index still holds "an" here, so the failed load must also drop the older spellings.
  EXPECT_FALSE(index_.load(folder_ / "missing"));
  EXPECT_FALSE(index_.has_spellings());
  EXPECT_THAT(index_.prefix_search("an", false, 0), IsEmpty());

  write({});
  EXPECT_FALSE(index_.has_spellings());
}

}  // namespace
}  // namespace mivora
