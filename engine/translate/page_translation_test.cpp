/*
 * Runs typed letters through the translator against tiny dictionaries and checks what would stand
 * on the page. Each test sets up its own words, some with extra spellings, then asks through
 * translate(), through a request whose fields it changes, or through translate_page. Answers are
 * compared in order, so ranking is tested along with the texts, and some scores are pinned to the
 * exact number. Where a page may be cut short, extent and status must tell whether more words
 * exist.
 */
#include "engine/translate/test_translator.h"
#include "resources/make/dict_writer.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Keeps the order of the entries, so that ElementsAre checks the ranking as well as the numbers.
std::vector<std::pair<std::string, int32_t>> scores(const TranslationResult& result) {
  std::vector<std::pair<std::string, int32_t>> all;
  for (const CandidateEntry& entry : result.entries) {
    all.emplace_back(entry.candidate.text, entry.candidate.score);
  }
  return all;
}

using Scored = std::pair<std::string, int32_t>;
using PageTranslation = TranslatorTest;

// The longer word has a weight of 900'000 against 10 for 拟好 and still comes last, since its third
// syllable was not typed.
TEST_F(PageTranslation, RanksWordsOfTheTypedSyllablesBeforeLongerOnes) {
  open({{"ni:hao", "你好", 1000}, {"ni:hao", "拟好", 10}, {"ni:hao:ma", "你好吗", 900'000}});
  const TranslationResult found = translate("nihao");
  EXPECT_THAT(scores(found), ElementsAre(Scored("你好", 68'454'377), Scored("拟好", 66'198'948),
                                         Scored("你好吗", 41'855'076)));
  EXPECT_EQ(found.extent.known_count, 3);
  EXPECT_EQ(found.extent.state, ExtentState::exhausted);
  EXPECT_TRUE(found.extent_complete);
  EXPECT_EQ(found.status, TranslationStatus::complete);
  EXPECT_EQ(found.highlight, 0);
}

TEST_F(PageTranslation, TellsThatTimeRanOut) {
  open({{"ni:hao", "你好", 1000}});
  // A deadline one second in the past has run out before the search begins. The extent must then
  // be indeterminate: a count of 0 with exhausted would claim that no such word exists.
  budget_.deadline = QueryDeadline::after(std::chrono::seconds(-1));
  const TranslationResult found = translate("nihao");
  EXPECT_THAT(found.entries, IsEmpty());
  EXPECT_EQ(found.extent.known_count, 0);
  EXPECT_EQ(found.extent.state, ExtentState::indeterminate);
  EXPECT_FALSE(found.extent_complete);
  EXPECT_EQ(found.status, TranslationStatus::nothing);
}

// No entry has the reading wo:ai:ni, so the answer must be joined from 我 and 爱你, with the
// syllables of both in its code.
TEST_F(PageTranslation, ComposesWhatNoWordAnswers) {
  open({{"wo", "我", 10'000'000}, {"ai:ni", "爱你", 1'000'000}});
  const TranslationResult found = translate("woaini");
  ASSERT_FALSE(found.entries.empty());
  const Candidate& sentence = found.entries[0].candidate;
  EXPECT_EQ(sentence.text, "我爱你");
  EXPECT_EQ(sentence.kind, kSentence);
  EXPECT_EQ(sentence.score, 49'309'219);
  EXPECT_EQ(sentence.syllables, "wo:ai:ni");
}

TEST_F(PageTranslation, SentencesHoldWordsThatTheUserAdded) {
  open({{"zhang", "张", 60'000},
        {"wei", "为", 900'000},
        {"zhang:wei", "张伟", 2000},
        {"qu", "去", 1'000'000},
        {"ma", "吗", 900'000}});
  ASSERT_TRUE(dict_.add_user_entry("章蔚", "zhangwei", "zhang:wei"));
  // This word shares its first three syllables with the input below but ends in na, not ma. It
  // must not lend its front 章为 to the sentence; 章蔚 has to win there, and over the system's 张伟.
  ASSERT_TRUE(dict_.add_user_entry("章为去哪", "zhangweiquna", "zhang:wei:qu:na"));
  EXPECT_EQ(texts(translate("zhangweiquma").entries)[0], "章蔚去吗");
  EXPECT_EQ(texts(translate("quzhangwei").entries)[0], "去章蔚");
}

// Without the mark "xian" gives only the one-syllable word. With it the letters must be read as xi
// and an, and as no entry holds both, 西安 is composed from two words.
TEST_F(PageTranslation, AnApostrophePartsSyllables) {
  open({{"xi", "西", 10'000'000}, {"an", "安", 10'000'000}, {"xian", "先", 1'000'000}});
  EXPECT_THAT(scores(translate("xian")), ElementsAre(Scored("先", 71'907'756)));
  EXPECT_THAT(scores(translate("xi'an")), ElementsAre(Scored("西安", 49'355'279)));
}

TEST_F(PageTranslation, GathersAPoolForLaterPages) {
  open(
      {{"ni:hao", "你好", 500}, {"ni:hao", "拟好", 400}, {"ni:hao", "泥号", 300}, {"ni", "你", 9}});
  TranslationRequest query = request("nihao");
  query.partial = true;
  // The cap limits the words for the whole input, not those for a front part: two of three stay
  // and 你 still follows. The count remains 4, three whole words and one part, which is how the
  // page knows that it has more.
  query.pool_whole_cap = 2;
  const TranslationResult cut = translator_.translate(query);
  EXPECT_THAT(texts(cut.entries), ElementsAre("你好", "拟好", "你"));
  EXPECT_EQ(cut.extent.known_count, 4);
  EXPECT_EQ(cut.extent.state, ExtentState::has_more);

  query.pool_whole_cap = 4;
  const TranslationResult all = translator_.translate(query);
  EXPECT_THAT(texts(all.entries), ElementsAre("你好", "拟好", "泥号", "你"));
  EXPECT_EQ(all.extent.known_count, 4);
  EXPECT_EQ(all.extent.state, ExtentState::exhausted);
  EXPECT_EQ(all.entries[3].text_action()->consumed, 2u);
}

TEST_F(PageTranslation, RemembersAPageUntilTheUserAddsAWord) {
  open({{"ni:hao", "你好", 1000}});
  EXPECT_THAT(texts(translate("nihao").entries), ElementsAre("你好"));
  EXPECT_FALSE(trace_.cache);
  EXPECT_THAT(texts(translate("nihao").entries), ElementsAre("你好"));
  EXPECT_TRUE(trace_.cache);
  // Cleared so that the last expectation can't read the flag of the query before. A page
  // remembered from before the new word would lack 泥号.
  trace_ = {};
  ASSERT_TRUE(dict_.add_user_entry("泥号", "nihao", "ni:hao"));
  EXPECT_THAT(texts(translate("nihao").entries), ElementsAre("泥号", "你好"));
  EXPECT_FALSE(trace_.cache);
}

TEST_F(PageTranslation, ThePageNumberOrAnOffsetSaysWhereAPageStarts) {
  Words words;
  for (int i = 0; i < 12; ++i)
    words.push_back({"ni:hao", "词" + std::to_string(i), 5000 - 100 * i});
  open(words);
  // Pages hold five words. A negative offset leaves the start to the page number, so page 1 starts
  // at 5; an offset of 7 wins over page number 0 and leaves exactly the last five of twelve.
  const auto page = [this](int32_t number, int32_t offset) {
    return translator_.translate_page("nihao", number, 5, &trace_, &budget_, nullptr, offset, false,
                                      {});
  };
  const CandidatePage second = page(1, -1);
  EXPECT_EQ(second.offset, 5);
  EXPECT_EQ(second.candidates.at(0).text, "词5");
  EXPECT_EQ(second.extent.state, ExtentState::has_more);
  const CandidatePage last = page(0, 7);
  EXPECT_EQ(last.candidates.back().text, "词11");
  EXPECT_EQ(last.extent.known_count, 12);
  EXPECT_EQ(last.extent.state, ExtentState::exhausted);
}

// Adds the first letter of each syllable as a partial spelling beside the exact ones: "hao" can
// then also be typed as "h".
std::vector<SpellingRecord> with_initials_of(std::initializer_list<const char*> syllables) {
  std::vector<SpellingRecord> spellings = exact_spellings();
  for (const char* syllable : syllables) {
    spellings.push_back({std::string(1, syllable[0]), syllable, kPartialSpelling});
  }
  return spellings;
}

// Covers initials alone, and a last syllable that stops early, as "ha" does for hao.
TEST_F(PageTranslation, ReadsShortenedAndUnfinishedSyllables) {
  open({{"ni:hao", "你好", 5000}, {"ni:hao:ma", "你好吗", 5000}},
       with_initials_of({"ni", "hao", "ma"}));
  EXPECT_EQ(texts(translate("nh").entries).at(0), "你好");
  EXPECT_EQ(texts(translate("nhm").entries).at(0), "你好吗");
  EXPECT_EQ(texts(translate("niha").entries).at(0), "你好");
}

TEST_F(PageTranslation, NotesTheReadingThatAFuzzyRuleFound) {
  std::vector<SpellingRecord> spellings = exact_spellings();
  spellings.push_back({"si", "shi", kFuzzySpelling, 1 << 2});
  open({{"shi:jie", "世界", 5000}, {"si:jie", "四节", 5000}}, spellings);
  EXPECT_THAT(texts(translate("sijie").entries), ElementsAre("四节"));
  // Fuzzy spellings are in the dictionary from the start but answer only once their groups are
  // bound. The same letters are asked again, so a page remembered from before the binding would
  // fail here.
  translator_.bind_pinyin(pinyin_, {true, kAllFuzzyGroups});
  const TranslationResult found = translate("sijie");
  ASSERT_THAT(texts(found.entries), ElementsAre("四节", "世界"));
  EXPECT_EQ(found.entries[0].comment, "");
  EXPECT_EQ(found.entries[1].comment, "shi jie");
}

// The sentence takes all 7 letters, the word 5 and the single syllable 2. 吗 is absent because it
// doesn't stand at the front.
TEST_F(PageTranslation, OffersWordsForTheFront) {
  open({{"ni:hao", "你好", 5000}, {"ni", "你", 5000}, {"ma", "吗", 5000}});
  TranslationRequest mixed = request("nihaoma");
  mixed.partial = true;
  const TranslationResult found = translator_.translate(mixed);
  ASSERT_THAT(texts(found.entries), ElementsAre("你好吗", "你好", "你"));
  EXPECT_EQ(found.entries[0].text_action()->consumed, 7u);
  EXPECT_EQ(found.entries[1].text_action()->consumed, 5u);
  EXPECT_EQ(found.entries[2].text_action()->consumed, 2u);
}

TEST_F(PageTranslation, KeepsTheSentenceWhileTheNextSyllableIsBegun) {
  open({{"wo", "我", 5000}, {"ai:ni", "爱你", 5000}});
  TranslationRequest mixed = request("woainiv");
  mixed.partial = true;
  const TranslationResult found = translator_.translate(mixed);
  ASSERT_THAT(found.entries, testing::Not(IsEmpty()));
  EXPECT_EQ(found.entries[0].candidate.text, "我爱你");
  // Six of the seven letters are taken; "v" stays in the input for the syllable to come.
  EXPECT_EQ(found.entries[0].text_action()->consumed, 6u);
  EXPECT_TRUE(found.sentence);
}

// Nobody loses letters that spell nothing, as those of an English word.
TEST_F(PageTranslation, LeavesLettersThatSpellNothingForLater) {
  open({{"wo:de", "我的", 5000}, {"wo", "我", 5000}, {"gou", "狗", 5000}},
       with_initials_of({"gou"}));
  // The last input is the hardest: "g" is an initial of gou here, so wo de g can be read, yet 我的
  // must take four letters and leave "github" whole.
  for (const std::string input : {"wodev", "wodevideo", "wodegithub"}) {
    TranslationRequest mixed = request(input);
    mixed.partial = true;
    const TranslationResult found = translator_.translate(mixed);
    ASSERT_THAT(texts(found.entries), ElementsAre("我的", "我")) << input;
    EXPECT_EQ(found.entries[0].text_action()->consumed, 4u) << input;
    EXPECT_EQ(found.entries[1].text_action()->consumed, 2u) << input;
  }
}

TEST_F(PageTranslation, ComposesShortenedWords) {
  open({}, with_initials_of({"xiang", "ni", "men"}));
  // The writer takes the text first and the syllables second, the other way round from open(). It
  // is given the name y, and the dictionary is then opened as y.dict.bin.
  ASSERT_TRUE(kolva::resources::write_pinyin_dict(
      folder_ / "y",
      {{"我", "wo", 500'000}, {"想", "xiang", 300'000}, {"你们", "ni:men", 90'000}}));
  ASSERT_TRUE(dict_.open_dict(folder_ / "y.dict.bin"));
  // Only "wo" is typed in full; x, n and m must be widened to xiang, ni and men, the last two
  // forming one word.
  const TranslationResult found = translate("woxnm");
  ASSERT_THAT(found.entries, testing::Not(IsEmpty()));
  EXPECT_EQ(found.entries[0].candidate.text, "我想你们");
  EXPECT_EQ(found.entries[0].candidate.syllables, "wo:xiang:ni:men");
}

}  // namespace
}  // namespace mivora
