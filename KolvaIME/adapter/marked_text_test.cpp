#include "KolvaIME/adapter/marked_text.h"

#include <gtest/gtest.h>

namespace kolva {
namespace {

using Style = MarkedText::Style;
using Segments = std::vector<MarkedText::Segment>;

KeyOutput composing(PreeditUnits preedit) {
  KeyOutput output;
  output.displayPreedit = output.logicalPreedit = std::move(preedit);
  return output;
}

TEST(Utf16Offsets, NeverSplitACharacter) {
  EXPECT_EQ(Utf16Offsets::boundary(-5, u"abcd"), 0);
  EXPECT_EQ(Utf16Offsets::boundary(10, u"abcd"), 4);
  EXPECT_EQ(Utf16Offsets::boundary(1, u"\U0001F600"), 0);
  EXPECT_EQ(Utf16Offsets::boundary(2, u"\U0001F600"), 2);
  EXPECT_EQ(Utf16Offsets::utf8Offset(1, u"中a"), 3);
  EXPECT_EQ(Utf16Offsets::utf8Offset(1, u"\U0001F600"), 0);
}

TEST(MarkedText, StylesTheRunsOfAComposition) {
  const struct {
    const char* what;
    PreeditUnits preedit;
    bool auxError;
    Segments expected;
  } cases[] = {
      {"all focused", {.text = u"nihao", .cursor = 5}, false, {{{0, 5}, Style::focused}}},
      {"a converted part",
       {.text = u"你hao", .cursor = 4, .convertedPrefix = 1, .focusedStart = 1, .focusedEnd = 4},
       false,
       {{{0, 1}, Style::converted}, {{1, 3}, Style::focused}}},
      {"converted beyond the caret",
       {.text = u"abc", .cursor = 1, .convertedPrefix = 3},
       false,
       {{{0, 1}, Style::converted}, {{1, 2}, Style::focused}}},
      {"a wrong shape code",
       {.text = u"nihaoxy", .cursor = 7, .auxSuffix = 2},
       true,
       {{{0, 5}, Style::focused}, {{5, 2}, Style::error}}},
      {"a correction",
       {.text = u"nihao", .cursor = 5, .correctedStart = 1, .correctedEnd = 2},
       false,
       {{{0, 1}, Style::focused}, {{1, 1}, Style::corrected}, {{2, 3}, Style::focused}}},
      {"a correction that reaches into the converted part",
       {.text = u"你hao",
        .cursor = 4,
        .convertedPrefix = 1,
        .correctedStart = 0,
        .correctedEnd = 2},
       false,
       {{{0, 1}, Style::converted}, {{1, 3}, Style::focused}}},
      {"nothing", {}, false, {{{0, 1}, Style::plain}}},
  };
  for (const auto& c : cases) {
    KeyOutput output = composing(c.preedit);
    output.auxError = c.auxError;
    EXPECT_EQ(MarkedTextBuilder::present(output, "composition", false).marked.segments, c.expected)
        << c.what;
  }
  EXPECT_EQ(MarkedTextBuilder::present({}, "composition", false).marked.text,
            MarkedText::placeholder);
}

TEST(MarkedText, PreviewShowsWhatASelectionWouldGive) {
  KeyOutput output = composing({.text = u"你haoya", .cursor = 6, .convertedPrefix = 1});
  output.page.input.items = {{"好呀"}, {"好"}};

  for (auto [highlighted, expected] :
       {std::pair{1, u"你好"}, std::pair{-1, u"你好呀"}, std::pair{7, u"你好呀"}}) {
    output.page.input.highlighted = highlighted;
    const Presentation shown = MarkedTextBuilder::present(output, "preview", false);
    EXPECT_EQ(shown.marked.text, expected);
    EXPECT_EQ(shown.window->preedit->text, "你haoya");
  }
}

TEST(MarkedText, PinyinStandsInTheWindowWhereItIsWanted) {
  KeyOutput output = composing({.text = u"ni", .cursor = 2});
  EXPECT_TRUE(MarkedTextBuilder::present(output, "composition", false).window->preedit)
      << "without candidates the window shows the letters";

  output.page.input.items = {{"你"}};
  EXPECT_FALSE(MarkedTextBuilder::present(output, "composition", false).window->preedit);
  EXPECT_TRUE(MarkedTextBuilder::present(output, "composition", true).window->preedit);
  output.imeStatus.chineseMode = false;
  EXPECT_FALSE(MarkedTextBuilder::present(output, "composition", true).window->preedit);

  EXPECT_FALSE(MarkedTextBuilder::present({}, "composition", true).window);
}

TEST(MarkedText, TheGridReachesTheWindowOnlyWhenItMayOpen) {
  KeyOutput output = composing({.text = u"ni", .cursor = 2});
  output.expanded.emplace();
  EXPECT_FALSE(MarkedTextBuilder::present(output, "composition", false).window->expanded);
  output.expanded->allowed = true;
  EXPECT_TRUE(MarkedTextBuilder::present(output, "composition", false).window->expanded);
}

TEST(PreeditInput, KeepsItsOffsetsOnCharactersAndInOrder) {
  const auto input = PreeditInput::make("你hao", {.cursor = 2,
                                                  .focusedStart = 0,
                                                  .focusedEnd = 0,
                                                  .auxSuffixBytes = 5,
                                                  .correctedStart = 4,
                                                  .correctedEnd = 4});
  EXPECT_EQ(input.cursor, 0);
  EXPECT_EQ(input.auxSuffixBytes, 6) << "the suffix starts with a whole character";
  EXPECT_EQ(std::pair(input.focusedStart, input.focusedEnd), std::pair(6, 6));
  EXPECT_EQ(std::pair(input.correctedStart, input.correctedEnd), std::pair(0, 0));
  EXPECT_EQ(PreeditInput::plain("你").cursor, 3);
}

}  // namespace
}  // namespace kolva
