/*
 * Checks the placing of followers with plain letters instead of real words and emoji. A fixed
 * source gives three followers to a and one to b, and the tests vary the page size, the flags and
 * whether waiting followers are forced out. Results are compared as texts, in which digits are
 * followers and letters are words.
 */
#include "engine/pages/followers.h"

#include <gmock/gmock.h>

#include <map>
#include <string>

namespace mivora {
namespace {

using testing::ElementsAre;

CandidateEntry entry(const std::string& text, CandidateSource source = CandidateSource::pinyin) {
  Candidate candidate;
  candidate.text = text;
  candidate.source = source;
  return make_text_candidate_entry(candidate, 1);
}

std::vector<std::string> texts(const std::vector<CandidateEntry>& entries) {
  std::vector<std::string> out;
  for (const CandidateEntry& entry : entries) out.push_back(entry.candidate.text);
  return out;
}

// "a" has three followers, "b" one.
std::vector<CandidateEntry> followers(const CandidateEntry& lead) {
  const std::map<std::string, std::vector<std::string>> all = {{"a", {"1", "2", "3"}},
                                                               {"b", {"4"}}};
  std::vector<CandidateEntry> out;
  const auto found = all.find(lead.candidate.text);
  if (found == all.end()) return out;
  for (const std::string& text : found->second) out.push_back(entry(text, CandidateSource::symbol));
  return out;
}

std::vector<CandidateEntry> letters() {
  return {entry("a"), entry("b"), entry("c"), entry("d"), entry("e")};
}

TEST(FollowersTest, StandBehindTheirWordOnHalfAPage) {
  // Half of five is two, so 1 and 2 follow a, and b and c complete the page. 3 and 4 have waited
  // and open the second page.
  FollowerLayout layout{.page_size = 5};
  EXPECT_THAT(texts(lay_out_followers(letters(), layout, followers, true)),
              ElementsAre("a", "1", "2", "b", "c", "3", "4", "d", "e"));
}

TEST(FollowersTest, WithoutRoomWaitOrComeLast) {
  FollowerLayout layout{.page_size = 1};
  EXPECT_THAT(texts(lay_out_followers(letters(), layout, followers, false)),
              ElementsAre("a", "b", "c", "d", "e"));
  EXPECT_EQ(layout.pending.size(), 4u);
  // The same layout goes on with no new entries, so only the four waiting followers come out.
  EXPECT_THAT(texts(lay_out_followers({}, layout, followers, true)),
              ElementsAre("1", "2", "3", "4"));
}

TEST(FollowersTest, StayOutOfAFlaggedGroup) {
  std::vector<uint8_t> flags = {1, 1, 0, 0, 0};
  // Nine allows four followers, so here the flags alone decide the places: b is flagged and holds
  // back 1 to 3 until the group ends.
  FollowerLayout layout{.page_size = 9};
  EXPECT_THAT(texts(lay_out_followers(letters(), layout, followers, true, &flags)),
              ElementsAre("a", "b", "1", "2", "3", "4", "c", "d", "e"));
  EXPECT_THAT(flags, ElementsAre(1, 1, 0, 0, 0, 0, 0, 0, 0));

  // The call before has replaced the flags with nine values, so they are set anew.
  flags = {1, 1, 0, 0, 0};
  layout = {.page_size = 9, .inherit_flag = true};
  EXPECT_THAT(texts(lay_out_followers(letters(), layout, followers, true, &flags)),
              ElementsAre("a", "1", "2", "3", "b", "4", "c", "d", "e"));
  // Followers that came in among flagged words carry the flag, and the group grows from two to
  // six.
  EXPECT_THAT(flags, ElementsAre(1, 1, 1, 1, 1, 1, 0, 0, 0));
}

}  // namespace
}  // namespace mivora
