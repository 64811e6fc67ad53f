/*
 * Puts a shell script in the child's place and checks the exit status of the judgement. The script
 * prints the three expected lines each time; the cases differ in what it learns and how it ends.
 * They share one home, so their order matters.
 */
#include "KolvaIME/selftest/selftest_lifecycle.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>

#include "bridge/kvb_service.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva {
namespace {

// A child that says much more than a pipe holds, before and after what counts.
TEST(SelfTestLifecycle, JudgesWhatTheChildSaysAndLeaves) {
  platform::TestFolder home;
  ::setenv("KOLVA_HOME", home.path().c_str(), 1);
  const ProductIdentity identity{.bundleIdentifier = "test", .appSupportDirectory = "SelfTest"};
  const std::string data =
      kvb::KVBService::defaultUserDataDirectoryNamed(identity.appSupportDirectory);
  const auto judge = [&](const std::string& end) {
    const std::string program = home / "child";
    // Each call of much writes a million characters, to stdout and to stderr. A parent that did
    // not empty both pipes would leave the script blocked.
    platform::write_file_atomically(program,
                                    "#!/bin/sh\n"
                                    "much() { head -c 1000000 /dev/zero | tr '\\0' x; echo; }\n"
                                    "much; much >&2\n"
                                    "echo 'lifecycle-child: menu bar follows'\n"
                                    "echo 'lifecycle-child: typed and composing'\n"
                                    "echo 'lifecycle-child: menu bar item removed'\n"
                                    "much; mkdir -p '" +
                                        data + "'; cd '" + data + "'; touch input_state.json\n" +
                                        end);
    ::chmod(program.c_str(), 0700);
    return SelfTestLifecycle::run(identity, {}, program);
  };
  const std::string learn = "echo 你好 > learning_pinyin.tsv; ";
  // No learned file exists yet, so a clean exit is not enough.
  EXPECT_EQ(judge("exit 0"), 1);
  EXPECT_EQ(judge(learn + "exit 0"), 0);
  EXPECT_EQ(judge("exit 0"), 1);  // what an earlier life learned proves nothing
  EXPECT_EQ(judge(learn + "exit 3"), 1);
  // The shell ends by the signal itself, although its output and files are complete.
  EXPECT_EQ(judge(learn + "kill -TERM $$"), 1);
  ::unsetenv("KOLVA_HOME");
}

}  // namespace
}  // namespace kolva
