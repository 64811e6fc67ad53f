/*
 * Checks how plugin scores become positions and how those positions change a page. The first test
 * gives bare scores to the ordering and picking functions. The second builds a page for "nihao",
 * asks which entries a plugin may touch, then moves them step by step on the same page, so its
 * later expectations rest on the earlier moves.
 */
#include "engine/pages/plugin_order.h"

#include <gmock/gmock.h>

#include <limits>
#include <utility>

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr double kNotANumber = std::numeric_limits<double>::quiet_NaN();

TEST(PluginOrder, AllowedThenScored) {
  const auto order = order_plugin_scores;
  // A missing score and a NaN both sort behind real scores and keep their own order: 0.9, 0.2,
  // then entries 1 and 3.
  EXPECT_THAT(order({0.2, std::nullopt, 0.9, kNotANumber}, {}), ElementsAre(2, 0, 1, 3));
  EXPECT_THAT(order({0.5, 0.5}, {false, false}), ElementsAre(0, 1));
  // Being allowed outweighs the score, so 0.1 comes before 0.9.
  EXPECT_THAT(order({0.9, 0.1}, {false, true}), ElementsAre(1, 0));
  EXPECT_EQ(pick_plugin_candidate({{0.9, 0.1}, {}}, {false, true}), 1u);
  EXPECT_EQ(pick_plugin_candidate({{0.9, std::nullopt}, {}}, {false, true}), std::nullopt);
  EXPECT_EQ(pick_plugin_candidate({}, {}), std::nullopt);
  EXPECT_THAT(order_plugin_english({{std::nullopt, 1.0}, {}}, 2), ElementsAre(1, 0));
  // Three scores for two words do not match, and the empty result means no reordering.
  EXPECT_THAT(order_plugin_english({{1.0, 2.0, 3.0}, {}}, 2), IsEmpty());
  // An answer to another question counts for nothing, but what it proposes does.
  EXPECT_THAT(order_plugin_sentences({0.1}, 2, {0.5}, {}), ElementsAre(2, 0, 1));
}

// Entries for "nihao" that cover `consumed` bytes of it.
TranslationResult page_of(const std::vector<std::pair<std::string, size_t>>& entries,
                          int32_t kind = kWord) {
  TranslationResult page;
  for (const auto& [text, consumed] : entries) {
    Candidate candidate;
    candidate.text = text;
    candidate.kind = kind;
    page.entries.push_back(make_text_candidate_entry(std::move(candidate), consumed));
  }
  return page;
}

std::vector<std::string> texts(const TranslationResult& page) {
  std::vector<std::string> texts;
  for (const CandidateEntry& entry : page.entries) {
    texts.push_back(entry.candidate.text + (entry.candidate.recommended ? "*" : ""));
  }
  return texts;
}

TEST(PluginOrder, MovesOnlyWhatItMayOrder) {
  TranslationResult page = page_of({{"你", 2}, {"a", 5}, {"b", 5}, {"c", 5}, {"d", 5}});
  page.entries[2].candidate.pinned = true;
  const std::vector<size_t> words = plugin_rank_entries(page, "nihao", 4);
  // "你" covers 2 of the 5 bytes, "b" is pinned, and "d" at position 4 lies past the limit,
  // although only two positions come back.
  EXPECT_THAT(words, ElementsAre(1, 3));
  EXPECT_THAT(plugin_compose_entries(page, "nihao"), IsEmpty());
  EXPECT_EQ(plugin_lead_entry(page, "nihao"), 1u);
  EXPECT_EQ(plugin_lead_entry(page, "ni"), 0u);

  put_plugin_pick_first(page, words, 3);
  EXPECT_THAT(texts(page), ElementsAre("你", "c*", "a", "b", "d"));
  // These three calls change nothing: position 0 is not among the words, {1, 1} is no permutation,
  // and position 9 is off the page.
  put_plugin_pick_first(page, words, 0);
  put_plugin_order(page, {0, 1}, {1, 1});
  put_plugin_order(page, {0, 9}, {1, 0});
  EXPECT_THAT(texts(page), ElementsAre("你", "c*", "a", "b", "d"));

  const std::vector<size_t> order = plugin_order_by_texts(page, {1, 2, 4}, {"d", "gone", "a"});
  // Positions 1, 2 and 4 hold c, a and d. The text "gone" is skipped, and c, which is not named,
  // goes last.
  EXPECT_THAT(order, ElementsAre(2, 1, 0));
  put_plugin_order(page, {1, 2, 4}, order);
  EXPECT_THAT(texts(page), ElementsAre("你", "d*", "a", "b", "c"));

  std::vector<std::pair<std::string, size_t>> many = {{"x", 5}, {"x", 5}, {"", 5}};
  for (char c = 'a'; c < 'w'; ++c) many.emplace_back(std::string(1, c), 5);
  // 25 entries go in, among them a repeated and an empty text; the result stops at 16.
  EXPECT_EQ(plugin_compose_entries(page_of(many, kSentence), "nihao").size(), 16u);
}

}  // namespace
}  // namespace mivora
