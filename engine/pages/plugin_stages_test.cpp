/*
 * Runs a whole engine with fake plugins and follows a page from the pending query, through an
 * answer and a refresh, to the reordered candidates. The fakes answer from a map that the tests
 * fill between refreshes. Where the plugin host is unavailable, the tests return early and one of
 * them starts this program again from a folder that holds a guard.
 */
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>

#include "engine/input/test_engine.h"
#include "engine/pages/plugin_order.h"
#include "platform/directories.h"
#include "platform/plugin_barrier.h"

namespace mivora {
namespace {

using testing::Contains;
using testing::Not;

// Answers by the typed letters; everything else is still to be asked.
class FakeRanking : public plugin::Ranking {
 public:
  bool active() const override { return true; }
  bool generates() const override { return true; }
  std::optional<PluginRankAnswer> cached(const PluginRankQuery& query) const override {
    const auto found = answers.find(query.input);
    return found == answers.end() ? std::nullopt : std::optional(found->second);
  }

  std::map<std::string, PluginRankAnswer> answers;
};

// The suite's name is repeated in the filter of the command below, so the two must change
// together.
class PluginStages : public EngineTest {
 protected:
  void SetUp() override {
    if (!kPluginHostAvailable) return;
    config_.plugins = {.enable = true, .rank = "ranker", .compose = "composer"};
    start({{"你好", "ni:hao", 900},
           {"你", "ni", 800},
           {"泥", "ni", 500},
           {"好", "hao", 700},
           {"吗", "ma", 700},
           {"妈", "ma", 600}});
    engine_.plugins().rank_plugin = &rank_;
    engine_.plugins().compose_plugin = &compose_;
  }

  // As the session layer does when an answer has arrived.
  bool refresh() { return engine_.refresh_continuation(engine_.continuation_key()); }
  bool chosen_by_plugin() const {
    return engine_.context().translation.entries[0].candidate.recommended_by_plugin;
  }

  FakeRanking rank_;
  FakeRanking compose_;
};

// Plugins count only where their guard stands beside the program.
TEST_F(PluginStages, RunInACopyOfThisProgramWithAGuard) {
  // This return also keeps the copy from starting a further copy of itself.
  if (kPluginHostAvailable) return;
  namespace fs = std::filesystem;
  const kolva::platform::TestFolder app(kolva::platform::executable_directory());
  fs::create_directories(app / "MacOS");
  fs::create_directories(app / "Helpers");
  const std::string guard = app / "Helpers/kolva-plugin-guard";
  std::ofstream(guard).put('\n');
  fs::permissions(guard, fs::perms::owner_all);
  // A hard link gives the running copy a path of its own in the new folder; through a symbolic
  // link, /proc/self/exe would still resolve to the old place. Both paths must lie on one file
  // system.
  fs::create_hard_link(fs::read_symlink("/proc/self/exe"), app / "MacOS/test");
  const std::string command = "'" + app.path() + "MacOS/test' --gtest_filter='PluginStages.*'";
  EXPECT_EQ(std::system(command.c_str()), 0);
}

TEST_F(PluginStages, PutTheChosenWordFirst) {
  if (!kPluginHostAvailable) return;
  type("ni");
  const std::vector<std::string> before = candidates();
  const std::shared_ptr<const PluginRankQuery> query =
      engine_.plugins().rank_page_memory.pending_query;
  // Stops the test here if nothing is pending, as the query is dereferenced next.
  ASSERT_TRUE(query);
  EXPECT_EQ(query->scheme + " " + query->pinyin, "pinyin ni");
  ASSERT_GT(query->candidates.size(), 1u);
  EXPECT_EQ(query->candidates[1].text, before[1]);
  EXPECT_FALSE(chosen_by_plugin());

  PluginScores& scores = rank_.answers["ni"].scores;
  // The number of scores must match the query, or the answer is ignored. Only candidate 1 gets a
  // score, so it is the one picked.
  scores.resize(query->candidates.size());
  scores[1] = 0.5;
  ASSERT_TRUE(refresh());
  EXPECT_EQ(candidates()[0], before[1]);
  EXPECT_EQ(candidates()[1], before[0]);
  EXPECT_TRUE(chosen_by_plugin());
  // With the cache empty the refresh misses, and the remembered text puts the same word first
  // again.
  rank_.answers.clear();  // until the next answer this one holds
  ASSERT_TRUE(refresh());
  EXPECT_EQ(candidates()[0], before[1]);

  // Private input makes the plugins inactive, so the refreshed page has its own order and the
  // query left by the last miss is gone.
  engine_.set_private_input(true);
  ASSERT_TRUE(refresh());
  EXPECT_EQ(candidates(), before);
  EXPECT_FALSE(engine_.plugins().rank_page_memory.pending_query);
}

TEST_F(PluginStages, AddSentencesThatTheLettersSpell) {
  if (!kPluginHostAvailable) return;
  type("nihaoma");
  ASSERT_EQ(candidates()[0], "你好吗");
  EXPECT_TRUE(engine_.plugins().compose_page_memory.pending_query);
  // "你好你" has the higher score, but its last character cannot be read from "ma". The other
  // sentence wins because the page's own sentence has no score at all.
  compose_.answers["nihaoma"].sentences = {{"泥好妈", 2}, {"你好你", 3}};
  ASSERT_TRUE(refresh());
  EXPECT_EQ(candidates()[0], "泥好妈");
  EXPECT_TRUE(chosen_by_plugin());
  EXPECT_THAT(candidates(), Not(Contains("你好你")));
  type(" ");
  EXPECT_EQ(committed(), "泥好妈");
}

}  // namespace
}  // namespace mivora
