/*
 * Tests the staging folder on a real file system: which names and files it refuses, the
 * permissions it sets, delivery that succeeds or fails halfway, and the removal of old items. Each
 * test has a fresh temporary folder with the staging root inside, which doesn't exist until the
 * first slot() creates it. Errors are compared together with the path they name, because that
 * tells which side failed. The last test runs a helper tool, for which a small shell script stands
 * in.
 */
#include "KolvaSettings/logic/channel/staging_area.h"

#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "KolvaSettings/logic/channel/helper_tool.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

namespace fs = std::filesystem;

struct StagingAreaTest : testing::Test {
  const platform::TestFolder folder;
  const std::string root = folder / "staging";
  StagingArea area{root};

  std::string write(const std::string& name, const std::string& text) const {
    EXPECT_TRUE(platform::write_file_atomically(folder / name, text));
    return folder / name;
  }
  static std::string read(const std::string& path) {
    std::string text;
    platform::read_file(path, 1 << 20, &text);
    return text;
  }
  // Also checks that a refused file leaves no item behind, whether it failed before or after its
  // folder was made.
  SettingsError stageError(const std::string& path, uint64_t most = 100) {
    const auto staged = area.stage(path, most);
    EXPECT_FALSE(staged);
    EXPECT_EQ(area.liveCount(), 0);
    return staged ? SettingsError() : staged.error();
  }
};

TEST_F(StagingAreaTest, LiesBesideTheSocket) {
  EXPECT_EQ(StagingArea::rootForSocketPath("/run/kolva-dev.sock"), "/run/kolva-dev-staging");
  EXPECT_EQ(StagingArea::rootForSocketPath("/kolva-dev.sock"), "/kolva-dev-staging");
  EXPECT_EQ(StagingArea::rootForSocketPath("/run/.sock"), std::nullopt);
  EXPECT_EQ(StagingArea::rootForSocketPath("x.sock"), std::nullopt);
  EXPECT_EQ(StagingArea(std::nullopt).slot("x").error(), SettingsError::errnoCode(wire::Invalid));
}

TEST_F(StagingAreaTest, CopiesAFileForItsOwnerOnly) {
  const std::string source = write("words.txt", "你好");
  ::chmod(source.c_str(), 0666);
  // The two characters take 3 bytes each in UTF-8, so the file has exactly the 6 bytes allowed:
  // the limit itself still passes.
  const auto item = area.stage(source, 6);
  ASSERT_TRUE(item);
  EXPECT_EQ(read(item->path), "你好");
  EXPECT_TRUE(item->path.ends_with("/words.txt"));
  EXPECT_EQ(fs::status(item->path).permissions(), fs::perms(0600));
  EXPECT_EQ(fs::status(root).permissions(), fs::perms(0700));
  area.discard(*item);
  EXPECT_TRUE(fs::is_empty(root));
  EXPECT_EQ(area.liveCount(), 0);
}

TEST_F(StagingAreaTest, RefusesWhatIsNoFileOrTooLarge) {
  const std::string pipe = folder / "pipe";
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  // Nobody writes to this pipe, so an ordinary open() for reading would hang here.
  EXPECT_EQ(stageError(pipe), SettingsError::errnoCode(22, pipe));
  // This is the staging root itself. It exists by now, because stage() makes the slot before it
  // opens the source.
  EXPECT_EQ(stageError(folder / "staging"), SettingsError::errnoCode(21, root));
  EXPECT_EQ(stageError(folder / "none"), SettingsError::errnoCode(2, folder / "none"));
  const std::string large = write("large", "1234567");
  EXPECT_EQ(stageError(large, 6), SettingsError::errnoCode(27, large));
  const std::string sizeless = "/proc/self/status";  // says that it is empty
  // A size of 0 gets past the check made up front, so it must be the count kept while copying that
  // stops at 100 bytes.
  EXPECT_EQ(stageError(sizeless), SettingsError::errnoCode(27, sizeless));
  for (const std::string& name :
       {std::string(), std::string(".."), std::string("a/b"), std::string("a\0b", 3)}) {
    EXPECT_EQ(area.slot(name).error(), SettingsError::errnoCode(22, name));
  }
  ::chmod(root.c_str(), 0755);
  // `large` would fit into the 100 bytes. The error names the root, which is now open to others,
  // and not the file.
  EXPECT_EQ(stageError(large), SettingsError::errnoCode(13, root));
}

TEST_F(StagingAreaTest, DeliversAFileWholeOrNotAtAll) {
  const std::string target = write("backup", "old");
  const auto deliver = [&](const char* text, const std::string& to) {
    const auto item = area.slot(StagingArea::exportSlotName);
    // Without a text the slot stays empty, as if the other program had never written its file.
    if (text) platform::write_file_atomically(item->path, text);
    const auto delivered = area.deliver(*item, to);
    EXPECT_TRUE(fs::is_empty(root));
    return delivered ? std::nullopt : std::optional(delivered.error());
  };
  EXPECT_EQ(deliver(nullptr, target), SettingsError::serverError(5));
  EXPECT_EQ(read(target), "old");
  EXPECT_EQ(deliver("new", target), std::nullopt);
  EXPECT_EQ(read(target), "new");
  EXPECT_EQ(deliver("new", folder / "none/backup"),
            SettingsError::errnoCode(2, folder / "none/backup"));
  // A folder can't be replaced, and nothing is left beside it.
  fs::create_directories(folder / "there/backup");
  // The copy succeeds here and only the rename fails, so the temporary file already exists and has
  // to be removed. The count of 1 below is the folder "backup" alone.
  EXPECT_EQ(deliver("new", folder / "there/backup"),
            SettingsError::errnoCode(21, folder / "there/backup"));
  EXPECT_EQ(std::distance(fs::directory_iterator(folder / "there"), {}), 1);
}

TEST_F(StagingAreaTest, LeavesTheOldFileOnAFullDisk) {
  const std::string disk = folder / "disk";
  fs::create_directory(disk);
  // Mounting needs privileges that a test often lacks. The 64k are 65536 bytes, so the 100000
  // below run out of room in the middle of the copy, while the staging root lies outside this
  // disk.
  if (::mount("tmpfs", disk.c_str(), "tmpfs", 0, "size=64k") != 0) GTEST_SKIP() << "no mounts here";
  write("disk/backup", "old");
  const auto item = area.slot("backup");
  platform::write_file_atomically(item->path, std::string(100'000, 'x'));
  const auto delivered = area.deliver(*item, disk + "/backup");
  const std::string left = read(disk + "/backup");
  const auto files = std::distance(fs::directory_iterator(disk), {});
  ::umount2(disk.c_str(), MNT_DETACH);
  // Checked only after unmounting: a fatal failure leaves the test at once and would leave the
  // disk mounted.
  ASSERT_FALSE(delivered);
  EXPECT_EQ(delivered.error(), SettingsError::errnoCode(28, disk + "/backup"));
  EXPECT_EQ(left, "old");
  EXPECT_EQ(files, 1);
}

TEST_F(StagingAreaTest, RemovesWhatEarlierRunsLeftBehind) {
  const auto ours = area.slot("x");
  // A second object on the same root stands for an earlier run: `area` doesn't know its items and
  // can judge them only by their age.
  StagingArea earlier(root);
  const auto old = earlier.slot("x");
  const auto recent = earlier.slot("x");
  constexpr int64_t kNow = 1'800'000'000;
  const auto age = [&](const std::string& path, int64_t seconds) {
    platform::set_modification_time(path, (kNow - seconds) * 1'000'000'000);
  };
  // Older than the limit, but live in `area`, so it must survive removeStale() and go only with
  // discardAll().
  age(ours->folder, 90000);
  age(old->folder, 86401);
  age(recent->folder, 86400);
  EXPECT_EQ(area.removeStale(kNow), 1);
  EXPECT_FALSE(fs::exists(old->folder));
  EXPECT_TRUE(fs::exists(recent->folder));
  area.discardAll();
  EXPECT_FALSE(fs::exists(ours->folder));
  EXPECT_TRUE(fs::exists(recent->folder));
}

TEST(HelperTool, IsFoundInTheInputMethodAndHeard) {
  const platform::TestFolder bundle;
  EXPECT_EQ(ProcessHelperTool::skin(bundle.path()), nullptr);
  fs::create_directories(bundle / "Contents/Helpers");
  const std::string tool = bundle / "Contents/Helpers/kolva-skin";
  // Repeats its arguments on the standard output, writes a byte that is not valid UTF-8 to the
  // error output and ends with 2, so that each part of HelperOutput has something to show.
  platform::write_file_atomically(tool, "#!/bin/sh\necho \"$@\"; printf 'a\\377' >&2; exit 2\n");
  ::chmod(tool.c_str(), 0600);
  // Left out for root, whom file permissions don't bind in the same way.
  if (::geteuid() != 0) {
    EXPECT_EQ(ProcessHelperTool::skin(bundle.path()), nullptr);
  }
  ::chmod(tool.c_str(), 0700);
  ASSERT_NE(ProcessHelperTool::skin(bundle.path()), nullptr);
  // The tool object is a temporary that is gone after this line, so the running task can't depend
  // on it. Its own argument "a" comes before those of run(), and the stray byte arrives as U+FFFD.
  const auto run = ProcessHelperTool(tool, {"a"}).run({"b c", "d"});
  ASSERT_TRUE(run_until_finished(run));
  EXPECT_EQ(run.result(), (HelperOutput{2, "a b c d\n", "a\uFFFD"}));
}

}  // namespace
}  // namespace kolva::settings
