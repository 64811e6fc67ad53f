/*
 * Exercises the main queue and the serial queue through their public calls: order, wake-up, nested
 * running and shutdown. The tests share the one main queue of the process, so each works off what
 * it posted before it ends. The captured locals are held by reference, and a task left behind
 * would touch them after they are gone.
 */
#include "platform/main_queue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>

#include <atomic>
#include <vector>

namespace kolva::platform {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// A timeout of zero makes poll report the present state without waiting.
bool readable(int fd) {
  pollfd entry{fd, POLLIN, 0};
  return ::poll(&entry, 1, 0) == 1;
}

TEST(MainQueue, RunsInOrderAndNeverInline) {
  MainQueue& queue = main_queue();
  ASSERT_TRUE(queue.is_main());
  std::vector<int> ran;
  // Posted first but due last: the delay puts 4 behind the other three.
  queue.post_after(20ms, [&] { ran.push_back(4); });
  queue.post([&] {
    ran.push_back(1);
    // Posted while a drain is running, so 3 misses that drain and falls to the second one.
    queue.post([&] { ran.push_back(3); });
  });
  queue.post([&] { ran.push_back(2); });
  EXPECT_TRUE(ran.empty());
  EXPECT_TRUE(readable(queue.wake_fd()));

  queue.drain();
  EXPECT_THAT(ran, ElementsAre(1, 2));
  // 3 is already due, so the descriptor has to stay readable after a drain that left it behind.
  EXPECT_TRUE(readable(queue.wake_fd()));
  queue.drain();
  EXPECT_THAT(ran, ElementsAre(1, 2, 3));

  pollfd wake{queue.wake_fd(), POLLIN, 0};
  // Nothing is posted here. The descriptor must turn readable by itself when the 20 ms are over,
  // or an event loop would sleep past the delayed task.
  EXPECT_EQ(::poll(&wake, 1, 5000), 1);
  queue.drain();
  EXPECT_THAT(ran, ElementsAre(1, 2, 3, 4));
  EXPECT_FALSE(readable(queue.wake_fd()));
}

TEST(MainQueue, ATaskMayRunTheQueueItself) {
  MainQueue& queue = main_queue();
  bool second = false;
  bool reached = false;
  // The inner run has to reach the second task although the outer drain already had both due.
  // Otherwise the wait lasts its full 5 s and `reached` stays false.
  queue.post([&] { reached = queue.run_until([&] { return second; }, 5s); });
  queue.post([&] { second = true; });
  queue.drain();
  EXPECT_TRUE(reached);
}

TEST(SerialQueue, FinishesWhatWasPostedBeforeItGoes) {
  std::atomic<int> on_main = 0;
  std::vector<int> ran;
  {
    SerialQueue queue;
    for (int i = 0; i < 100; ++i) {
      // `i` is copied because the loop moves on before the task runs. `ran` needs no lock: the
      // serial thread alone writes it, and the test reads it after the destructor has joined that
      // thread.
      queue.post([&, i] {
        ran.push_back(i);
        EXPECT_FALSE(main_queue().is_main());
        main_queue().post([&] { ++on_main; });
      });
    }
  }
  EXPECT_EQ(ran.size(), 100u);
  EXPECT_TRUE(std::is_sorted(ran.begin(), ran.end()));
  // The serial queue is gone, but its 100 posts to the main queue run only now, on this thread.
  EXPECT_TRUE(main_queue().run_until([&] { return on_main == 100; }, 5s));
}

TEST(SerialQueue, ATaskMayHoldTheLastOwner) {
  std::atomic<bool> done = false;
  auto queue = std::make_shared<SerialQueue>();
  // The capture below empties `queue`, so the call goes through a reference.
  SerialQueue& same = *queue;
  same.post([&done, owner = std::move(queue)]() mutable {
    // Destroys the queue on its own thread, where a plain join would wait for itself.
    owner.reset();
    done = true;
  });
  EXPECT_TRUE(main_queue().run_until([&] { return done.load(); }, 5s));
}

}  // namespace
}  // namespace kolva::platform
