#include <gmock/gmock.h>

#include <algorithm>
#include <set>

#include "engine/input/test_engine.h"
#include "platform/encodings.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAreArray;

class LaterPagesTest : public EngineTest {
 protected:
  // Characters under one code, the most frequent first.
  static Words characters(int count, const std::string& code = "yi") {
    Words words;
    for (int i = 0; i < count; ++i) {
      std::string text;
      kolva::platform::append_utf8(&text, U'一' + static_cast<char32_t>(i));
      words.push_back({text, code, 100'000 - 10 * i});
    }
    return words;
  }

  static std::vector<std::string> texts_of(const Words& words) {
    std::vector<std::string> texts;
    for (const auto& word : words) texts.push_back(word.text);
    return texts;
  }

  bool turn_page() {
    const int page = engine_.context().translation.page;
    for (const bool key_up : {true, false}) {
      engine_.process_key({kVkPageDown, 0, key_up}, options_, 0);
    }
    return engine_.context().translation.page == page + 1;
  }

  // From the shown page on.
  std::vector<std::string> all_pages() {
    std::vector<std::string> all = candidates();
    while (turn_page()) {
      const std::vector<std::string> page = candidates();
      all.insert(all.end(), page.begin(), page.end());
    }
    return all;
  }

  // Entries of the pool that the last page turn built; 0 when it built none.
  uint32_t pool_built() const { return engine_.trace.continuation_effort; }
};

TEST_F(LaterPagesTest, ShowEveryCandidateOnce) {
  const Words words = characters(30);
  config_.page_size = 7;
  start(words);
  type("yi");
  EXPECT_THAT(all_pages(), UnorderedElementsAreArray(texts_of(words)));
}

TEST_F(LaterPagesTest, ComeFromOnePoolUntilTheInputChanges) {
  start(characters(30));
  type("yi");
  const std::vector<std::string> first = candidates();
  ASSERT_TRUE(turn_page());
  const std::vector<std::string> second = candidates();
  EXPECT_GT(pool_built(), 0u);
  press(kVkPageUp);
  EXPECT_EQ(candidates(), first);
  ASSERT_TRUE(turn_page());
  EXPECT_EQ(candidates(), second);
  EXPECT_EQ(pool_built(), 0u);
  ASSERT_TRUE(turn_page());
  EXPECT_EQ(pool_built(), 0u);

  press(kVkBack);
  type("i");
  ASSERT_TRUE(turn_page());
  EXPECT_GT(pool_built(), 0u);
}

TEST_F(LaterPagesTest, ShowTheEmojiThatFoundNoRoomBefore) {
  start({{"一", "yi", 90}, {"二", "yi", 80}, {"三", "yi", 70}, {"四", "yi", 60}, {"五", "yi", 50}});
  auto symbols = std::make_shared<SymbolTable>();
  ASSERT_TRUE(symbols->parse(R"({"version": 1,
    "categories": [{"code": "jt", "name": "箭头", "candidates": ["→"]}],
    "emoji_words": {"一": ["🥇", "☝️", "🕐"], "四": ["🍀", "🥇"]}})"));
  symbols_ = symbols;
  config_.page_size = 4;
  ASSERT_TRUE(engine_.apply_runtime_state(state()));
  type("yi");
  EXPECT_THAT(all_pages(), ElementsAre("一", "🥇", "☝️", "二", "🕐", "三", "四", "🍀", "五"));
}

// Far more than anybody reads; most of them are fetched on the way.
TEST_F(LaterPagesTest, GoThroughAllWordsOfALetter) {
  Words words;
  for (const auto& character : characters(1000)) {
    words.push_back({character.text + "的", "yi:de", character.weight});
  }
  const std::string learned = words[700].text;
  const std::string with_emoji = words[900].text;
  start(words);
  auto symbols = std::make_shared<SymbolTable>();
  const std::string table = R"({"version": 1,
    "categories": [{"code": "jt", "name": "箭头", "candidates": ["→"]}],
    "emoji_words": {"WORD": ["🍀"]}})";
  ASSERT_TRUE(symbols->parse(std::string(table).replace(table.find("WORD"), 4, with_emoji)));
  symbols_ = symbols;
  ASSERT_TRUE(engine_.apply_runtime_state(state()));
  Candidate chosen;
  chosen.text = learned;
  chosen.code = "yide";
  chosen.syllables = "yi:de";
  CandidatePreferenceReceipt receipt;
  ASSERT_TRUE(pinyin_->record_candidate_preference(chosen, "y", &receipt));

  std::vector<std::string> expected = texts_of(words);
  expected.erase(expected.begin() + 700);
  expected.insert(expected.begin(), learned);
  expected.insert(std::find(expected.begin(), expected.end(), with_emoji) + 1, "🍀");
  type("y");
  std::vector<std::string> all = candidates();
  while (turn_page()) {
    EXPECT_EQ(engine_.context().translation.extent.known_count, 1001);
    const std::vector<std::string> page = candidates();
    all.insert(all.end(), page.begin(), page.end());
  }
  EXPECT_EQ(all, expected);
}

// Behind a sentence come its words and characters.
TEST_F(LaterPagesTest, OfferThePartsOfASentence) {
  config_.page_size = 5;
  start({{"我", "wo", 900'000},
         {"窝", "wo", 800'000},
         {"握", "wo", 700'000},
         {"卧", "wo", 600'000},
         {"爱你", "ai:ni", 500'000},
         {"我爱", "wo:ai", 400'000},
         {"爱", "ai", 300'000},
         {"你", "ni", 200'000}});
  engine_.set_partial_capability(true);
  type("woaini");
  EXPECT_EQ(candidates().front(), "我爱你");
  EXPECT_THAT(all_pages(), testing::IsSupersetOf({"我爱", "我", "窝", "握", "卧"}));
  engine_.clear();
  type("woaini");
  const std::vector<std::string> pages = all_pages();
  EXPECT_EQ(std::set(pages.begin(), pages.end()).size(), pages.size());
}

TEST_F(LaterPagesTest, ReachFarIntoTheWordsOfAWubiCode) {
  const Words words = characters(3000, "aaaa");
  start({{"ni", "你", 1}}, words);
  engine_.switch_mode(InputMode::wubi);
  type("aa");
  const std::vector<std::string> all = all_pages();
  EXPECT_THAT(all, UnorderedElementsAreArray(texts_of(words)));
}

TEST_F(LaterPagesTest, AreBuiltToTheEndAfterATimeout) {
  start(characters(30));
  type("yi");
  engine_.query_deadline_ms = 500;
  const QueryDeadline late = QueryDeadline::after(std::chrono::seconds(-1));
  EXPECT_FALSE(engine_.turn_to_next_page(late));
  EXPECT_TRUE(engine_.turn_to_next_page(late));
}

TEST_F(LaterPagesTest, GridAndPagesCommitTheSame) {
  config_.page_size = 5;
  const Words words = characters(30);
  start(words);
  type("yi");
  const std::vector<std::string> pages = all_pages();
  ASSERT_EQ(pages.size(), words.size());
  for (const int index : {0, 4, 5, 6, 13, 29}) {
    engine_.clear();
    type("yi");
    const std::optional<CandidateEntry> entry = engine_.candidate_at(index);
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->candidate.text, pages[index]);
    ASSERT_TRUE(engine_.select_global(index));
    EXPECT_EQ(take(), pages[index]);
  }
  type("yi");
  EXPECT_FALSE(engine_.select_global(30));
  EXPECT_FALSE(engine_.select_global(-1));
  EXPECT_TRUE(composition().is_composing());
}

}  // namespace
}  // namespace mivora
