/*
 * Lets eight threads type into one service while the test's own thread keeps replacing settings
 * and dictionaries, adding words and queueing patches. Afterwards the totals show whether a word
 * or a learned preference got lost on the way. The threads use locals of the test and the
 * fixture's core, so they are joined before the totals are read and the core is stopped.
 */
#include <atomic>
#include <cstdlib>
#include <thread>

#include "service/test_service.h"

namespace mivora {
namespace {

using namespace std::chrono_literals;

class SessionManagerThreadsTest : public kvb::ServiceTest {
 protected:
  // KOLVA_STORM_SECONDS=30 for a long run by hand.
  static std::chrono::seconds storm_time() {
    const char* seconds = std::getenv("KOLVA_STORM_SECONDS");
    return std::chrono::seconds(seconds ? std::atoi(seconds) : 5);
  }
};

TEST_F(SessionManagerThreadsTest, ServesEightPeopleWhileEverythingChanges) {
  const std::pair<const char*, const char*> words[] = {
      {"nihao ", "你好"}, {"tianqi ", "天气"}, {"zhongguo ", "中国"}, {"hao ", "好"}};
  params_.background_refresh = true;
  params_.runs_background_workers = true;
  params_.query_deadline_ms = 0;  // a loaded machine would miss it
  // Built by hand instead of with `start`, because `deliver_candidates` has to be in place before
  // background threads run.
  core_ = std::make_unique<kvb::Core>();
  std::atomic<uint32_t> told{0};
  core_->deliver_candidates = [&](uint32_t) { ++told; };
  ASSERT_TRUE(core_->start(params_, nullptr));
  SessionManager& sessions = core_->sessions();

  std::atomic<bool> stop{false};
  std::atomic<uint32_t> typed{0};
  std::vector<std::thread> people;
  for (size_t person = 0; person < 8; ++person) {
    people.emplace_back([&, person] {
      const auto& [keys, word] = words[person % std::size(words)];
      while (!stop) {
        const uint32_t session = sessions.create_session(kClientCapabilityMask);
        for (int i = 0; i < 20 && !stop; ++i) {
          // All threads share the fixture's `type`, which only reads `core_`; nothing may replace
          // the core before they are joined.
          EXPECT_EQ(type(session, keys).commit_text, word);
          sessions.refresh_candidates(session);
          ++typed;
        }
        sessions.destroy_session(session);
      }
    });
  }

  const auto end = std::chrono::steady_clock::now() + storm_time();
  uint32_t round = 0;
  for (; std::chrono::steady_clock::now() < end; ++round) {
    auto config = std::make_shared<Config>(*core_->config());
    // Goes through 3, 4, 5, 6 and 7, then starts again at 3 in round 5.
    config->page_size = 3 + static_cast<int>(round % 5);
    EXPECT_TRUE(sessions.prepare_config(config, nullptr));
    // Must be the object that was prepared: equal contents in another one would not match.
    EXPECT_TRUE(sessions.apply_config(config));
    EXPECT_EQ(sessions.reload_dictionaries(), IPCStatus::ok);
    // The round makes each word new, such as 好你0 and 好你1, so the total at the end equals the
    // number of rounds.
    EXPECT_EQ(sessions.user_data().add_user_entry(UserDictKind::pinyin, "haoni",
                                                  "好你" + std::to_string(round), "hao:ni"),
              0u);
    EXPECT_TRUE(core_->enqueue_patch(R"({"style": {"font_point": 16}})"));
  }
  stop = true;
  for (std::thread& person : people) person.join();
  EXPECT_GT(typed, 0u);
  EXPECT_EQ(sessions.user_data().query_user_entries("", UserDictKind::pinyin, 0, 1).match_total,
            round);
  const uint64_t learned = sessions.user_data()
                               .query_lexicon_entries(LexiconResource::candidate_preferences, "",
                                                      UserDictKind::pinyin, 0, 100, false)
                               .match_total;
  // Two people type each of the four words, but a word counts once however often it is committed.
  EXPECT_EQ(learned, std::size(words));
  EXPECT_TRUE(core_->stop());
}

}  // namespace
}  // namespace mivora
