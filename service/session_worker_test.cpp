/*
 * Checks which jobs run and when a running one learns that it is replaced, with promises instead
 * of sleeps to fix the order.
 */
#include "service/session_worker.h"

#include <gmock/gmock.h>

#include <future>
#include <vector>

namespace mivora {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

TEST(SessionWorkerTest, RunsTheLatestJobOfEachSession) {
  std::vector<int> ran;  // on the worker's thread, until `done`
  std::promise<void> all_submitted;
  std::promise<void> done;
  const auto job = [&ran](int number) {
    return [&ran, number](const auto&) { ran.push_back(number); };
  };
  SessionWorker worker;
  // Holds the only thread, so the jobs below still wait when they are replaced or cancelled.
  worker.submit(
      9, "", [&](const auto&) { all_submitted.get_future().wait(); }, 0ms);
  worker.submit(1, "ni", job(1), 0ms);
  worker.submit(1, "nih", job(2), 0ms);
  worker.cancel(1, "nih");  // still wanted
  worker.submit(2, "hao", job(3), 0ms);
  worker.cancel(2, "ha");
  worker.submit(3, "shi", job(4), 0ms);
  worker.cancel(3);
  // Runs last: it is due last, and at equal times `min_element` takes the lowest session first.
  worker.submit(
      4, "", [&](const auto&) { done.set_value(); }, 0ms);
  all_submitted.set_value();
  done.get_future().wait();
  EXPECT_THAT(ran, ElementsAre(2));
}

TEST(SessionWorkerTest, TellsAJobThatANewerOneWaits) {
  std::promise<void> started;
  std::promise<void> replaced;
  std::promise<bool> cancelled;
  SessionWorker worker;
  worker.submit(
      1, "ni",
      [&](const SessionWorker::Cancelled& is_cancelled) {
        EXPECT_FALSE(is_cancelled());
        started.set_value();
        replaced.get_future().wait();
        cancelled.set_value(is_cancelled());
      },
      0ms);
  started.get_future().wait();
  // Its waiting is enough to cancel the first job. The hour keeps it from running before the
  // worker's destructor drops it.
  worker.submit(
      1, "nih", [](const auto&) { FAIL() << "dropped by the stop"; }, 1h);
  replaced.set_value();
  EXPECT_TRUE(cancelled.get_future().get());
}

}  // namespace
}  // namespace mivora
