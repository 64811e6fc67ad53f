/*
 * Checks how the translator treats input that looks mistyped, against small dictionaries that each
 * test opens before it types. Some tests ask for the edits directly, through edits() or
 * typo_edits(); others run a whole translation and look where the corrected word lands, among the
 * entries or in slot_requests with a place of its own. Suppressions and the threshold stay set
 * once changed, so within a test the unchanged behaviour is checked first.
 */
#include "engine/spelling/typo_suppressions.h"
#include "engine/translate/test_translator.h"
#include "resources/make/top_n_writer.h"

namespace mivora {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::SizeIs;

class TypoTranslation : public TranslatorTest {
 protected:
  std::vector<std::string> edits(const std::string& input, TypoStep step) {
    std::vector<std::string> inputs;
    for (const TypoEdit& edit : translator_.typo_edits(input, step, &budget_)) {
      inputs.push_back(edit.input);
    }
    return inputs;
  }
};

TEST_F(TypoTranslation, ReadsSwappedLettersAsTheyWereMeant) {
  std::vector<SpellingRecord> spellings = exact_spellings();
  // A lone h can now stand for hao, so the front of nihoa also reads without a correction, and the
  // corrected word still has to come first.
  spellings.push_back({"h", "hao", kPartialSpelling});
  open({{"ni", "你", 1000}, {"hao", "好", 1000}, {"ni:hao", "你好", 1000}}, std::move(spellings));
  const TranslationResult found = translate("nihoa");
  ASSERT_THAT(found.entries, testing::Not(IsEmpty()));
  const CandidateEntry& first = found.entries[0];
  EXPECT_EQ(first.candidate.text, "你好");
  EXPECT_EQ(first.candidate.input_code, "nihao");
  EXPECT_EQ(first.text_action()->consumed, 5u);
  // Positions count the typed letters from 0: in nihoa the swapped pair is at 3 and 4.
  EXPECT_THAT(first.text_action()->corrected_positions, ElementsAre(3u, 4u));
  EXPECT_THAT(first.text_action()->variants,
              Each(Field(&CandidateCanonicalVariant::input_code, "nihao")));
}

TEST_F(TypoTranslation, FindsOneWrongKeyAtATime) {
  open({{"ni", "你", 1000}, {"hao", "好", 1000}, {"ni:hao", "你好", 1000}});
  const struct {
    const char* typed;
    const char* meant;
    std::vector<size_t> positions;
    // Typed length minus meant length: nihhao has 6 letters and nihao 5, which gives 1, while a
    // replaced key gives 0.
    int32_t length_change;
  } cases[] = {
      {"nihso", "nihao", {3}, 0},   // the key beside it
      {"nihhao", "nihao", {3}, 1},  // pressed twice
      {"nihjao", "nihao", {3}, 1},  // touched beside h
  };
  for (const auto& typo : cases) {
    SCOPED_TRACE(typo.typed);
    const auto found = translator_.typo_edits(typo.typed, TypoStep::whole_input, &budget_);
    ASSERT_THAT(found, testing::Not(IsEmpty()));
    // Only the first edit is compared, so further guesses may follow it.
    EXPECT_EQ(found[0].input, typo.meant);
    EXPECT_EQ(found[0].positions, typo.positions);
    EXPECT_EQ(found[0].length_change, typo.length_change);
  }
}

TEST_F(TypoTranslation, ACorrectionCoversAllTypedLetters) {
  open({{"ni:hao", "你好", 1000}});
  const TranslationResult found = translate("nihhao");
  ASSERT_THAT(found.entries, testing::Not(IsEmpty()));
  EXPECT_EQ(found.entries[0].candidate.text, "你好");
  // The typed letters count, not the five of nihao; a smaller number would leave a letter over.
  EXPECT_EQ(found.entries[0].text_action()->consumed, 6u);
}

TEST_F(TypoTranslation, LeavesAloneWhatIsNoMistake) {
  std::vector<SpellingRecord> spellings = exact_spellings();
  // With these initials as partial spellings, nih reads as ni and h, and nhnh as four initials, so
  // neither needs a correction.
  for (const char* initial : {"n", "h", "m"})
    spellings.push_back({initial, initial, kPartialSpelling});
  open({{"ni:hao", "你好", 1000}}, std::move(spellings));
  for (const char* typed : {"nih", "nhnh", "ni'hoa", "Nihoa", "nihao"}) {
    EXPECT_THAT(edits(typed, TypoStep::whole_input), IsEmpty()) << typed;
  }
  // Shows that the plain input does get an edit; otherwise the empty result after the suppression
  // would prove nothing.
  EXPECT_THAT(edits("nihoa", TypoStep::whole_input), testing::Not(IsEmpty()));
  ASSERT_TRUE(dict_.typo_suppressions()->add("nihoa"));
  EXPECT_THAT(edits("nihoa", TypoStep::whole_input), IsEmpty());
}

TEST_F(TypoTranslation, OffersAMuchBetterReadingInTheSecondPlace) {
  // nihai is a full reading in itself, so 你海 keeps the entries. The word one key away outweighs
  // its parts by 100,000,000 to 1 and gets a slot request.
  open({{"ni", "你", 1}, {"hai", "海", 1}, {"ni:hao", "你好", 100'000'000}});
  const TranslationResult found = translate("nihai");
  EXPECT_THAT(texts(found.entries), ElementsAre("你海"));
  ASSERT_THAT(found.slot_requests, SizeIs(1));
  const SlotRequest& correction = found.slot_requests[0];
  EXPECT_EQ(correction.entry.candidate.text, "你好");
  EXPECT_EQ(correction.entry.candidate.input_code, "nihao");
  EXPECT_EQ(correction.position, 2);
  EXPECT_EQ(correction.priority, PlacementPriority::typo_correction);

  TranslationRequest later = request("nihai");
  later.offset = 1;
  EXPECT_THAT(translator_.translate(later).slot_requests, IsEmpty());
  // The same input and weights gave a request above, so the threshold alone makes the difference
  // here.
  translator_.set_typo_threshold(60);
  EXPECT_THAT(translate("nihai").slot_requests, IsEmpty());
}

TEST_F(TypoTranslation, OffersACommonWordBehindRareOnes) {
  open({{"wen:yi", "文艺", 9'000},
        {"wen:yi", "瘟疫", 2'000},
        {"wen:ti", "问题", 900'000},
        {"wo:men", "我们", 2'000'000},
        {"wo:meng", "我梦", 30'000},
        {"yi:xie", "一些", 500'000},
        {"yi:xue", "医学", 80'000}});
  // The index is made from the open dictionary, so open() has to come first. Opening the
  // dictionary again and setting it anew follow once the index lies in the folder.
  ASSERT_TRUE(kolva::resources::write_top_n_index(dict_, {}, folder_ / "x.topn.bin"));
  ASSERT_TRUE(dict_.open_dict(folder_ / "x.dict.bin"));
  translator_.set_dict(&dict_);
  // wenyi is one key from wenti, whose word weighs 900,000 against 9,000, a hundredfold. yixue is
  // one key from yixie, but 500,000 against 80,000 is only about six times, and nothing is
  // offered.
  const struct {
    const char* typed;
    std::vector<std::string> offered;
    int32_t position;
  } cases[] = {
      {"wenyi", {"问题"}, SlotRequest::kLastOnPage},
      {"womne", {"我们"}, 2},
      {"yixue", {}, 0},  // a word that is common itself
      {"wenti", {}, 0},
  };
  for (const auto& slip : cases) {
    SCOPED_TRACE(slip.typed);
    std::vector<std::string> offered;
    for (const SlotRequest& request : translate(slip.typed).slot_requests) {
      offered.push_back(request.entry.candidate.text);
      // Runs once for each request, so the 0 in the cases without an offer is never compared.
      EXPECT_EQ(request.position, slip.position);
      EXPECT_EQ(request.entry.text_action()->consumed, std::string(slip.typed).size());
    }
    // Comparing the whole list makes a surplus request fail as well as a missing one.
    EXPECT_EQ(offered, slip.offered);
  }
}

}  // namespace
}  // namespace mivora
