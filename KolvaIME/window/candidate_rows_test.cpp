/*
 * Checks the layout of candidates in a row and in a column, the helpers for labels and gloss
 * lines, and the sizing of panels and fonts. The layout tests go through two small wrappers that
 * supply the font, a size of 14 and FixedMeasurer, so the expected numbers do not depend on
 * installed fonts. The remaining tests call the value types directly.
 */
#include "KolvaIME/window/candidate_rows.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "KolvaIME/headless/doubles.h"
#include "KolvaIME/window/gloss_text.h"

namespace kolva {
namespace {

const std::string font = "Any";

CandidateLayoutResult horizontal(const std::vector<CandidateItem>& items,
                                 const LayoutConfig& config = {}, int pageTotal = 1,
                                 int minGlossLines = 0, double expandButtonWidth = 0) {
  return calculateHorizontalLayout({items, font, 14, config}, pageTotal, minGlossLines,
                                   expandButtonWidth, FixedMeasurer());
}

CandidateLayoutResult vertical(const std::vector<CandidateItem>& items,
                               const LayoutConfig& config = {}) {
  return calculateVerticalLayout({items, font, 14, config}, FixedMeasurer());
}

TEST(CandidateRows, LabelsRepeatAfterTen) {
  // Index 9 takes the digit 0 and index 10 starts again at 1. A negative index leaves only the
  // dot.
  EXPECT_EQ(candidateLabel(8, false) + candidateLabel(9, false) + candidateLabel(10, false),
            "9.0.1.");
  EXPECT_EQ(candidateLabel(25, true), "z.");
  EXPECT_EQ(candidateLabel(-1, true), ".");
}

TEST(CandidateRows, DropCandidatesThatDoNotFit) {
  const std::vector<CandidateItem> items(9, CandidateItem{"一二三四五六"});
  const CandidateLayoutResult row = horizontal(items);
  EXPECT_LT(row.rows.size(), items.size());
  EXPECT_EQ(row.rows[0].text, items[0].text);
  EXPECT_LE(row.width, 600);

  LayoutConfig low;
  low.maxHeight = 100;
  EXPECT_EQ(vertical(items, low).rows.size(), 3u);
  // A height of 20 holds no candidate, so only the two margins remain.
  low.maxHeight = 20;
  EXPECT_EQ(vertical(items, low).height, 2 * low.marginY);
}

TEST(CandidateRows, ShortenTheOnlyCandidateInItsMiddle) {
  std::string text;
  // Different first and last characters show that the cut falls between them.
  for (int i = 0; i < 40; i++) text += i == 0 ? "头" : i == 39 ? "尾" : "中";
  for (const CandidateLayoutResult& result :
       {horizontal({{text, "note"}, {"二"}}), vertical({{text, "note"}})}) {
    ASSERT_EQ(result.rows.size(), 1u);
    const CandidateRow& row = result.rows[0];
    EXPECT_THAT(row.text, testing::AllOf(testing::StartsWith("头"), testing::HasSubstr("…"),
                                         testing::EndsWith("尾")));
    EXPECT_LE(row.commentRect.right(), 600);
    EXPECT_LT(row.commentRect.left(), row.textRect.right()) << "it starts where the text ends";
  }
}

TEST(CandidateRows, KeepRoomForButtonsAndTranslations) {
  EXPECT_EQ(horizontal({{"你"}}).width, 160);
  const double oneButton = horizontal({{"你好你好你好"}}, {}, 1, 0, 20).width;
  EXPECT_EQ(horizontal({{"你好你好你好"}}, {}, 2, 0, 20).width, oneButton + 36);

  const CandidateLayoutResult plain = horizontal({{"你"}});
  const CandidateLayoutResult reserved = horizontal({{"你"}}, {}, 1, 2);
  EXPECT_EQ(reserved.glossLines, 2);
  // Reserved gloss lines must enlarge the highlight by as much as the panel.
  EXPECT_EQ(reserved.height - plain.height,
            reserved.rows[0].highlightRect.height - plain.rows[0].highlightRect.height);
}

TEST(CandidateRows, DropSensesThatTheColumnCannotHold) {
  std::string gloss = "first";
  // The literal is split because the "a" of "another" is a hexadecimal digit and would otherwise
  // extend the escape.
  for (int i = 0; i < 9; i++)
    gloss +=
        "\x1E"
        "another sense";
  const CandidateRow row = vertical({{"你", "", false, gloss}, {"好"}}).rows[0];
  EXPECT_THAT(row.gloss, testing::StartsWith("first · another"));
  // The encoded gloss has 5 + 9 * 14 = 131 bytes. All ten senses joined by the four bytes of " · "
  // would take 158, so a smaller size proves that some were dropped.
  EXPECT_LT(decodeCandidateGloss(row.gloss)[0].text.size(), gloss.size());
  EXPECT_LE(row.glossRect.right(), 600);
}

TEST(CandidateRow, StacksItsGlossLines) {
  CandidateRow row;
  // The empty middle line must keep its height: three lines of 14 start at 10, 24 and 38.
  row.gloss = "a\n\nb";
  row.glossRect = {5, 10, 50, 42};
  row.glossLineHeight = 14;
  EXPECT_EQ(row.glossLines(),
            (std::vector<CandidateRow::GlossLine>{
                {"a", {5, 10, 50, 14}}, {"", {5, 24, 50, 14}}, {"b", {5, 38, 50, 14}}}));
}

TEST(LayoutConfig, FitsTheScreen) {
  // A maxWidth of 0 asks for a width derived from the screen, while a positive one is kept unless
  // the screen is too narrow.
  const auto widest = [](double maxWidth, double screen) {
    LayoutConfig config;
    config.maxWidth = maxWidth;
    return config.resolved(screen).maxWidth;
  };
  EXPECT_EQ(widest(0, 1440), 958);
  EXPECT_EQ(widest(0, 500), 398);
  EXPECT_EQ(widest(2000, 1000), 998);
  EXPECT_EQ(widest(300, 1000), 300);
  EXPECT_EQ(widest(0, 0), 0);
}

TEST(FontSpec, TurnsTypographicPointsIntoPointsOfTheScreen) {
  // The expected sizes agree with a factor of 4/3: 14 gives 18.67, rounded to 19.
  EXPECT_EQ(FontSpec::typographic("", 14).size, 19);
  EXPECT_EQ(FontSpec::typographic("", 10).size, 13);
  EXPECT_EQ(TypeScale::font("", 14, 0.8).size, 15);
}

}  // namespace
}  // namespace kolva
