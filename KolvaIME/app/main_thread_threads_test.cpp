/*
 * Checks both ways through onMain: a direct call on the main thread, and a call from a second
 * thread, which blocks until run_until serves the queue here, before the join.
 */
#include "KolvaIME/app/main_thread.h"

#include <gtest/gtest.h>

#include <thread>

namespace kolva {
namespace {

TEST(OnMain, AnswersFromTheMainThread) {
  platform::MainQueue& queue = platform::main_queue();
  EXPECT_EQ(onMain([] { return 1; }), 1) << "at once on the main thread itself";

  std::atomic<bool> done = false;
  bool ranOnMain = false;
  std::thread other([&] {
    ranOnMain = onMain([&] { return queue.is_main(); });
    done = true;
  });
  EXPECT_TRUE(queue.run_until([&] { return done.load(); }, std::chrono::seconds(10)));
  other.join();
  EXPECT_TRUE(ranOnMain);
}

}  // namespace
}  // namespace kolva
