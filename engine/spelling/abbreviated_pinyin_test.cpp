/*
 * Runs both matchers over one table of inputs, then the mixed one on an input that can be split in
 * very many ways.
 */
#include "engine/spelling/abbreviated_pinyin.h"

#include <gtest/gtest.h>

#include <string>

namespace mivora {
namespace {

TEST(AbbreviatedPinyin, SyllablesMayBeShortenedToTheirInitials) {
  // "zhonguo" fails because its only g cannot serve twice: after "zhong" just "uo" is left for
  // guo.
  const struct {
    const char* input;
    const char* reading;
    bool mixed;
    bool initials;
  } cases[] = {
      {"zhgr", "zhong:guo:ren", true, true},
      {"zgr", "zhong:guo:ren", true, true},
      {"zhonggr", "zhong:guo:ren", true, false},
      {"zhongguoren", "zhong:guo:ren", true, false},
      {"zhr", "zhong:guo:ren", false, false},
      {"zhonguo", "zhong:guo", false, false},
      {"zg", "zhong:guo:", false, false},
      {"", "zhong", false, false},
      {"z", "", false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(pinyin_matches_mixed(c.input, c.reading), c.mixed) << c.input << " " << c.reading;
    EXPECT_EQ(pinyin_matches_initials(c.input, c.reading), c.initials)
        << c.input << " " << c.reading;
  }
}

TEST(AbbreviatedPinyin, ManyWaysToMatchTakeNoLonger) {
  std::string reading = "a";
  // The 40 syllables can take from 40 to 79 letters, so the 60 letters a fit in a huge number of
  // ways. The final b fits none, and a search that tried them one by one would have to go through
  // them all.
  for (int i = 1; i < 40; ++i) reading += ":aa";
  EXPECT_FALSE(pinyin_matches_mixed(std::string(60, 'a') + "b", reading));
}

}  // namespace
}  // namespace mivora
