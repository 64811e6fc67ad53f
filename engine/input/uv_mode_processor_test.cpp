/*
 * Checks the keys of "u" and "v" compositions against a bare Context, without engine or
 * dictionary. type() puts an input and a page of empty candidates into the context, press() sends
 * one key press, and chosen() reads which candidate was asked for. Since the processor keeps no
 * state, each press can use a new one.
 */
#include "engine/input/uv_mode_processor.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

class UvModeTest : public testing::Test {
 protected:
  // With candidates on the page.
  void type(const std::string& input, size_t candidates) {
    context.reset();
    ASSERT_TRUE(context.start_composition(CompositionScheme::uv, input, input.size()));
    TranslationResult page;
    page.entries.resize(candidates);
    // Letters choose for "v12" alone, so the same three candidates leave "v12d" to typing.
    page.letters_choose = input == "v12" && candidates > 0;
    context.update_translation(std::move(page));
  }
  ProcessResult press(uint32_t vk, std::optional<char> typed = std::nullopt) {
    return UvModeProcessor().process_key({vk, 0, false}, typed, context);
  }
  const std::string& input() const { return context.composition.input; }
  // Takes the request away, so a second call gives -1 unless another key chose.
  int chosen() { return context.take_requested_candidate_selection().value_or(-1); }

  Context context;
};

TEST_F(UvModeTest, DigitsChooseAfterUAndAreTypedAfterV) {
  type("uhs", 10);
  EXPECT_FALSE(UvModeProcessor::digits_are_input(context));
  EXPECT_EQ(press('1', '1'), ProcessResult::candidate_selected);
  EXPECT_EQ(chosen(), 0);
  press('0', '0');
  EXPECT_EQ(chosen(), 9);
  EXPECT_EQ(press(kVkApostrophe, '\''), ProcessResult::accepted);
  EXPECT_EQ(input(), "uhs'");
  type("uhs", 2);
  // The third of two candidates: the key is accepted but nothing is requested.
  EXPECT_EQ(press('3', '3'), ProcessResult::accepted);
  EXPECT_EQ(chosen(), -1);

  type("v1", 3);
  EXPECT_TRUE(UvModeProcessor::digits_are_input(context));
  press('2', '2');
  press(189, '-');
  press(kVkApostrophe, '\'');
  // The apostrophe is typed after "u" but is no sign of the v mode.
  EXPECT_EQ(input(), "v12-");
}

TEST_F(UvModeTest, LettersChooseBehindANumber) {
  type("v12", 3);
  EXPECT_EQ(press('B', 'b'), ProcessResult::candidate_selected);
  EXPECT_EQ(chosen(), 1);
  EXPECT_EQ(press('D', 'd'), ProcessResult::accepted);
  EXPECT_EQ(input(), "v12d");
  type("v12d", 3);
  EXPECT_EQ(press('A', 'a'), ProcessResult::accepted);
  EXPECT_EQ(input(), "v12da");
  type("v12", 0);
  press('A', 'a');
  EXPECT_EQ(input(), "v12a");
}

TEST_F(UvModeTest, SpaceCommitsTheInputWhenThereIsNothingToChoose) {
  type("v123abc", 0);
  EXPECT_EQ(press(kVkSpace, ' '), ProcessResult::committed);
  EXPECT_EQ(context.commit_text, "v123abc");
  type("v12", 3);
  EXPECT_EQ(press(kVkSpace, ' '), ProcessResult::candidate_selected);
  EXPECT_EQ(chosen(), 0);
}

TEST_F(UvModeTest, TheCaretStaysBehindTheFirstLetter) {
  type("v2024", 1);
  press(kVkHome);
  EXPECT_EQ(context.composition.cursor, 1u);
  press(kVkLeft);
  EXPECT_EQ(context.composition.cursor, 1u);
  // The caret is at 1, so Delete takes the "2" and Backspace then the "v", which ends the
  // composition.
  press(kVkDelete);
  EXPECT_EQ(input(), "v024");
  EXPECT_EQ(press(kVkBack), ProcessResult::accepted);
  EXPECT_FALSE(context.composition.is_composing());
  EXPECT_EQ(press('A', 'a'), ProcessResult::rejected);
}

TEST_F(UvModeTest, StopsAtTheLongestInput) {
  type("v" + std::string(63, '1'), 1);
  // The input already has 1 + 63 = 64 characters; the key is accepted and its digit dropped.
  EXPECT_EQ(press('1', '1'), ProcessResult::accepted);
  EXPECT_EQ(input().size(), 64u);
}

TEST_F(UvModeTest, PageKeysTurnPages) {
  context.page_down_key = '=';
  type("uhs", 2);
  EXPECT_EQ(press(187, '='), ProcessResult::accepted);
  EXPECT_TRUE(context.take_candidate_navigation());
  // Without candidates there is no page to turn, and the key is rejected.
  type("uhs", 0);
  EXPECT_EQ(press(187, '='), ProcessResult::rejected);
}

}  // namespace
}  // namespace mivora
