/*
 * Checks how tasks, the scheduler and observables behave when results, stops and changes arrive at
 * awkward moments. Nothing runs the main queue by itself here, so a test can look at the state
 * before posted work arrives and then drive the queue with a time limit. Use counts of a shared
 * string show whether waiting coroutines have let go of what they held.
 */
#include "KolvaSettings/logic/state/task.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/scheduler.h"

namespace kolva::settings {
namespace {

Task<int> addedOnWorker(int a, int b, std::thread::id* where) {
  // Copies a, b and the pointer, as the worker reads them on its own thread; the target of the
  // pointer must outlive the work.
  auto adding = on_worker([=] {
    *where = std::this_thread::get_id();
    return a + b;
  });
  const int sum = co_await adding;
  co_return sum;
}

Task<void> waitThenWrite(Task<int> number, std::shared_ptr<std::string> out) {
  const int read = co_await number;
  *out += std::to_string(read);
}

TEST(Task, BringsAWorkersResultBackToTheMainThread) {
  std::thread::id worker;
  const Task<int> sum = addedOnWorker(2, 3, &worker);
  // Holds however fast the worker is: its result is only posted, and the queue has not run yet.
  EXPECT_FALSE(sum.finished());
  ASSERT_TRUE(run_until_finished(sum));
  EXPECT_EQ(sum.result(), 5);
  EXPECT_NE(worker, std::this_thread::get_id());
}

TEST(Task, TellsAllWhoWait) {
  Completion<int> number;
  const auto out = std::make_shared<std::string>();
  waitThenWrite(number.task(), out);
  waitThenWrite(number.task(), out);
  // Resumes both waiting coroutines before it returns. The third call below finds the value there
  // and does not suspend at all.
  number.finish(7);
  waitThenWrite(number.task(), out);
  EXPECT_EQ(*out, "777");
  // Only the test's own pointer is left, so all three coroutine frames are gone.
  EXPECT_EQ(out.use_count(), 1);
}

TEST(Task, FreesWhatWaitsForNothing) {
  const auto out = std::make_shared<std::string>();
  {
    Completion<int> never;
    waitThenWrite(never.task(), out);
    // One pointer is the test's, the other is the parameter kept in the suspended frame.
    EXPECT_EQ(out.use_count(), 2);
  }
  EXPECT_EQ(*out, "");
  EXPECT_EQ(out.use_count(), 1);
}

TEST(Task, PauseEndsEarlyWhenStopped) {
  std::stop_source stop;
  const Task<bool> long_pause = pause(3600, stop.get_token());
  const Task<bool> short_pause = pause(0.001);
  stop.request_stop();
  // The stop has only posted the end of the pause, so nobody is resumed inside request_stop().
  EXPECT_FALSE(long_pause.finished());
  ASSERT_TRUE(run_until_finished(long_pause));
  EXPECT_FALSE(long_pause.result());
  ASSERT_TRUE(run_until_finished(short_pause));
  EXPECT_TRUE(short_pause.result());
}

TEST(MainScheduler, RunsInOrderOfTimeAndNotWhenCancelled) {
  MainScheduler scheduler;
  std::string order;
  scheduler.schedule(0.02, [&] { order += "late "; });
  const auto cancelled = scheduler.schedule(0.01, [&] { order += "cancelled "; });
  // A negative delay counts as 0, yet the action still waits for the queue, as the empty string
  // below shows.
  scheduler.schedule(-1, [&] { order += "now "; });
  EXPECT_EQ(order, "");
  cancelled->cancel();
  // The second cancel finds its action already taken and does nothing.
  cancelled->cancel();
  // "now " and "late " make 9 characters; the cancelled action would have come between them.
  ASSERT_TRUE(run_main_queue_until([&] { return order.size() >= 9; }, 60));
  EXPECT_EQ(order, "now late ");
}

struct Counter : Observable {
  void count() { changed(); }
};

TEST(Observable, ListenersMayComeAndGoWhileTheyAreTold) {
  auto counter = std::make_unique<Counter>();
  std::string heard;
  Subscription second, third;
  const Subscription first = counter->subscribe([&] {
    // On the first count the listeners are 0 and 1. This one ends 1 and adds 2, which is past the
    // end noted at the start and stays silent. On the second count it adds 3, and the assignment
    // ends 2 before its turn, so "3" is never heard.
    heard += "1";
    second.end();
    third = counter->subscribe([&] { heard += "3"; });
  });
  second = counter->subscribe([&] { heard += "2"; });
  counter->count();
  EXPECT_EQ(heard, "1");
  counter->count();
  EXPECT_EQ(heard, "11");  // the third was subscribed anew
  // The subscriptions now outlive their object, and end without finding a map.
  counter.reset();
}

}  // namespace
}  // namespace kolva::settings
