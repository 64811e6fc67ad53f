/*
 * Checks the expanded grid by its keys and its direct actions, and the width functions beneath it.
 * The fixture fixes a horizontal page of five, so the first five candidates fill row 0 and later
 * ones flow into rows below. Each test loads words with falling weights, types a reading, opens
 * the panel and then reads the highlight, the view or the committed text.
 */
#include "engine/pages/expanded_panel.h"

#include <gmock/gmock.h>

#include "engine/input/test_engine.h"

namespace mivora {
namespace {

using testing::ElementsAre;

TEST(ExpandedPanel, MeasuresCandidatesWithTheirHints) {
  // Eight sixths are more than one cell, so such a word spans two columns in the grid tests below.
  EXPECT_EQ(expanded_candidate_units("四个汉字", "", false), 8);
  EXPECT_EQ(expanded_candidate_units("ab😀", "", true), 6);
  EXPECT_EQ(expanded_hint_advance(U'ǐ'), 316);
  EXPECT_EQ(expanded_hint_units("yǐ"), 3);
  EXPECT_EQ(expanded_hint_units(""), 0);
}

class ExpandedPanelTest : public EngineTest {
 protected:
  // Five columns; a word of four characters takes two of them.
  void SetUp() override {
    config_.page_size = 5;
    config_.style_layout = "horizontal";
    config_.expand_on_down = true;
    engine_.expand_on_down_allowed = true;
    config_.emoji_candidates = false;
  }

  ExpandedCandidateView view() const { return engine_.expanded_candidate_view(); }

  std::string highlighted() const {
    const CandidateEntry* entry = engine_.context().highlighted_entry();
    return entry ? entry->candidate.text : "";
  }
};

TEST_F(ExpandedPanelTest, KeepsTheColumnWhenItMovesBetweenRows) {
  Words words;
  int weight = 900'000;
  for (const char* text : {"一", "二", "三", "四", "五", "六", "七七七七", "八", "九", "十", "百",
                           "千千千千", "万万万万"}) {
    words.push_back({text, "yi", weight -= 10'000});
  }
  start(words);
  type("yi");
  press(kVkDown);
  ASSERT_TRUE(view().open);
  EXPECT_EQ(view().known_rows, 4);
  std::vector<std::string> shown;
  // The rows after row 0 hold 六 七七七七 八 九, then 十 百 千千千千, then 万万万万, which no longer fits beside
  // them. Moving right to 八 sets column 3; going up from 万万万万, which covers columns 0 and 1, still
  // returns to that column.
  for (const uint32_t key : {kVkRight, kVkRight, kVkDown, kVkDown, kVkUp, kVkUp, kVkLeft}) {
    press(key);
    shown.push_back(highlighted());
  }
  EXPECT_THAT(shown,
              ElementsAre("七七七七", "八", "千千千千", "万万万万", "千千千千", "八", "七七七七"));
}

TEST_F(ExpandedPanelTest, ClosesWhenTheInputChangesAndOpensOnlyWithMoreToShow) {
  start({{"一", "yi", 9},
         {"二", "yi", 8},
         {"三", "yi", 7},
         {"四", "yi", 6},
         {"五", "yi", 5},
         {"六", "yi", 4},
         {"七", "ya", 3}});
  type("yi");
  EXPECT_TRUE(view().expandable);
  // Index 5 is global, the first candidate behind a page of five.
  ASSERT_TRUE(engine_.expanded_panel_action(ExpandedPanelAction::open, 5));
  EXPECT_FALSE(engine_.expanded_panel_action(ExpandedPanelAction::open, 5));
  EXPECT_EQ(highlighted(), "六");
  const uint64_t revision = view().revision;
  press(kVkBack);
  type("a");
  EXPECT_FALSE(view().open);
  // Two keys changed the input, but only the closing counts as a new revision; the refused open
  // below adds none.
  EXPECT_EQ(view().revision, revision + 1);
  EXPECT_FALSE(engine_.expanded_panel_action(ExpandedPanelAction::open, 5));
  EXPECT_EQ(view().revision, revision + 1);
}

TEST_F(ExpandedPanelTest, DigitsChooseFromTheHighlightedRow) {
  Words words;
  for (const char* text : {"一", "二", "三", "四", "五", "六", "七", "八", "九", "十", "百"}) {
    words.push_back({text, "yi", 100 - static_cast<int32_t>(words.size())});
  }
  start(words);
  type("yi");
  press(kVkDown);
  press(kVkDown);
  EXPECT_EQ(highlighted(), "百");
  // Back in the row 六 to 十, so 3 means 八 and not 三 of the first row.
  press(kVkUp);
  press('3');
  EXPECT_EQ(committed(), "八");
  EXPECT_FALSE(view().open);
}

}  // namespace
}  // namespace mivora
