/*
 * Exercises Context without an engine: hand-made translation pages go in, and the tests check
 * paging, committing, inline English and learning. One helper builds pages, the other a pinyin
 * composition that already has nine candidates. Calls within a test build on each other, since a
 * page turn, a highlight or an erased letter decides what the next call may do.
 */
#include "engine/pages/context.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

// Entries for the whole input, named by their place among all candidates.
TranslationResult page(int number, int offset, int count, size_t consumed = 2) {
  // Texts follow the global offset: page(1, 5, 3) holds c5, c6 and c7. The default of 2 consumed
  // letters matches the input "ma".
  CandidatePage plain;
  plain.page = number;
  plain.offset = offset;
  plain.highlight = 0;
  for (int i = 0; i < count; ++i) {
    Candidate candidate;
    candidate.text = "c" + std::to_string(offset + i);
    plain.candidates.push_back(candidate);
  }
  return make_translation_result(std::move(plain), consumed);
}

Context composing(const std::string& input = "ma") {
  Context context;
  EXPECT_TRUE(context.start_composition(CompositionScheme::pinyin, input, input.size()));
  context.update_translation(page(0, 0, 9));
  return context;
}

TEST(Context, TurnsPagesForthAndBack) {
  Context context = composing();
  context.visible_count = 5;
  context.set_highlighted(5);  // not shown
  EXPECT_EQ(context.translation.highlight, 0);
  EXPECT_FALSE(context.apply_next_page(page(1, 9, 3), 5));  // leaves candidates out
  // The offset 5 is right here, but page 2 can't follow page 0.
  EXPECT_FALSE(context.apply_next_page(page(2, 5, 3), 5));
  ASSERT_TRUE(context.apply_next_page(page(1, 5, 3), 5));
  EXPECT_EQ(context.published_candidates(2).size(), 7u);

  // No earlier candidate stands on this page, so the move leaves a wish for the page before, which
  // has to be taken and then applied.
  context.move_to_previous_candidate();
  const auto wish = context.take_candidate_navigation();
  ASSERT_TRUE(wish && !wish->forward && wish->keep_position);
  ASSERT_TRUE(context.apply_previous_page(true));
  // Going back lands on the last of the five shown, next to where the page was left.
  EXPECT_EQ(context.translation.highlight, 4);
  context.move_to_next_candidate();
  EXPECT_TRUE(context.take_candidate_navigation()->forward);
  // Wraps from 4 to 0 within the page instead of asking for another one.
  context.cycle_highlight(false);
  EXPECT_EQ(context.translation.highlight, 0);
}

TEST(Context, CommitsWhatIsHighlightedAndTypesTheRest) {
  Context context = composing("mama");
  // c0 accounts for two of the four letters; the other "ma" follows it as typed.
  const CommitText commit = context.commit_with_source(nullptr);
  EXPECT_EQ(commit.text, "c0ma");
  EXPECT_EQ(commit.source, CommitSource::candidate);
  EXPECT_FALSE(context.composition.is_composing());
  EXPECT_EQ(context.take_commit_learning_plan().events.size(), 1u);

  context = composing();
  // Text that already waits to be committed wins over the highlighted candidate.
  context.commit_text = "before";
  context.commit_source = CommitSource::direct;
  EXPECT_EQ(context.commit_with_source(nullptr).text, "before");
}

TEST(Context, OffersOnlyTheTypedLettersWhenTheAuxCodeFitsNothing) {
  Context context = composing();
  TranslationResult none = page(0, 0, 3);
  none.literal_page = true;
  none.entries[1].candidate.literal = true;
  context.update_translation(std::move(none));
  context.cycle_highlight(false);
  // With a literal page nothing is highlighted, so the commit below falls back to the typed
  // letters.
  EXPECT_EQ(context.translation.highlight, -1);
  EXPECT_EQ(context.aux_error_literal_index(), 1);
  const CommitText commit = context.commit_with_source(nullptr);
  EXPECT_EQ(commit.text, "ma");
  EXPECT_EQ(commit.source, CommitSource::raw);
}

TEST(Context, ReturnsFromInlineEnglishToChinese) {
  Context context = composing("nihao");
  ASSERT_TRUE(context.enter_inline_ascii(true));
  context.insert_preedit('1');
  EXPECT_FALSE(context.restore_composition_origin());  // no pinyin
  context.erase_preedit_before_cursor();
  context.insert_preedit('m');
  ASSERT_TRUE(context.restore_composition_origin());
  EXPECT_EQ(context.composition.scheme, CompositionScheme::pinyin);
  EXPECT_EQ(context.composition.input, "nihaom");
}

TEST(Context, RemembersInputThatWasCommittedAgainstItsCorrections) {
  Context context = composing("nihoa");
  TranslationResult corrected = page(0, 0, 1, 5);
  // Positions count from zero: 3 and 4 are the o and the a at the end of "nihoa".
  corrected.entries[0].text_action()->corrected_positions = {3, 4};
  context.update_translation(std::move(corrected));
  ASSERT_TRUE(context.finalize_raw(CommitSource::raw));
  EXPECT_EQ(context.take_commit_learning_plan().typo_key, "nihoa");
}

TEST(Context, KeepsTheTurnOfQuotationMarksThroughEveryCommit) {
  Context context = composing();
  context.punctuation_pair_open["\""] = true;
  context.commit();
  context.reset();
  EXPECT_TRUE(context.punctuation_pair_open["\""]);
}

}  // namespace
}  // namespace mivora
