/*
 * Checks how text is split into characters, how a packed gloss becomes senses and wrapped lines,
 * and how a long text loses its middle. The wrapping tests pass tenEach as the measure, so a width
 * of 90 has room for nine graphemes.
 */
#include "KolvaIME/window/gloss_text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "KolvaIME/headless/doubles.h"
#include "platform/graphemes.h"

namespace kolva {
namespace {

using testing::ElementsAre;

// Four senses are packed here, but only two survive decoding: the third is empty and the last has
// a label without a text.
const std::string twoSenses = "n.\x1F解释\x1Ev.\x1F做\x1E\x1Ex\x1F";

double tenEach(std::string_view text) {
  return 10 * static_cast<double>(platform::graphemes(text).size());
}

TEST(Graphemes, AreWhatAReaderCounts) {
  EXPECT_THAT(platform::graphemes("a中é"), ElementsAre("a", "中", "é"));
  EXPECT_THAT(platform::graphemes("e\u0301x"), ElementsAre("e\u0301", "x"));
  EXPECT_THAT(platform::graphemes("👨‍👩‍👧好"),
              ElementsAre("👨‍👩‍👧", "好"));
}

TEST(GlossText, ListsTheSenses) {
  EXPECT_EQ(decodeCandidateGloss(twoSenses),
            (std::vector<GlossPart>{{"n.", "解释"}, {"v.", "做"}}));
  EXPECT_EQ(glossDisplayText(twoSenses, 1), "n. 解释");
  EXPECT_EQ(glossAllSenses(twoSenses), "n.\u00A0解释 · v.\u00A0做");
}

TEST(GlossText, WrapsBetweenWordsAndIdeographs) {
  EXPECT_THAT(wrapGlossLines(glossAllSenses(twoSenses), 90, tenEach),
              ElementsAre("n.\u00A0解释 ·", "v.\u00A0做"));
  // The second line measures exactly 60, so a line may fill the width completely.
  EXPECT_THAT(wrapGlossLines("to be or not", 60, tenEach), ElementsAre("to be", "or not"));
  EXPECT_THAT(wrapGlossLines("abcdefgh", 50, tenEach), ElementsAre("abcde", "fgh"));
  EXPECT_THAT(wrapGlossLines("", 50, tenEach), ElementsAre());
}

TEST(TruncateMiddle, KeepsBothEnds) {
  const FixedMeasurer fixed;
  const RoundedMeasurer measurer(fixed);
  // At 28 even keepLast gives up the last character, and at 5 the mark is left alone.
  const struct {
    double available;
    bool keepLast;
    const char* expected;
  } cases[] = {
      {100, false, "abcdefghij"}, {60, false, "abc…j"}, {60, true, "abcd…j"},
      {39, true, "a…j"},          {28, true, "a…"},     {5, false, "…"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(truncateMiddle("abcdefghij", {"", 10}, c.available, measurer, c.keepLast), c.expected)
        << c.available;
  }
}

}  // namespace
}  // namespace kolva
