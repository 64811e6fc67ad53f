/*
 * Drives the host through failure, loss and restart with a real service on temporary folders. Time
 * is a plain number that the tests move, so the retry interval passes without waiting. An empty
 * data folder makes a start fail, and make_test_data makes it succeed.
 */
#include "KolvaIME/engine/service_host.h"

#include <gtest/gtest.h>

#include "platform/main_queue.h"
#include "service/test_service.h"

namespace kolva {
namespace {

using namespace std::chrono_literals;

class ServiceHostTest : public testing::Test {
 protected:
  // The clock reads now_ through the fixture, so changing now_ moves the host's time at once.
  std::unique_ptr<ServiceHost> makeHost(const std::string& dataDirectory) {
    ProductIdentity identity;
    identity.appSupportDirectory = "KolvaIME";
    return std::make_unique<ServiceHost>(identity, dataDirectory, 10, [this] { return now_; });
  }
  // Without background workers and refresh, and with a user folder of its own.
  StartParameters parameters() const { return {user_.path(), false, false}; }

  double now_ = 100;
  platform::TestFolder data_;
  platform::TestFolder user_;
};

TEST_F(ServiceHostTest, TriesAFailedStartAgainAfterAWhile) {
  const auto host = makeHost(data_.path());  // nothing in it yet
  std::vector<StartStep> failures;
  int retriesFailed = 0;
  host->onStartFailed = [&](const StartFailure& failure) { failures.push_back(failure.step); };
  host->onRetryFailed = [&] { retriesFailed++; };
  // An idle host is not retried: only the failed state leads to another start.
  EXPECT_EQ(host->makeSession(), nullptr);  // never started
  EXPECT_FALSE(host->start(parameters()));
  EXPECT_EQ(failures.size(), 1u);
  EXPECT_TRUE(host->takeFailureNotice());
  EXPECT_FALSE(host->takeFailureNotice());
  EXPECT_EQ(host->makeStatusSession(), nullptr);
  EXPECT_EQ(host->currentStatus(), std::nullopt);
  EXPECT_EQ(host->summary({}), "");

  // 109.9 - 100 is below the interval of 10, so no attempt is made. At 110 the difference is
  // exactly 10, which is enough.
  now_ += 9.9;
  EXPECT_EQ(host->makeSession(), nullptr);
  EXPECT_EQ(host->startAttempts(), 1);
  now_ = 110;
  EXPECT_EQ(host->makeSession(), nullptr);
  EXPECT_EQ(host->startAttempts(), 2);
  EXPECT_EQ(retriesFailed, 1);

  kvb::make_test_data(data_.path());
  // The failed retry at 110 began a new interval, which ends here.
  now_ = 120;
  const auto session = host->makeSession();
  ASSERT_NE(session, nullptr);
  EXPECT_TRUE(session->status().imeStatus.chineseMode);
  // The notice of the second failure was never taken; the successful start removed it.
  EXPECT_FALSE(host->takeFailureNotice());
}

TEST_F(ServiceHostTest, StartsALostEngineAtTheNextSession) {
  kvb::make_test_data(data_.path());
  const auto host = makeHost(data_.path());
  ASSERT_TRUE(host->start(parameters()));
  // A running engine answers true without counting another attempt.
  EXPECT_TRUE(host->start(parameters()));
  EXPECT_EQ(host->startAttempts(), 1);
  EXPECT_NE(host->makeSession(), nullptr);

  host->loseEngineForTesting();
  EXPECT_EQ(host->makeStatusSession(), nullptr);
  EXPECT_EQ(host->startAttempts(), 1);
  // The clock has not moved since the first start, so this shows that a loss skips the interval.
  EXPECT_NE(host->makeSession(), nullptr);
  EXPECT_EQ(host->startAttempts(), 2);

  host->stop();
  EXPECT_EQ(host->makeSession(), nullptr);
  EXPECT_TRUE(host->start(parameters()));  // a stopped host can start again
}

TEST_F(ServiceHostTest, TellsWhenSettingsChanged) {
  kvb::make_test_data(data_.path());
  const auto host = makeHost(data_.path());
  ASSERT_TRUE(host->start(parameters()));
  std::string told;
  // Set after the start, which works because the host looks for the handler when the news comes.
  host->onSettingsChange = [&](const std::string& runtimeJSON) { told = runtimeJSON; };
  const auto session = host->makeSession();
  session->setPinyinStyle(PinyinStyle::shuangpin);
  // The news arrives through the main queue, so the queue has to run until then, for five seconds
  // at most.
  EXPECT_TRUE(platform::main_queue().run_until([&] { return !told.empty(); }, 5s));
  EXPECT_EQ(told, host->runtimeConfigJSON());
}

}  // namespace
}  // namespace kolva
