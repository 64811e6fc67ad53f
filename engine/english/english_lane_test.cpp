/*
 * Runs the English lane on a tiny dictionary and word list, then checks where its readings go
 * among the Chinese candidates. The first fixture passes typed letters to run_english_lane, so its
 * tests depend on the words and weights loaded in SetUp. The second builds results by hand, which
 * lets its tests choose the scores and follow them through english_lane_place and
 * english_lane_entries to a page of candidates.
 */
#include "engine/english/english_lane.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/english/english_lane_entries.h"
#include "engine/english/english_lexicon.h"
#include "engine/translate/test_translator.h"
#include "platform/files.h"
#include "resources/make/spellings_writer.h"

namespace mivora {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::Pair;

class EnglishLaneTest : public TranslatorTest {
 protected:
  void SetUp() override {
    open({{"wo", "我", 9000},
          {"xi:huan", "喜欢", 8000},
          {"xi", "西", 3000},
          {"an", "安", 900},
          {"huan", "换", 900},
          {"hao:e", "好饿", 900},
          {"lve", "略", 500},
          {"ping:guo", "苹果", 5000},
          {"ni", "你", 9000}},
         kolva::resources::pinyin_spellings());
    // Each line holds letters, text and weight, separated by tabs. In "he\the" the escape ends
    // after the t, so the line reads he, tab, he, and does not contain "the".
    ASSERT_TRUE(kolva::platform::write_file_atomically(
        folder_ / "words.tsv",
        "apple\tapple\t437\napp\tapp\t430\npie\tpie\t400\nhe\the\t650\nnew\tnew\t600\n"));
    ASSERT_TRUE(lexicon.load(folder_ / "words.tsv"));
    // An entry with a space in it, which the letters newyork must find.
    lexicon.extend({{"New York", 500}}, {});
    options.deadline_ms = 0;
  }

  EnglishLaneResult run(const std::string& input) {
    return run_english_lane(input, *pinyin_, dict_, lexicon, options);
  }
  std::string best(const std::string& input) {
    const EnglishLaneResult result = run(input);
    // The dash stands for no sentence at all, so that a test can tell it from an empty text.
    return result.sentences.empty() ? "-" : result.sentences[0].text;
  }

  EnglishLexicon lexicon;
  EnglishLaneOptions options;
};

TEST_F(EnglishLaneTest, ReadsEnglishWordsBetweenChineseOnes) {
  const EnglishLaneResult result = run("woxihuanapple");
  ASSERT_FALSE(result.sentences.empty());
  const EnglishLaneSentence& sentence = result.sentences[0];
  EXPECT_EQ(sentence.text, "我喜欢apple");
  // Offsets count the typed letters, not the text: wo ends at 2, xi at 4, huan at 8, and apple
  // fills 8 to 13. In the text apple would begin at byte 9, after three characters of three bytes.
  EXPECT_THAT(sentence.english_spans, ElementsAre(Pair(8, 13)));
  EXPECT_THAT(sentence.boundaries, ElementsAre(2, 4, 8));
  EXPECT_EQ(sentence.final_english_length, 5u);
  EXPECT_TRUE(sentence.has_chinese);
  // The sentence contains Chinese, but this flag is about reading the whole input as Chinese,
  // which apple prevents.
  EXPECT_FALSE(result.has_chinese);

  EXPECT_EQ(best("wo'xihuan'apple"), "我喜欢apple");
  EXPECT_EQ(best("applepie"), "applepie");
  EXPECT_EQ(best("luepie"), "略pie");
  EXPECT_EQ(best("lvepie"), "略pie");
  for (const char* input : {"", "'wo", "woApple", "wo apple", "wo1"}) EXPECT_EQ(best(input), "-");
}

TEST_F(EnglishLaneTest, PutsSpacesAroundEnglishWords) {
  options.spaced = true;
  EXPECT_EQ(best("woxihuanapplepiewo"), "我喜欢 apple pie 我");
  EXPECT_EQ(best("wonewyork"), "我 New York");
  options.spaced = false;
  // Without spacing, the space inside the lexicon's own entry goes too.
  EXPECT_EQ(best("wonewyork"), "我NewYork");
}

TEST_F(EnglishLaneTest, ComparesWithTheBestChineseReading) {
  // An unfinished last syllable.
  EnglishLaneResult result = run("applexihua");
  ASSERT_FALSE(result.sentences.empty());
  EXPECT_EQ(result.sentences[0].text, "apple西换");
  // The dictionary has 换 under huan only, so the typed hua is taken as its beginning.
  EXPECT_TRUE(result.sentences[0].completes_syllable);

  result = run("xihe");  // "h" and "e" alone may stand for 好饿
  EXPECT_FALSE(result.sentences.empty());
  EXPECT_TRUE(result.has_chinese);
  EXPECT_FALSE(run("xiapp").has_chinese);
  result = run("wohuan");
  // No listed English word fits here, yet the Chinese score is still reported.
  EXPECT_THAT(result.sentences, IsEmpty());
  EXPECT_TRUE(result.has_chinese);
  const double whole = result.chinese_score;
  result = run("wohua");
  EXPECT_TRUE(result.chinese_unfinished);
  EXPECT_LT(result.chinese_score, whole);
}

class EnglishLanePlacement : public testing::Test {
 protected:
  static EnglishLaneSentence sentence(const std::string& text, double score) {
    EnglishLaneSentence sentence;
    sentence.text = text;
    sentence.score = score;
    sentence.has_chinese = true;
    return sentence;
  }
  static CandidateEntry entry(const std::string& text,
                              CandidateSource source = CandidateSource::pinyin) {
    Candidate candidate;
    candidate.text = text;
    candidate.source = source;
    return make_text_candidate_entry(std::move(candidate), 1);
  }
  EnglishLaneEntries entries(const EnglishLaneResult& result, const std::string& input,
                             bool word_requested = false, bool offer_first_word = false) const {
    // Plays the part of the texts already offered. It finds "he re" to be the same words as
    // "Here".
    const auto present = [](const std::string& text) { return same_words(text, "Here"); };
    return english_lane_entries(result, input, english, lexicon, word_requested, offer_first_word,
                                present, false);
  }

  Config::EnglishConfig english;  // margin 6.9, ambiguous position 2
  EnglishLexicon lexicon;
};

TEST_F(EnglishLanePlacement, DependsOnTheChineseReading) {
  using enum EnglishLanePlace;
  // The lead is the sentence's score minus the Chinese one. At -7 the Chinese reading has -23
  // against -30, more than the margin of 6.9, so the sentence only follows. An unfinished Chinese
  // reading asks for a larger lead, and even 7 is not enough when the sentence ends in just three
  // English letters.
  const struct {
    double lead;
    bool unfinished;
    size_t final_english;
    EnglishLanePlace place;
  } cases[] = {
      {0.6, false, 5, first},   {0.5, false, 5, ambiguous}, {-6, false, 5, ambiguous},
      {-7, false, 5, follower}, {6, true, 5, ambiguous},    {7, true, 5, first},
      {7, true, 3, ambiguous},
  };
  EnglishLaneResult result;
  EXPECT_EQ(english_lane_place(result, 6.9), none);
  result.sentences = {sentence("x", -30)};
  EXPECT_EQ(english_lane_place(result, 6.9), first);
  result.has_chinese = true;
  for (const auto& c : cases) {
    result.chinese_score = -30 - c.lead;
    result.chinese_unfinished = c.unfinished;
    result.sentences[0].final_english_length = c.final_english;
    EXPECT_EQ(english_lane_place(result, 6.9), c.place) << c.lead;
  }
}

TEST_F(EnglishLanePlacement, GivesTheBestReadingAPlaceAndLetsTheOthersFollow) {
  EnglishLaneResult result;
  result.sentences = {sentence("我apple", -30), sentence("he re", -31), sentence("b", -32)};
  EnglishLaneEntries lane = entries(result, "woapple");
  ASSERT_TRUE(lane.lead);
  // No Chinese reading competes, hence the first slot. The score of -30 becomes -30000 in the
  // candidate, which consumes all seven letters. "he re" is not among the followers because it is
  // already present.
  EXPECT_EQ(lane.slot, 1);
  EXPECT_EQ(lane.lead->candidate.model_value, -30000);
  EXPECT_EQ(lane.lead->text_action()->consumed, 7u);
  EXPECT_THAT(texts(lane.followers), ElementsAre("b"));

  // Now the reading is one English word and nothing else. It gets the ambiguous position 2
  // although there is no Chinese reading.
  result.sentences[0].has_chinese = false;
  result.sentences[0].english_spans = {{0, 2}};
  EXPECT_EQ(entries(result, "he").slot, 2);
  // When the word is requested, the lane neither leads with it nor repeats it among the followers.
  lane = entries(result, "he", true);
  EXPECT_FALSE(lane.lead);
  EXPECT_THAT(texts(lane.followers), ElementsAre("b"));

  lexicon.extend({{"Apple", 400}}, {});
  result.sentences = {sentence("apple我", -30)};
  result.sentences[0].english_spans = {{0, 5}};
  // The first word is offered alone, in the lexicon's spelling, and consumes five letters, so that
  // wo remains.
  lane = entries(result, "applewo", false, true);
  EXPECT_THAT(texts(lane.followers), ElementsAre("Apple"));
  EXPECT_EQ(lane.followers[0].text_action()->consumed, 5u);
}

TEST_F(EnglishLanePlacement, MovesWhatThePageCannotHoldToLaterPages) {
  TranslationResult page;
  page.entries = {entry("你"), entry("🙂", CandidateSource::symbol), entry("泥"), entry("呢")};
  page.later_entries = {entry("old")};
  EnglishLaneEntries lane;
  lane.lead = entry("ni", CandidateSource::english);
  lane.slot = 2;
  lane.followers = {entry("follower")};
  // Copies for the second half, because the first call takes the lane by move and changes the
  // page.
  TranslationResult other = page;
  EnglishLaneEntries other_lane = lane;

  // The symbol does not count as a place, so slot 2 is the third entry here. 呢 no longer fits
  // among four and goes ahead of the follower and the old entry.
  place_with_english_lane({}, std::move(lane), 4, page);
  EXPECT_THAT(texts(page.entries), ElementsAre("你", "🙂", "ni", "泥"));
  EXPECT_THAT(texts(page.later_entries), ElementsAre("呢", "follower", "old"));
  EXPECT_EQ(page.extent.known_count, 5);
  EXPECT_EQ(page.extent.state, ExtentState::has_more);

  place_slot_requests({english_lane_request(other_lane)}, other.entries, 0);
  // The lane set aside leaves the page's four entries as they were. Its lead and follower go in
  // front of what already waited for later pages.
  EXPECT_EQ(set_aside_english_lane(std::move(other_lane.followers), "ni", 1, other), 2);
  EXPECT_THAT(texts(other.entries), ElementsAre("你", "🙂", "泥", "呢"));
  EXPECT_THAT(texts(other.later_entries), ElementsAre("ni", "follower", "old"));
}

}  // namespace
}  // namespace mivora
