/*
 * Compares whole messages in both languages and counts how often the reporter calls its callback.
 */
#include "KolvaIME/app/start_failure.h"

#include <gtest/gtest.h>

namespace kolva {
namespace {

TEST(StartFailure, TellsWhichFilesAreConcerned) {
  StartFailure failure{StartStep::userConfig, 2, {"/a", "/b", "/c"}, "reason"};
  EXPECT_EQ(failure.message(false),
            "Failed to load the user settings.\n\nDefault settings: /a\nUser settings: /b\n"
            "Themes file: /c\nError code: 2");
  // With two paths left, the line of the third label goes too.
  failure.paths.pop_back();
  EXPECT_EQ(failure.message(true), "用户配置加载失败。\n\n默认配置: /a\n用户配置: /b\n错误代码: 2");

  // The same two paths now stand behind the first two of the engine's four labels.
  failure.step = StartStep::engine;
  EXPECT_EQ(failure.message(true), "输入引擎初始化失败。\n\nDict: /a\nConfig: /b");
  // chineseReason is empty here, so the plain reason is used.
  failure.step = StartStep::other;
  EXPECT_EQ(failure.message(true), "reason");
  EXPECT_EQ(StartFailure::chinese("The save worker did not start."), "后台保存线程未能启动。");
  EXPECT_EQ(StartFailure::chinese("Else."), "输入引擎启动失败。\n\nElse.");
}

TEST(StartFailureReporter, SaysTheSameThingOnce) {
  int presented = 0;
  StartFailureReporter reporter([&](const StartFailure&) { presented++; });
  const StartFailure failure{StartStep::engine};
  reporter.failed(failure);
  reporter.failed(failure);
  EXPECT_EQ(presented, 1);
  reporter.failed({StartStep::themes});
  EXPECT_EQ(presented, 2);
  // Clears the memory, so the failure shown last counts as new again.
  reporter.started();
  reporter.failed({StartStep::themes});
  EXPECT_EQ(presented, 3);
}

}  // namespace
}  // namespace kolva
