/*
 * Checks the spellings writer by its exact bytes, its limits and what can be read back. The byte
 * test pins the format through a size and a hash, so a deliberate format change must update both.
 * The last test feeds cut and altered files to the index and the syllabifier and mostly just
 * requires that they come back.
 */
#include "engine/schemes/spellings_trie.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "engine/spelling/spellings_index.h"
#include "engine/spelling/syllabifier.h"
#include "platform/sha256.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

std::string sha256(const std::vector<uint8_t>& bytes) {
  return kolva::platform::sha256_hex({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

TEST(SpellingsTrie, WritesTheSameBytesEverywhere) {
  // The header takes 28 bytes and the root, with no records or children, 12.
  EXPECT_THAT(serialize_spellings_trie({}), SizeIs(40));
  const auto file = serialize_spellings_trie({{"ab", "ai", 0, 0, 0}, {"ac", "an", 0, 0, 0}});
  // Four nodes ("", "a", "b", "c") take 48 bytes, three edges 24, two records 30 and the pooled
  // texts 7; with the header that makes 137.
  EXPECT_THAT(file, SizeIs(137));
  EXPECT_EQ(sha256(file), "14c53cca6d3174af86ab1ad878576d8d6446049649589479ae2807840fc8df97");
}

TEST(SpellingsTrie, RefusesWhatTheFormatCannotHold) {
  std::vector<SpellingRecord> one_key(255, {"a", "a", 0, 0, 0});
  EXPECT_THAT(serialize_spellings_trie(one_key), testing::Not(IsEmpty()));
  one_key.push_back(one_key[0]);
  EXPECT_THAT(serialize_spellings_trie(one_key), IsEmpty());
  EXPECT_THAT(serialize_spellings_trie({{"a", "a", 200, 0, 0}}), IsEmpty());

  std::vector<SpellingRecord> every_byte;
  // These spellings differ in their first byte, so the root would need 256 children, one more than
  // a node can hold.
  for (int c = 0; c < 256; ++c) every_byte.push_back({std::string(1, char(c)), "a", 0, 0, 0});
  EXPECT_THAT(serialize_spellings_trie(every_byte), IsEmpty());
}

TEST(SpellingsTrie, ListsItsSyllables) {
  auto file = serialize_spellings_trie(
      {{"vs", "zhong", 0, 0, 0}, {"v", "zhi", 2, 0, 0}, {"v", "zhong", 1, 1, 0}});
  std::vector<std::string> syllables;
  EXPECT_TRUE(read_spellings_syllables(file.data(), file.size(), &syllables));
  EXPECT_THAT(syllables, ElementsAre("zhi", "zhong"));
  // The list still holds the result of the call before, so this also shows that a failure empties
  // it.
  EXPECT_FALSE(read_spellings_syllables(file.data(), file.size() - 1, &syllables));
  EXPECT_THAT(syllables, IsEmpty());
}

// Searches must end and stay inside the file, whatever it holds.
TEST(SpellingsTrie, DamagedFilesAreRefusedOrReadSafely) {
  const auto good = serialize_spellings_trie({{"xi", "xi", 0, 0, 0},
                                              {"xia", "xia", 0, 0, 0},
                                              {"xian", "xian", 0, 0, 0},
                                              {"xian", "xiang", 1, 16, -0.7f},
                                              {"x", "xi", 2, 0, -0.7f},
                                              {"an", "an", 0, 0, 0}});
  auto use = [](const std::vector<uint8_t>& file) {
    SpellingsIndex index;
    if (!index.load_from_bytes(file)) return false;
    Syllabifier(index).segment("xianxian", nullptr,
                               {.fuzzy = true, .fuzzy_groups = 0x3FF, .complete_tail = true});
    return true;
  };
  ASSERT_TRUE(use(good));
  // Each shorter piece of the file must be refused, the empty one included.
  for (size_t size = 0; size < good.size(); ++size) {
    EXPECT_FALSE(use({good.begin(), good.begin() + size})) << size;
  }
  // The fixed seed repeats the same damage on each run, so a failure can be reproduced.
  std::mt19937 random(4);
  for (int round = 0; round < 20000; ++round) {
    auto damaged = good;
    for (int i = 0; i < 1 + round % 3; ++i) damaged[random() % good.size()] = random();
    // The result is ignored: one to three changed bytes may still leave a file that loads.
    use(damaged);
  }
}

}  // namespace
}  // namespace mivora
