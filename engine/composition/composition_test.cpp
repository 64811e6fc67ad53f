#include "engine/composition/composition.h"

#include <gtest/gtest.h>

#include "engine/composition/commit_learning_plan.h"
#include "engine/composition/composition_presentation.h"
#include "engine/schemes/spellings_trie.h"
#include "engine/spelling/pinyin_resource_set.h"
#include "resources/make/spellings_writer.h"

namespace mivora {
namespace {

CompositionState typed(const std::string& input) {
  CompositionState state;
  EXPECT_TRUE(state.set_active_input(input, input.size()));
  return state;
}

TextSelectionAction action(const std::string& text, size_t consumed, const std::string& syllables,
                           int32_t kind = kWord) {
  Candidate candidate;
  candidate.text = text;
  candidate.syllables = syllables;
  candidate.kind = kind;
  return *make_text_candidate_entry(candidate, consumed).text_action();
}

TEST(Composition, ReopensAConfirmedPartWhenTheCaretRunsIntoIt) {
  CompositionState state = typed("nihaoma");
  ASSERT_TRUE(state.confirm_prefix(action("你好", 5, "ni:hao")));
  EXPECT_EQ(state.input, "ma");
  EXPECT_EQ(state.converted_text({}), "你好");

  EXPECT_TRUE(state.move_cursor_home());
  EXPECT_TRUE(state.erase_before_cursor());
  EXPECT_EQ(state.input, "nihaoma");
  EXPECT_EQ(state.cursor, 5u);
  EXPECT_TRUE(state.segments.empty());
}

TEST(Composition, RefusesWhatPassesALimitAndChangesNothing) {
  CompositionState full = typed(std::string(64, 'a'));
  const uint64_t revision = full.revision;
  EXPECT_FALSE(full.insert('b'));
  EXPECT_FALSE(full.enter_aux('`'));
  EXPECT_FALSE(full.set_active_input("\xE4", 1));
  EXPECT_FALSE(full.set_active_input("a", 2));
  EXPECT_EQ(full.revision, revision);

  CompositionState state = typed(std::string(64, 'a'));
  ASSERT_TRUE(state.confirm_prefix(action("啊", 10, "a")));
  EXPECT_EQ(state.input.size(), 54u);
  EXPECT_FALSE(state.insert('b'));
  EXPECT_FALSE(state.confirm_prefix(action(std::string(240, 'x'), 1, "")));

  std::string text = "kept";
  EXPECT_FALSE(state.finalize_candidate(action(std::string(253, 'x'), 54, ""), text, {}));
  EXPECT_EQ(text, "kept");
  EXPECT_TRUE(state.is_composing());
}

TEST(Composition, KeepsTheAuxCodeApartUntilItBecomesText) {
  CompositionState state = typed("nihao");
  ASSERT_TRUE(state.enter_aux('`'));
  EXPECT_TRUE(state.append_aux('n', 2));
  EXPECT_FALSE(state.append_aux('N', 2));
  EXPECT_TRUE(state.append_aux('h', 2));
  EXPECT_FALSE(state.append_aux('x', 2));
  EXPECT_EQ(state.input + state.aux_suffix(), "nihao`nh");

  CompositionState text = state;
  EXPECT_TRUE(text.aux_to_text());
  EXPECT_EQ(text.input, "nihao`nh");
  EXPECT_TRUE(state.move_cursor_left());
  EXPECT_FALSE(state.aux_active);
}

TEST(Composition, JoinsTypedEnglishWithSpacesOnlyAsEnglish) {
  const WordSpacing spaced{true, {}};
  for (const auto& [scheme, expected] :
       {std::pair(CompositionScheme::english, "你好 ok"), {CompositionScheme::pinyin, "你好ok"}}) {
    CompositionState state = typed("nihaook");
    ASSERT_TRUE(state.confirm_prefix(action("你好", 5, "ni:hao")));
    state.set_scheme(scheme);
    std::string text;
    EXPECT_TRUE(state.finalize_raw(text, spaced));
    EXPECT_EQ(text, expected);
    EXPECT_FALSE(state.is_composing());
  }
}

std::vector<std::string> taught(const CommitLearningPlan& plan) {
  std::vector<std::string> events;
  for (const auto& event : plan.events) {
    events.push_back((event.candidate.kind == kSentence ? "sentence " : "") + event.key + " " +
                     event.candidate.text + " " + event.candidate.syllables);
  }
  return events;
}

TEST(CommitLearningPlan, TeachesEachWordAndTheSentenceTheyMake) {
  using Events = std::vector<std::string>;
  EXPECT_EQ(taught(make_candidate_learning_plan(typed("ni'hao"), action("你好", 6, "ni:hao"))),
            Events{"nihao 你好 ni:hao"});
  EXPECT_EQ(taught(make_candidate_learning_plan(typed("nihaoma"),
                                                action("你好吗", 7, "ni:hao:ma", kSentence))),
            Events{"sentence nihaoma 你好吗 ni:hao:ma"});

  CompositionState state = typed("nihaoma");
  ASSERT_TRUE(state.confirm_prefix(action("你好", 5, "ni:hao")));
  EXPECT_EQ(taught(make_candidate_learning_plan(state, action("吗", 2, "ma"))),
            (Events{"nihao 你好 ni:hao", "ma 吗 ma", "sentence nihaoma 你好吗 ni:hao:ma"}));
  EXPECT_EQ(taught(make_raw_learning_plan(state)), Events{"nihao 你好 ni:hao"});
  // Typed letters that follow are no part of the word.
  EXPECT_EQ(taught(make_partial_raw_learning_plan(typed("nihaoma"), action("你好", 5, "ni:hao"))),
            Events{"nihao 你好 ni:hao"});
}

TEST(CompositionPresentation, ShowsWhereSyllablesStart) {
  CompositionState state = typed("woxihuanma");
  ASSERT_TRUE(state.confirm_prefix(action("我", 2, "wo")));
  PresentationOptions options;
  options.show_syllables = true;
  options.boundaries = {{2, 6, 6, 0, 99}};
  options.focus_length = 6;
  options.corrected_positions = {{2, 3}};
  const CompositionPresentation shown = derive_composition_presentation(state, options);
  EXPECT_EQ(shown.text, "我xihuanma");
  EXPECT_EQ(shown.display_text, "我xi'huan'ma");
  EXPECT_EQ(shown.display_text.substr(shown.focus_start, shown.focus_end - shown.focus_start),
            "xi'huan");
  EXPECT_EQ(
      shown.display_text.substr(shown.corrected_start, shown.corrected_end - shown.corrected_start),
      "hu");
  EXPECT_EQ(shown.display_cursor, shown.display_text.size());
  EXPECT_TRUE(shown.fits_transport());

  ASSERT_TRUE(state.enter_aux('`'));
  EXPECT_EQ(derive_composition_presentation(state, options).display_text, "我xi'huan'ma`");

  options.boundaries = {{3, 5}};
  EXPECT_EQ(derive_composition_presentation(typed("xi'anma"), options).display_text, "xi'an'ma");
}

TEST(CompositionPresentation, SplitsPinyinWhereTheCandidateDoes) {
  const auto pinyin = PinyinResourceSet::create_from_bytes(
      "full_pinyin", PinyinSchemeKind::full_pinyin,
      serialize_spellings_trie(kolva::resources::pinyin_spellings()), nullptr);
  ASSERT_TRUE(pinyin);
  struct Case {
    const char* input;
    size_t focus;
    const char* syllables;  // of the highlighted candidate
    const char* shown;      // the focus in brackets
  };
  for (const Case& c : {Case{"xianshi", 7, "xian:shi", "[xian'shi]"},
                        {"xianshi", 7, "xi:an:shi", "[xi'an'shi]"},
                        {"xianshi", 4, "xian", "[xian]'shi"},
                        {"xi'anshi", 8, "xi:an:shi", "[xi'an'shi]"},
                        {"xianNH", 4, "", "[xian]'N'H"}}) {
    PresentationOptions options;
    options.resources = pinyin.get();
    options.show_syllables = true;
    options.focus_length = c.focus;
    options.preferred_syllables = c.syllables;
    const CompositionPresentation shown = derive_composition_presentation(typed(c.input), options);
    std::string text = shown.display_text;
    text.insert(shown.focus_end, "]").insert(shown.focus_start, "[");
    EXPECT_EQ(text, c.shown);
  }
}

}  // namespace
}  // namespace mivora
