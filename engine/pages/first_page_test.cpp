/*
 * Checks what the first page offers for typed letters, in which order, and what a choice from it
 * commits. The fixture loads a few words with clear weights and allows partial choices. Tests
 * change the configuration or a shared table, apply it with use_settings, then type through
 * offered and choose through chosen. Because offered clears the engine first, several inputs can
 * follow one another in a test without affecting each other.
 */
#include "engine/aux/aux_code_table.h"
#include "engine/input/test_engine.h"

namespace mivora {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::Ge;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testing::UnorderedElementsAreArray;

class FirstPage : public EngineTest {
 protected:
  void SetUp() override {
    start({{"你好", "ni:hao", 900},
           {"拟好", "ni:hao", 300},
           {"你", "ni", 800},
           {"泥", "ni", 500},
           {"好", "hao", 700},
           {"号", "hao", 600},
           {"饭", "fan", 900}});
    engine_.set_partial_capability(true);
  }

  void TearDown() override { AuxCodeTable::set_shared(nullptr); }

  // Changes to the configuration take effect only after this call, so it comes before the next
  // typing.
  void use_settings() { ASSERT_TRUE(engine_.apply_runtime_state(state(), true)); }

  // What typing the letters offers, and what the n-th of it commits.
  std::vector<std::string> offered(std::string_view letters) {
    engine_.clear();
    type(letters);
    return candidates();
  }
  // Commits as a side effect: the candidates of the last offered call are gone afterwards, and a
  // further choice needs new typing.
  std::string chosen(int index) {
    EXPECT_TRUE(engine_.select_candidate(index));
    return take();
  }
  const TranslationResult& page() const { return engine_.context().translation; }
};

TEST_F(FirstPage, KeepsForLaterWhatItCannotHold) {
  // The list on a page of the usual size serves as the measure; it needs at least four entries so
  // that pages of two have something to turn to.
  const std::vector<std::string> all = offered("nihao");
  ASSERT_THAT(all, SizeIs(Ge(4u)));
  config_.page_size = 2;
  use_settings();
  std::vector<std::string> shown = offered("nihao");
  EXPECT_THAT(shown, ElementsAre(all[0], all[1]));
  // The next page must start right behind what was shown, at offset 2, then 4 and so on. A key
  // that is refused or leaves the offset where it was ends the loop.
  while (press(kVkPageDown) == ProcessResult::accepted && page().offset == int(shown.size())) {
    for (const std::string& text : candidates()) shown.push_back(text);
  }
  // Compared without order, because later pages may be arranged differently from one long page.
  EXPECT_THAT(shown, UnorderedElementsAreArray(all));
}

TEST_F(FirstPage, ShowsATextOnceHoweverMuchItStandsFor) {
  std::vector<std::string> shown = offered("haonihaoi");  // a slip at the end, or more to come
  EXPECT_THAT(shown, Contains("好你好"));
  // Sorting brings equal texts side by side, the only place where adjacent_find sees them.
  std::sort(shown.begin(), shown.end());
  EXPECT_EQ(std::adjacent_find(shown.begin(), shown.end()), shown.end());
}

TEST_F(FirstPage, OffersTheLettersWhenNothingElseFits) {
  EXPECT_THAT(offered("vvvv"), Not(Contains("vvvv")));  // no pinyin, but the v mode
  config_.advanced.v_mode = false;
  use_settings();
  EXPECT_THAT(offered("vvvv"), ElementsAre("vvvv"));
  EXPECT_EQ(page().extent.state, ExtentState::exhausted);
  EXPECT_EQ(chosen(0), "vvvv");
}

TEST_F(FirstPage, PutsEmojiBehindTheirWords) {
  auto symbols = std::make_shared<SymbolTable>();
  ASSERT_TRUE(symbols->parse(R"({"version": 1,
    "categories": [{"code": "jt", "name": "箭头", "candidates": ["→"]}],
    "emoji_words": {"你好": ["👋", "🙂", "🤝"], "好": ["👍", "👋"], "饭": ["🍚"]}})"));
  symbols_ = symbols;
  config_.page_size = 5;
  use_settings();
  const std::vector<std::string> shown = offered("nihao");
  ASSERT_THAT(shown, SizeIs(5));  // of which emoji take two at most
  // A page of five has room for 5 / 2 = 2 emoji, so the third one of 你好 has to wait.
  EXPECT_THAT(std::vector(shown.begin(), shown.begin() + 3), ElementsAre("你好", "👋", "🙂"));
  EXPECT_THAT(shown, Not(Contains("🤝")));
  EXPECT_EQ(chosen(1), "👋");
  // The English word goes behind the emoji and does not come between 饭 and 🍚.
  EXPECT_THAT(offered("fan"), ElementsAre("饭", "🍚", "fan"));

  config_.emoji_candidates = false;
  use_settings();
  EXPECT_THAT(offered("nihao"), Not(Contains("👋")));
}

TEST_F(FirstPage, OffersAnEnglishWord) {
  EXPECT_THAT(offered("fan"), ElementsAre("饭", "fan"));
  config_.english.mixed_in_chinese = false;
  use_settings();
  EXPECT_THAT(offered("fan"), ElementsAre("饭"));
}

TEST_F(FirstPage, KeepsCapitalsAsTyped) {
  // Capitals are not read as pinyin; they stay as letters, set off by spaces, while the small
  // letters around them are still converted.
  EXPECT_EQ(offered("niUS")[0], "你 US");
  EXPECT_THAT(candidates(), AllOf(Contains("你"), Contains("泥")));
  EXPECT_EQ(offered("niUhao")[0], "你 U 好");
  EXPECT_EQ(chosen(0), "你 U 好");
}

TEST_F(FirstPage, AuxCodesComeFirstOrCommitNothing) {
  AuxCodeFiles files;
  files.base_text = "你\tnx\t\n泥\tdn\t\n好\tnz\t\n号\tkh\t\n";
  AuxCodeTable::set_shared(AuxCodeTable::parse(files));
  config_.advanced.aux_code = true;
  // Otherwise choosing 泥 could change the order that the later checks rely on.
  config_.candidate_learning = false;
  use_settings();
  EXPECT_EQ(offered("ni")[0], "你");
  // By weight 你 leads with 800 against 500; the code d fits only 泥 and turns the order round.
  EXPECT_EQ(offered("ni`d")[0], "泥");
  EXPECT_EQ(engine_.typed_aux_code(), "d");
  EXPECT_EQ(engine_.shown_hints(page().entries)[0], "d");
  EXPECT_EQ(chosen(0), "泥");

  // The same with capitals, which the word takes along.
  EXPECT_EQ(offered("niDN")[0], "泥");
  // Capitals can also be meant as plain text, so that reading remains, but last.
  EXPECT_EQ(candidates().back(), "你 DN");
  EXPECT_EQ(engine_.typed_aux_input_bytes(), 2u);
  EXPECT_EQ(chosen(0), "泥");

  // Neither 你 nor 泥 has a code beginning with z. Candidates remain visible without a highlight,
  // and the space drops the code and keeps the pinyin instead of committing a word that does not
  // fit.
  offered("ni`z");
  EXPECT_THAT(candidates(), Not(IsEmpty()));
  EXPECT_EQ(page().highlight, -1);
  EXPECT_EQ(type(" "), ProcessResult::accepted);
  EXPECT_EQ(committed(), "");
  EXPECT_EQ(composition().input, "ni");
}

TEST_F(FirstPage, ShowsTheSpecialModes) {
  EXPECT_THAT(offered("v12"), Contains("十二"));
  EXPECT_TRUE(page().letters_choose);
  EXPECT_THAT(offered("uu"), ElementsAre("箭头", "数学"));
  // A code that names no category gives an empty list, not the typed letters.
  EXPECT_THAT(offered("uujh"), IsEmpty());
  EXPECT_THAT(offered("uujt"), ElementsAre("→", "←"));
  EXPECT_THAT(offered("/rq")[0], HasSubstr("年"));
}

}  // namespace
}  // namespace mivora
