/*
 * Tests lookup by typed code on small dictionaries that each test writes to a temporary folder and
 * opens with or without the prefix index. They pin down the order, the scores and how many entries
 * were walked. The fixture's trace is passed to each look_up call.
 */
#include <gmock/gmock.h>

#include "engine/dict/dict.h"
#include "platform/query_trace.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"

namespace mivora {
namespace {

using kolva::resources::DictWord;
using testing::ElementsAre;
using testing::IsEmpty;

class CodeLookup : public testing::Test {
 protected:
  // A failed ASSERT leaves only this helper, and the test that called it goes on.
  void open(const std::vector<DictWord>& words, bool with_index) {
    ASSERT_TRUE(kolva::resources::write_wubi_dict(folder_ / "w", words));
    ASSERT_TRUE(with_index ? dict_.open_wubi_dict(folder_ / "w.dict.bin", folder_ / "w.prefix.bin")
                           : dict_.open_dict(folder_ / "w.dict.bin"));
  }
  // "text score", in order.
  std::vector<std::string> look_up(const std::string& code, int limit = 10) {
    std::vector<std::string> found;
    for (const Candidate& c : dict_.lookup(code, limit, &trace_)) {
      found.push_back(c.text + " " + std::to_string(c.score));
    }
    return found;
  }

  kolva::platform::TestFolder folder_;
  Dict dict_{UserDictKind::wubi};
  QueryTrace trace_;
};

TEST_F(CodeLookup, RanksByCodeAndWeightWithoutAnIndex) {
  open({{"五", "ab", 5},
        {"长", "abc", 900},
        {"九", "ab", 9},
        {"九", "abd", 99},
        {"\uE000", "ab", 999}},
       false);
  // The first score is 100000 + 98 * 100 + 9. The word also stands under "abd", but its shorter
  // code wins, and the private use character is hidden in spite of its weight.
  EXPECT_THAT(look_up("ab"), ElementsAre("九 109809", "五 109805", "长 10600"));
  EXPECT_THAT(look_up("ab", 1), ElementsAre("九 109809"));
  EXPECT_THAT(look_up("ab", 0), IsEmpty());
  EXPECT_THAT(look_up("b"), IsEmpty());
}

TEST_F(CodeLookup, OffersTheIndexInItsOrder) {
  std::vector<DictWord> words;
  for (int i = 0; i < 40; ++i) words.push_back({"字" + std::to_string(10 + i), "ab", 100 - i});
  open(words, true);
  // These are the three heaviest words, so the walk meets them first.
  for (const char* hidden : {"字10", "字11", "字12"}) dict_.disable_system_entry(hidden);
  const auto found = look_up("a");
  ASSERT_EQ(found.size(), 10u);
  EXPECT_EQ(found.front(), "字13 100000");
  EXPECT_EQ(found.back(), "字22 99991");
  // Three hidden entries and ten offered ones were walked; the scores above count only the offered
  // ones.
  EXPECT_EQ(trace_.prefix_scan, 13u);
}

TEST_F(CodeLookup, MergesWordListsAndTheUsersWords) {
  for (const bool with_index : {true, false}) {
    open({{"甲", "ab", 5}, {"乙", "abcd", 900}}, with_index);
    // The third word repeats a system word and must not show up twice.
    dict_.set_extension({{"丙", "ab", 1}, {"丁", "abc", 1}, {"甲", "ab", 1}}, {});
    const auto found = dict_.lookup("ab", 10);
    std::vector<std::string> texts;
    for (const Candidate& candidate : found) texts.push_back(candidate.text);
    EXPECT_THAT(texts, ElementsAre("甲", "丙", "丁", "乙")) << with_index;
  }
  // The user's words compare by score: one of this very code comes first.
  ASSERT_TRUE(dict_.add_user_entry("乙", "ab", ""));
  // The last pass of the loop left the dictionary open without an index. There the system's own
  // entry for the user's word scores 9600 + 900 = 10500, behind the 109805 of the other word; the
  // user's entry replaces it and moves to the front, and the limit cuts off the list words.
  const auto found = dict_.lookup("ab", 2);
  ASSERT_EQ(found.size(), 2u);
  EXPECT_EQ(found[0].text, "乙");
  EXPECT_EQ(found[0].kind, kUserWord);
  EXPECT_EQ(found[1].text, "甲");
}

}  // namespace
}  // namespace mivora
