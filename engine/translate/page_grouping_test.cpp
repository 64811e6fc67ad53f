/*
 * Checks how extensions, rare characters and parts are ordered and how a first page stretches. The
 * entries are built from a string of kinds, and each text but the rare one carries its position,
 * so the expected order can be read off directly.
 */
#include "engine/translate/page_grouping.h"

#include "engine/translate/test_translator.h"

namespace mivora::pinyin_internal {
namespace {

using testing::ElementsAre;

// One letter for each: w whole, p part, e extension, r rare whole, P pinned extension.
std::vector<CandidateEntry> entries_of(const std::string& kinds) {
  std::vector<CandidateEntry> entries;
  for (size_t i = 0; i < kinds.size(); ++i) {
    Candidate candidate;
    candidate.text = kinds[i] == 'r' ? "龘" : kinds[i] + std::to_string(i);
    candidate.score = kinds[i] == 'e' || kinds[i] == 'P' ? 40'000'000 : 65'000'000;
    candidate.weight = kinds[i] == 'r' ? 100 : 1000;
    candidate.pinned = kinds[i] == 'P';
    // With an input of five bytes, consuming two leaves a part and consuming five makes a whole.
    entries.push_back(make_text_candidate_entry(std::move(candidate), kinds[i] == 'p' ? 2 : 5));
  }
  return entries;
}

// P3 does not count as an extension, so e0, e1 and e4 are the three that stay and only e5 goes
// back.
TEST(PageGrouping, KeepsRareAndLongWordsBack) {
  std::vector<CandidateEntry> entries = entries_of("eerPeew");
  std::vector<Candidate> candidates;
  for (const CandidateEntry& entry : entries) candidates.push_back(entry.candidate);
  defer_extension_candidates(&candidates);
  std::vector<std::string> order;
  for (const Candidate& candidate : candidates) order.push_back(candidate.text);
  EXPECT_THAT(order, ElementsAre("e0", "e1", "P3", "e4", "w6", "e5", "龘"));
}

// The wholes w2 to w11 fill the ten leading places; w12 has to wait behind both parts.
TEST(PageGrouping, PutsPartsBehindTenWholes) {
  std::vector<CandidateEntry> entries = entries_of("prwwwwwwwwwwwp");
  group_parts_after_leading_wholes(5, &entries);
  const std::vector<std::string> order = texts(entries);
  EXPECT_EQ(order[9], "w11");
  EXPECT_THAT(std::vector(order.begin() + 10, order.end()), ElementsAre("p0", "p13", "w12", "龘"));
}

TEST(PageGrouping, AFirstPageStretchesForReadingsOfOneSentence) {
  std::vector<CandidateEntry> entries = entries_of("wwwwwwwwwwww");
  for (size_t i = 0; i < 7; ++i) {
    entries[i].candidate.kind = kSentence;
    entries[i].candidate.syllables = "ni:hao";
  }
  TranslationRequest request;
  request.input = "nihao";
  request.page_size = 5;
  // Without grouping the page ends at its plain size. With it, the sentences at 3 to 6 each add
  // one. A later page does not stretch.
  EXPECT_EQ(pinyin_page_end(request, entries), 5);
  request.group_sentences = true;
  EXPECT_EQ(pinyin_page_end(request, entries), 9);
  request.offset = 5;
  EXPECT_EQ(pinyin_page_end(request, entries), 10);
}

}  // namespace
}  // namespace mivora::pinyin_internal
