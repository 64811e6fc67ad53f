#include "engine/pages/later_page_order.h"

#include <gmock/gmock.h>

#include "engine/pages/long_pinyin_order.h"

namespace mivora {
namespace {

using testing::ElementsAre;

constexpr size_t kInput = 9;  // letters typed

CandidateEntry entry(const std::string& text, size_t consumed = kInput, int32_t score = 0) {
  Candidate candidate;
  candidate.text = text;
  candidate.score = score;
  candidate.weight = 500;
  return make_text_candidate_entry(std::move(candidate), consumed);
}

CandidateEntry rare(const std::string& text, size_t consumed) {
  CandidateEntry rare = entry(text, consumed);
  rare.candidate.weight = 1;
  return rare;
}

CandidateEntry emoji(const std::string& text) {
  CandidateEntry emoji = entry(text);
  emoji.candidate.source = CandidateSource::symbol;
  return emoji;
}

CandidateEntry sentence(const std::string& text) {
  CandidateEntry sentence = entry(text);
  sentence.candidate.kind = kSentence;
  return sentence;
}

std::vector<std::string> texts(const std::vector<CandidateEntry>& entries) {
  std::vector<std::string> texts;
  for (const CandidateEntry& entry : entries) texts.push_back(entry.candidate.text);
  return texts;
}

class LaterPageOrderTest : public testing::Test {
 protected:
  void merge(std::vector<PagingSource> sources, bool aux) {
    order_later_pages(std::move(sources), admission_, aux, pool_, flags_);
  }

  PagingAdmission admission_{kInput};
  std::vector<CandidateEntry> pool_;
  std::vector<uint8_t> flags_;
};

TEST_F(LaterPageOrderTest, PutsWhatFewPeopleWantBehindTheRest) {
  constexpr int32_t kLonger = 30'000'000;  // words with more syllables than were typed
  admission_.see(entry("shown"));
  const PagingSource rest{{entry("late"), entry("rest")}, 0, true};
  const PagingSource pool{
      {rare("龘", kInput), rare("靐", 3), entry("whole"), entry("part", 3), entry("late"),
       emoji("☺"), entry("shown", 5), entry("1", kInput, kLonger), entry("2", kInput, kLonger),
       entry("3", kInput, kLonger), entry("4", kInput, kLonger + 4),
       entry("5", kInput, kLonger + 5)},
      0,
      false};
  merge({rest, pool}, false);
  EXPECT_THAT(texts(pool_), ElementsAre("rest", "part", "late", "whole", "☺", "1", "2", "3", "5",
                                        "4", "龘", "靐"));
}

TEST_F(LaterPageOrderTest, KeepsWhatFitsTheAuxCodeInFront) {
  merge({{{entry("a"), entry("b")}, 1, true}, {{rare("龘", 3), emoji("☺"), entry("c")}, 2, false}},
        true);
  EXPECT_THAT(texts(pool_), ElementsAre("a", "龘", "☺", "b", "c"));
  EXPECT_THAT(flags_, ElementsAre(1, 1, 1, 0, 0));
}

class LongPinyinOrderTest : public testing::Test {
 protected:
  LongPinyinOrderTest() {
    in_.input_length = in_.caret = kInput;
    in_.page_size = 5;
    in_.first_page = &first_page_;
    in_.shown = 1;
  }

  std::vector<std::string> arrange(std::vector<CandidateEntry> pool) {
    return texts(arrange_later_pages(std::move(pool), in_));
  }

  LaterPagesInput in_;
  std::vector<CandidateEntry> first_page_ = {sentence("abc")};
};

TEST_F(LongPinyinOrderTest, OffersFirstWordsAndFirstCharacters) {
  in_.exact_reading = [](const CandidateEntry& entry) { return entry.candidate.text != "x"; };
  EXPECT_THAT(
      arrange({entry("W1"), entry("ab", 6), emoji("☺"), entry("b", 4), entry("x", 3), entry("a", 3),
               entry("y", 3), entry("W2"), entry("W3"), entry("W4"), entry("abz", 7),
               entry("az", 6), entry("av", 6), entry("W1", 5)}),
      ElementsAre("abz", "ab", "☺", "az", "a", "y", "W1", "W2", "W3", "av", "W1", "x", "b", "W4"));
}

TEST_F(LongPinyinOrderTest, BeginsWithTheSentencesOwnFront) {
  in_.sentence_prefix = [](const CandidateEntry&) { return entry("ab", 6); };
  in_.caret = 6;
  const std::vector<CandidateEntry> extras = {entry("extra"), entry("a", 3), rare("龘", 3)};
  in_.first_page_extras = &extras;
  first_page_.push_back(entry("rest"));
  EXPECT_THAT(arrange({entry("az", 6), entry("ab", 6), entry("a", 3), entry("abz", 7)}),
              ElementsAre("rest", "extra", "ab", "a", "az"));
}

}  // namespace
}  // namespace mivora
