#include "service/next_words.h"

#include <future>

#include "formats/key_event.h"
#include "service/glosses.h"
#include "service/test_service.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

TEST(NextWordsTest, FollowWordsAndNotMarks) {
  EXPECT_TRUE(commit_brings_next_words("你好", CommitSource::candidate, true));
  EXPECT_FALSE(commit_brings_next_words("nihao", CommitSource::raw, true));
  EXPECT_FALSE(commit_brings_next_words("1", CommitSource::candidate, true));
  EXPECT_TRUE(commit_brings_next_words("hello ", CommitSource::raw, false));
  EXPECT_FALSE(commit_brings_next_words("hello", CommitSource::raw, false));
  EXPECT_FALSE(commit_brings_next_words("12 ", CommitSource::raw, false));
}

TEST(NextWordsTest, ReadsGlosses) {
  EXPECT_THAT(decode_candidate_gloss("n.\x1Fwater\x1Eriver"),
              ElementsAre(Pair("n.", "water"), Pair("", "river")));
  EXPECT_THAT(decode_candidate_gloss("\x1E\x1E"), IsEmpty());
}

class NextWordsServiceTest : public kvb::ServiceTest {
 protected:
  // Waits until the client is told.
  ProcessKeyResult offered(uint32_t session) {
    told_.get_future().wait();
    told_ = {};
    return core_->sessions().refresh_candidates(session);
  }

  std::promise<void> told_;
};

TEST_F(NextWordsServiceTest, OffersWordsAfterACommitAndTakesOne) {
  std::vector<std::string> asked;
  params_.background_refresh = true;
  params_.next_words_source = [&](const std::string& context, const std::string& language, size_t) {
    asked.push_back(language + ":" + context);
    return Words{"世界", "中国"};
  };
  core_ = std::make_unique<kvb::Core>();
  core_->deliver_candidates = [this](uint32_t) { told_.set_value(); };
  ASSERT_TRUE(core_->start(params_, nullptr));
  SessionManager& sessions = core_->sessions();
  auto config = std::make_shared<Config>(*core_->config());
  config->vexa.enable = true;
  ASSERT_TRUE(sessions.apply_config(config));
  const uint32_t session = core_->create_session(kClientCapabilityMask);
  core_->set_session_notifies(session, true);

  type(session, "nihao ");
  ProcessKeyResult shown = offered(session);
  EXPECT_TRUE(shown.predicting);
  EXPECT_FALSE(shown.composing);
  EXPECT_THAT(texts(shown), ElementsAre("世界", "中国"));

  press(sessions, session, kVkRight);
  EXPECT_EQ(press(sessions, session, kVkRight).page.highlighted, 1);
  EXPECT_EQ(press(sessions, session, kVkSpace).commit_text, "中国");
  EXPECT_THAT(texts(offered(session)), ElementsAre("世界", "中国"));
  EXPECT_EQ(sessions.select_candidate(session, 0, 0, false).commit_text, "世界");
  offered(session);
  EXPECT_THAT(asked, ElementsAre("zh:你好", "zh:你好中国", "zh:你好中国世界"));

  shown = type(session, "n");  // typing on drops them
  EXPECT_FALSE(shown.predicting);
  sessions.clear_composition(session);
  EXPECT_EQ(sessions.refresh_candidates(session).status, IPCStatus::failed);
}

}  // namespace
}  // namespace mivora
