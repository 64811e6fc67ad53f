#include "engine/dict/dictionary_monitor.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/main_queue.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using namespace std::chrono_literals;
using kolva::platform::main_queue;

class Monitor : public testing::Test {
 protected:
  Monitor() { write("one"); }

  void write(const std::string& text) {
    ASSERT_TRUE(kolva::platform::write_file_atomically(path_, text));
  }
  bool start(DictionaryMonitor::Callback callback) {
    return monitor_.start({path_, "", folder_ / "./file"}, std::move(callback), options_);
  }
  bool calls_reach(int count) {
    return main_queue().run_until([&] { return calls_ >= count; }, 10s);
  }

  kolva::platform::TestFolder folder_;
  const std::string path_ = folder_ / "file";
  DictionaryMonitorOptions options_{30, 5, 5, 3};
  std::atomic<int> calls_{0};
  DictionaryMonitor monitor_;  // ends before what its callback uses
};

TEST_F(Monitor, CallsOnceForAChangeThatHasSettled) {
  options_.settle_ms = 500;  // two writes may lie far apart on a busy machine
  EXPECT_FALSE(monitor_.start(
      {}, [] { return true; }, options_));
  EXPECT_FALSE(start(nullptr));
  ASSERT_TRUE(start([&] {
    ++calls_;
    write("written by the callback");
    return true;
  }));
  EXPECT_TRUE(start([] { return false; }));  // keeps the first callback
  write("right after the start");
  write("and again");
  ASSERT_TRUE(calls_reach(1));
  main_queue().run_for(700ms);
  EXPECT_EQ(calls_, 1);

  // Whether the callback's own change was seen yet can't be told from here, and the first
  // new time may pass for a part of it.
  for (int seconds = 0; calls_ < 2 && seconds < 100; ++seconds) {
    kolva::platform::set_modification_time(path_, seconds);
    main_queue().run_for(100ms);
  }
  EXPECT_GE(calls_, 2);
}

TEST_F(Monitor, RepeatsAFailedCallAFewTimes) {
  ASSERT_TRUE(start([&] {
    ++calls_;
    return false;
  }));
  main_queue().run_for(50ms);
  EXPECT_EQ(calls_, 0);
  write("two");
  ASSERT_TRUE(calls_reach(4));
  main_queue().run_for(100ms);
  EXPECT_EQ(calls_, 4);
}

TEST_F(Monitor, StopsWhileAChangeSettlesAndStartsAgain) {
  options_.settle_ms = 3'600'000;
  ASSERT_TRUE(start([&] { return ++calls_ > 0; }));
  write("two");
  main_queue().run_for(50ms);
  monitor_.stop();
  EXPECT_EQ(calls_, 0);
  EXPECT_FALSE(monitor_.running());

  options_.settle_ms = 1;
  ASSERT_TRUE(start([&] { return ++calls_ > 0; }));
  write("three");
  EXPECT_TRUE(calls_reach(1));
}

}  // namespace
}  // namespace mivora
