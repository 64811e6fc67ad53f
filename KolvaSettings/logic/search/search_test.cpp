/*
 * Drives the settings search from a typed query to the opened row, then checks the index and the
 * pinyin table alone on small made-up inputs. The fixture's controller reads texts and readings
 * from the test data; show() gives it a language before a test sets queries, and find() types a
 * query and picks one result by its id. The query stays set afterwards, so a test can go on to
 * read the results or change the language under it.
 */
#include <gmock/gmock.h>

#include "KolvaSettings/logic/fakes/manual_scheduler.h"
#include "KolvaSettings/logic/search/search_controller.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// All pages, with the texts and the readings that the application has.
class Search : public testing::Test {
 protected:
  // This switch isn't part of the fixture and would outlive it, so the destructor turns it off
  // again for the tests that follow.
  Search() { PageRegistry::showAllForTest(true); }
  ~Search() override { PageRegistry::showAllForTest(false); }

  void show(const char* language) {
    search.follow(UIStrings::load(language, KOLVA_TEST_DATA), KOLVA_TEST_DATA);
  }
  // Returns a copy, which stays good when the next query replaces the results. A miss is a
  // non-fatal failure with an empty result, so the remaining cases of a table still run.
  SearchResult find(const char* query, std::string_view id) {
    search.setQuery(query);
    for (const SearchResult& result : search.results()) {
      if (result.id() == id) return result;
    }
    ADD_FAILURE() << query << " does not find " << id;
    return {};
  }

  SearchController search{KOLVA_TEST_DATA "/uv_chars.tsv"};
};

// Marks are character positions in the shown title 输入方式: fangshi marks 2 and 3, while a hit in the
// English title or the keywords marks nothing. In the last case only 输入 lies in the title, hence 0
// and 1.
TEST_F(Search, FindsSettingsInEveryWayOfWritingThem) {
  show("zh-CN");
  const struct {
    const char* query;
    const char* id;
    int score;
    std::set<int> marked;
  } cases[] = {
      {"srfs", "general/input-style", 70, {0, 1, 2, 3}},
      {"shurufangshi", "general/input-style", 80, {0, 1, 2, 3}},
      {"ck", "dictionary/", 85, {0, 1}},
      {"ciku", "dictionary/", 95, {0, 1}},
      {"ci'ku", "dictionary/", 95, {0, 1}},
      {"词库", "dictionary/", 135, {0, 1}},
      {"DICTIONARY", "dictionary/", 115, {}},
      {"fangshi", "general/input-style", 70, {2, 3}},
      {"hotkey", "keys/switch-ascii", 50, {}},
      {"输入 pinyin", "general/input-style", 170, {0, 1}},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.query);
    const SearchResult found = find(one.query, one.id);
    EXPECT_EQ(found.score, one.score);
    EXPECT_EQ(found.marked, one.marked);
  }
  // The first query holds nothing but white space, the wide Chinese space included. The second has
  // a word that matches and one that doesn't: all words must be found.
  for (const char* nothing : {" \t　", "输入方式 没有这个"}) {
    search.setQuery(nothing);
    EXPECT_THAT(search.results(), IsEmpty()) << nothing;
  }
  search.setQuery("e");
  EXPECT_EQ(search.results().size(), SettingsSearch::mostResults);
}

TEST_F(Search, FollowsTheLanguageWithAQueryTyped) {
  show("zh-CN");
  EXPECT_EQ(find("srfs", "general/input-style").title, "输入方式");
  // No query is set again here: following a language has to repeat the search by itself. The
  // pinyin still finds the row, but its marks belong to the Chinese title and must not appear on
  // the English one.
  show("en-US");
  ASSERT_FALSE(search.results().empty());
  EXPECT_EQ(search.results()[0].title, "Input style");
  EXPECT_THAT(search.results()[0].marked, IsEmpty());
  EXPECT_FALSE(find("形码", "general/aux-code").snippet) << "Chinese says nothing to this reader";
  EXPECT_EQ(find("auxiliary", "general/aux-code").snippet,
            (SearchResult::Snippet{"", "auxiliary", ""}));
}

TEST_F(Search, OpensTheRowOrTheOneThatLeadsToIt) {
  const auto scheduler = std::make_shared<ManualScheduler>();
  Router router(SettingsPage::about, scheduler);
  show("zh-CN");
  const auto choose = [&](const char* query, std::string_view id,
                          const std::set<std::string>& hidden) {
    find(query, id);
    // The controller chooses by position, so the id is turned into an index first. Choosing clears
    // the query, so the loop must stop there.
    for (size_t i = 0; i < search.results().size(); ++i) {
      if (search.results()[i].id() == id) {
        search.choose(static_cast<int>(i), router, hidden);
        break;
      }
    }
    EXPECT_EQ(search.query(), "");
    return router.target() ? router.target()->anchor : "";
  };
  EXPECT_EQ(choose("辅助码方案", "general/aux-scheme", {}), "aux-scheme");
  EXPECT_EQ(router.selection(), SettingsPage::general);
  // With its own row hidden, the result leads to the row that stands in for it.
  EXPECT_EQ(choose("辅助码方案", "general/aux-scheme", {"aux-scheme"}), "aux-code");
  // A position past the end must change nothing.
  search.choose(99, router, {});
  EXPECT_EQ(router.selection(), SettingsPage::general);
}

TEST_F(Search, MovesTheHighlightRoundAndRound) {
  show("zh-CN");
  search.move(1);
  EXPECT_EQ(search.active(), 0);
  search.setQuery("输入");
  const int last = static_cast<int>(search.results().size()) - 1;
  ASSERT_GT(last, 0);
  search.move(-1);
  EXPECT_EQ(search.active(), last);
  search.move(1);
  EXPECT_EQ(search.active(), 0);
}

TEST_F(Search, EveryTextOfARowIsThere) {
  for (const char* language : {"zh-CN", "en-US"}) {
    // Each language is loaded alone, so a key missing in one can't be filled from the other.
    const UIStrings strings(language,
                            {{language, UIStrings::readTable(std::string(KOLVA_TEST_DATA) + "/ui." +
                                                             language + ".json")}});
    for (const SearchEntry& entry : SettingsSearch::entries()) {
      std::vector<std::string> keys = entry.options;
      keys.push_back(entry.title);
      if (entry.desc) keys.push_back(*entry.desc);
      for (const std::string& key : keys) {
        EXPECT_TRUE(strings.resolution(key).layer) << language << ' ' << key;
      }
    }
  }
  EXPECT_EQ(SettingsSearch::rows().size(), 81u);
}

TEST(SearchIndex, CutsALongTextAroundTheMatch) {
  const std::string before(25, 'a'), after(31, 'b');
  const UIStrings strings("en-US",
                          {{"en-US", {{"title", "Title: …"}, {"desc", before + "X" + after}}}});
  const std::vector<SearchEntry> entries = {
      {SettingsPage::general, "row", "title", "desc", {}, {}, ""}};
  const SearchIndex index(strings, strings, strings, {}, entries);
  // The small x finds the capital one. Of the 25 characters before it 18 stay, and of the 31 after
  // it 30; an ellipsis marks each cut.
  const auto found = index.query("x");
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].title, "Title");
  EXPECT_EQ(found[0].snippet,
            (SearchResult::Snippet{"…" + std::string(18, 'a'), "X", std::string(30, 'b') + "…"}));
}

TEST(PinyinTable, KeepsTheFirstEightSpellings) {
  const PinyinTable table = PinyinTable::parse(
      "#\t\t\tno\n重\t\t\tzhong,chong\t0\n行\t\t\txing,hang\n和\tx\n乐\t\t\tle,yue,yao\n",
      {U'重', U'行', U'和'});
  // The comment line, 和 with too few columns and 乐, which wasn't asked for, are all left out.
  EXPECT_EQ(table.readings.size(), 2u);
  const auto spellings = table.spellings("重 行A");
  // Two readings each for 重 and 行 make 2 × 2 = 4 spellings. The space gives no letter but still
  // counts as a position, so the initials come from 0, 2 and 3.
  ASSERT_EQ(spellings.size(), 4u);
  EXPECT_EQ(spellings[0].full, "zhongxinga");
  EXPECT_EQ(spellings[3].initials, "cha");
  EXPECT_THAT(spellings[0].initialSource, ElementsAre(0, 2, 3));
  // Four times two readings would be 16 spellings without the limit.
  EXPECT_EQ(table.spellings("重重重重").size(), PinyinTable::mostSpellings);
  EXPECT_THAT(table.spellings("：…"), IsEmpty());
}

}  // namespace
}  // namespace kolva::settings
