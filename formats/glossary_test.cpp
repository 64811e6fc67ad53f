/*
 * Runs the writer and the reader against each other: glossary_pack() makes the bytes, the fixture
 * writes them to a file and opens it, and the tests look words up. Two tests then alter the bytes
 * by hand at the offsets of the header, and so depend on the layout of the pack.
 */
#include "formats/glossary.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <string>
#include <utility>
#include <vector>

#include "formats/glossary_writer.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

GlossSense noun(const char* text) { return {GlossPos::noun, text}; }

class GlossaryTest : public testing::Test {
 protected:
  bool open(const std::string& bytes) {
    // The stream is a temporary, so it is flushed and closed at the end of this statement, before
    // the pack is opened.
    std::ofstream(folder_ / "pack", std::ios::binary) << bytes;
    return glossary_.open(folder_ / "pack");
  }

  kolva::platform::TestFolder folder_;
  Glossary glossary_;
};

// Deliberately not in the order of the keys, so that the writer has to sort. It also holds a
// GlossPos beyond the enum, a word with more senses than a look-up gives, a reading without senses
// and a word that begins with another one.
const std::vector<GlossaryEntry> kChinese = {
    {"长", "zhang", {{GlossPos::verb, "grow"}}},
    {"长", "chang", {{GlossPos::adjective, "long"}}, true},
    {"时间", "shi:jian", {noun("time"), {GlossPos{20}, "moment"}, noun("third"), noun("fourth")}},
    {"时间表", "shi:jian:biao", {noun("schedule")}},
    {"都", "dou", {}},
    {"都", "du", {noun("capital")}},
};

TEST_F(GlossaryTest, FindsChineseWordsByTheirReading) {
  ASSERT_TRUE(open(glossary_pack("zh", "en", 7, kChinese)));
  EXPECT_EQ(glossary_.header().source + glossary_.header().target, "zhen");
  EXPECT_EQ(glossary_.header().version, 7U);
  EXPECT_THAT(glossary_.lookup("长", "zhang"), ElementsAre(GlossSense{GlossPos::verb, "grow"}));
  // No reading and an unknown one both fall back to the flagged entry; "chang" finds it directly.
  for (const char* reading : {"", "other", "chang"}) {
    EXPECT_THAT(glossary_.lookup("长", reading),
                ElementsAre(GlossSense{GlossPos::adjective, "long"}));
  }
  // The unknown 20 becomes none, the fourth sense is dropped, and nothing of "时间表" gets in.
  EXPECT_THAT(glossary_.lookup("时间", ""),
              ElementsAre(noun("time"), GlossSense{GlossPos::none, "moment"}, noun("third")));
  // "dou" comes first but has no senses, so the search goes on to "du".
  EXPECT_THAT(glossary_.lookup("都", ""), ElementsAre(noun("capital")));
  for (const char* unknown : {"", "时", "时间表格", "zzz"}) {
    EXPECT_THAT(glossary_.lookup(unknown, "shi"), IsEmpty());
  }
}

TEST_F(GlossaryTest, FindsOtherWordsInLowerCase) {
  ASSERT_TRUE(open(glossary_pack("en", "zh", 1, {{"light", "", {noun("光")}}})));
  EXPECT_THAT(glossary_.lookup("Light", "ignored"), ElementsAre(noun("光")));
  // The key "light" is only the beginning of this word, and whole keys are compared.
  EXPECT_THAT(glossary_.lookup("lights", ""), IsEmpty());
  EXPECT_STREQ(gloss_pos_label(GlossPos::noun), "n.");
  EXPECT_STREQ(gloss_pos_label(GlossPos{200}), "");
}

TEST_F(GlossaryTest, TakesNothingFromADamagedPack) {
  const std::string whole = glossary_pack("zh", "en", 1, kChinese);
  // Cut anywhere, and once more with the blob's size made to fit, so that it opens.
  for (size_t size = 0; size < whole.size(); ++size) {
    // The blob stands last in the file, so a cut anywhere leaves it shorter than the header says.
    EXPECT_FALSE(open(whole.substr(0, size))) << size;
    // With six entries the blob begins at 96 + 48 = 144. Below that the index itself is cut, and
    // no blob size could mend it.
    const size_t blob = kGlossaryHeaderSize + 8 * kChinese.size();
    if (size < blob) continue;
    std::string shorter = whole.substr(0, size);
    // Only the two low bytes of the size are rewritten, which is enough while the blob stays below
    // 64 KiB.
    shorter[80] = static_cast<char>((size - blob) & 0xFF);
    shorter[81] = static_cast<char>((size - blob) >> 8);
    ASSERT_TRUE(open(shorter));
    for (const GlossaryEntry& entry : kChinese) {
      for (const GlossSense& sense : glossary_.lookup(entry.word, entry.reading)) {
        EXPECT_NE(whole.find(sense.text), std::string::npos);
      }
    }
  }
  // Any byte of the header and the index changed.
  for (size_t place = 0; place < kGlossaryHeaderSize + 8 * kChinese.size(); ++place) {
    std::string changed = whole;
    changed[place] = '\xFF';
    if (!open(changed)) continue;
    // The results don't matter here, only that the look-ups come back without reading outside the
    // mapping.
    for (const GlossaryEntry& entry : kChinese) glossary_.lookup(entry.word, entry.reading);
  }
}

// Millions of entries that all point at one key as long as the pack.
TEST_F(GlossaryTest, LosesNoTimeWithAnEndlessKey) {
  constexpr uint32_t kEntries = 1'000'000;
  std::string pack = glossary_pack("zh", "en", 1, {{"时间" + std::string(30 << 20, 'x'), "", {}}});
  // Past the header and the one index record, this is the whole blob with its key of 30 MiB.
  const std::string key = pack.substr(kGlossaryHeaderSize + 8);
  pack.resize(kGlossaryHeaderSize + 8 * kEntries);
  // A zeroed index sends every entry to place 0 of the blob, for its key and its senses alike.
  std::fill(pack.begin() + kGlossaryHeaderSize, pack.end(), '\0');
  // Patches the number of entries and the beginning of the blob; the blob's size stays as the
  // writer put it.
  for (const auto& [place, number] : {std::pair{32, kEntries}, {76, uint32_t(pack.size())}}) {
    for (int i = 0; i < 4; ++i) pack[place + i] = static_cast<char>(number >> (8 * i));
  }
  ASSERT_TRUE(open(pack + key));
  // A search takes about 20 steps over a million entries, and each would run through 30 MiB if
  // keys were read to their end.
  for (int i = 0; i < 1000; ++i) EXPECT_THAT(glossary_.lookup("时间", "shi:jian"), IsEmpty());
}

}  // namespace
}  // namespace mivora
