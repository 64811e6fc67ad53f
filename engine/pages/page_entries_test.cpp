/*
 * Builds small pages by hand and checks the order of texts that the two rearranging functions
 * leave behind.
 */
#include "engine/pages/page_entries.h"

#include <gmock/gmock.h>

#include <utility>

namespace mivora {
namespace {

using testing::ElementsAre;

// Every entry consumes two bytes, which makes it a choice for the whole input "ab".
CandidateEntry entry(std::string text, int32_t kind = kWord, std::string syllables = {}) {
  Candidate candidate;
  candidate.text = std::move(text);
  candidate.kind = kind;
  candidate.syllables = std::move(syllables);
  candidate.weight = 500;
  return make_text_candidate_entry(std::move(candidate), 2);
}

std::vector<std::string> texts(const std::vector<CandidateEntry>& entries) {
  std::vector<std::string> texts;
  for (const CandidateEntry& entry : entries) texts.push_back(entry.candidate.text);
  return texts;
}

TEST(PageEntries, FewSentencesStayInFront) {
  std::vector<CandidateEntry> page;
  for (const char* text : {"a1", "a2", "a3", "a4"}) page.push_back(entry(text, kSentence, "a:b"));
  page.push_back(entry("word"));
  for (const char* text : {"b", "c", "d", "e"}) page.push_back(entry(text, kSentence, text));
  page.push_back(entry("mine", kSentence, "a:b"));
  page.back().candidate.learned = true;
  // The fourth sentence of reading "a:b" goes back without counting towards the total. Then a1 to
  // a3 with b and c make five, so d and e follow it, while the learned "mine" is exempt.
  move_extra_sentences_back("ab", page);
  EXPECT_THAT(texts(page), ElementsAre("a1", "a2", "a3", "word", "b", "c", "mine", "a4", "d", "e"));
}

TEST(PageEntries, RareWordsComeLast) {
  std::vector<CandidateEntry> page = {entry("龘"), entry("龘龘"), entry("的"), entry("靐")};
  for (CandidateEntry& rare : page) rare.candidate.weight = 100;
  page[3].candidate.learned = true;
  // The high score puts these four in the extension band; "last" has none and stays.
  for (const char* text : {"1", "2", "3", "4"}) {
    page.push_back(entry(text));
    page.back().candidate.score = 30'000'000;
  }
  page.push_back(entry("last"));
  std::vector<CandidateEntry> copy = page;
  // Three extension words stay and "4" is taken. Of the low-weight entries only the single,
  // unlearned "龘" goes.
  EXPECT_THAT(texts(take_trailing_entries(page, 2, 0)), ElementsAre("4", "龘"));
  EXPECT_THAT(texts(page), ElementsAre("龘龘", "的", "靐", "1", "2", "3", "last"));

  const auto keep = [](const CandidateEntry& shown) { return shown.candidate.text == "2"; };
  // With two kept before, "1" takes the last place and "2" stays only through `keep`.
  EXPECT_THAT(texts(take_trailing_entries(copy, 2, 2, keep)), ElementsAre("3", "4", "龘"));
}

}  // namespace
}  // namespace mivora
