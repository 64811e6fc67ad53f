/*
 * Runs a table of requests and pages through place_slot_requests() and compares the resulting
 * order. Every page entry is a single letter, so a page and its expected result can be written as
 * short strings.
 */
#include "engine/candidates/slot_request.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

CandidateEntry entry(const std::string& text) {
  Candidate candidate;
  candidate.text = text;
  return make_text_candidate_entry(candidate, 1);
}

// Only typo corrections get `needs_page`, so the cases with kTypo are the ones that exercise that
// rule.
SlotRequest at(const std::string& text, int32_t position,
               PlacementPriority priority = PlacementPriority::custom_phrase) {
  return {entry(text), position, priority, priority == PlacementPriority::typo_correction};
}

TEST(SlotRequests, TakeTheirPlacesOnThePage) {
  constexpr auto kTypo = PlacementPriority::typo_correction;
  constexpr auto kWord = PlacementPriority::english_word;
  struct Case {
    std::vector<SlotRequest> requests;
    std::string page;  // one letter an entry
    std::string placed;
    int32_t limit = 0;
  };
  // The case with A twice shows priority beating list order: the custom phrase at 3 is placed
  // first and the word at 1 is dropped as its duplicate, giving xyAz. In the case with page x, the
  // request for x empties the page, so T has nothing to join.
  for (const Case& c : {Case{{at("A", 1), at("B", 1)}, "xyz", "ABxyz"},
                        {{at("A", 2), at("B", 3)}, "xyz", "xAByz"},
                        {{at("T", 2, kTypo), at("E", 1, kWord)}, "xyz", "ExTyz"},
                        {{at("A", 9)}, "xyz", "xyzA"},
                        {{at("A", -3)}, "xyz", "Axyz"},
                        {{at("z", 1)}, "xyz", "zxy"},
                        {{at("z", 2, kTypo)}, "xyz", "xyz"},
                        {{at("T", 2, kTypo), at("x", 1)}, "x", "x"},
                        {{at("A", 1, kWord), at("A", 3)}, "xyz", "xyAz"},
                        {{at("A", 1)}, "xyz", "Ax", 2},
                        {{}, "xyz", "xy", 2},
                        {{}, "", ""}}) {
    std::vector<CandidateEntry> page;
    for (const char letter : c.page) page.push_back(entry(std::string(1, letter)));
    // The cut is part of the call, so a case with limit 2 expects two letters.
    place_slot_requests(c.requests, page, c.limit);
    std::string placed;
    for (const CandidateEntry& e : page) placed += e.candidate.text;
    EXPECT_EQ(placed, c.placed);
  }
}

}  // namespace
}  // namespace mivora
