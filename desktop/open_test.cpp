/*
 * Starts a real shell through `startProgram` for each case and compares the QT_IM_MODULE that it
 * sees with the expected one.
 */
#include "desktop/open.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "platform/files.h"
#include "platform/main_queue.h"
#include "platform/test_folder.h"

namespace kolva::desktop {
namespace {

TEST(StartProgram, HandsOnTheInputMethodThatThePersonChose) {
  // A null `kept` leaves the variable unset, which is not the same as the empty one.
  const struct {
    const char* kept;  // by the input method, which does without one
    const char* own;
    const char* handedOn;
  } cases[] = {{"fcitx", "compose", "fcitx"}, {"", "compose", "none"}, {nullptr, "ibus", "ibus"}};
  const platform::TestFolder folder;
  for (const auto& one : cases) {
    SCOPED_TRACE(one.handedOn);
    if (one.kept) {
      setenv("KOLVA_QT_IM_MODULE", one.kept, 1);
    } else {
      unsetenv("KOLVA_QT_IM_MODULE");
    }
    setenv("QT_IM_MODULE", one.own, 1);
    const std::string file = folder / one.handedOn;
    // "$0" is the file. The shell writes beside it and then renames, so a file that exists is
    // complete. `-none` without a colon applies only to an unset variable, not to an empty one.
    ASSERT_TRUE(startProgram(
        "/bin/sh", {"-c", R"(printf %s "${QT_IM_MODULE-none}" > "$0~" && mv "$0~" "$0")", file}));
    ASSERT_TRUE(platform::main_queue().run_until([&] { return std::filesystem::exists(file); },
                                                 std::chrono::seconds(60)));
    std::string seen;
    ASSERT_TRUE(platform::read_file(file, 100, &seen));
    EXPECT_EQ(seen, one.handedOn);
  }
  unsetenv("QT_IM_MODULE");
}

}  // namespace
}  // namespace kolva::desktop
