/*
 * Tests the trash against real folders. Each test gets its own home and working folder, and
 * KOLVA_HOME points the trash below that home, so the user's own trash is left alone. The tests
 * then look at the moved files and at the info records that a file manager reads.
 */
#include "platform/trash.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::platform {
namespace {

class TrashTest : public testing::Test {
 protected:
  void SetUp() override { ::setenv("KOLVA_HOME", home_.path().c_str(), 1); }
  void TearDown() override { ::unsetenv("KOLVA_HOME"); }

  std::string read(const std::string& path) {
    std::string text;
    EXPECT_TRUE(read_file(path, 1 << 20, &text)) << path;
    return text;
  }

  const TestFolder home_;
  const TestFolder folder_;
  // Built from home_, so it must be declared after it.
  const std::string trash_ = home_ / ".local/share/Trash/";
};

TEST_F(TrashTest, KeepsWhatTheFileManagerNeedsToRestoreIt) {
  const std::string path = folder_ / "天气 1%";
  // Two folders of the same name go in one after the other; the second must get the suffix ".2"
  // and leave the first untouched.
  for (const char* text : {"first", "second"}) {
    ASSERT_TRUE(create_directory(path));
    ASSERT_TRUE(write_file_atomically(path + "/a", text));
    EXPECT_TRUE(move_to_trash(path + "/"));
    EXPECT_FALSE(directory_exists(path));
  }
  EXPECT_EQ(read(trash_ + "files/天气 1%/a"), "first");
  EXPECT_EQ(read(trash_ + "files/天气 1%.2/a"), "second");
  // The record holds the resolved path, which differs from folder_ when the temporary folder is
  // reached through a link.
  const std::string from = std::filesystem::canonical(folder_.path()).string();
  const std::string info = read(trash_ + "info/天气 1%.2.trashinfo");
  // The path is percent-encoded byte by byte with its slashes kept: the space becomes %20 and the
  // percent sign %25. Position 0 means that the record starts this way; the rest of the date is
  // left open.
  EXPECT_EQ(info.find("[Trash Info]\nPath=" + from + "/%E5%A4%A9%E6%B0%94%201%25\nDeletionDate=20"),
            0u)
      << info;
}

TEST_F(TrashTest, RestoresToAnotherPlaceWhenAsked) {
  ASSERT_TRUE(write_file_atomically(folder_ / "hidden", "text"));
  EXPECT_TRUE(move_to_trash(folder_ / "hidden", nullptr, folder_ / "shown"));
  // The file keeps its old name in the trash; only the recorded path changes.
  EXPECT_NE(read(trash_ + "info/hidden.trashinfo").find("/shown\n"), std::string::npos);
}

TEST_F(TrashTest, ThrowsAwayALinkNotWhatItPointsTo) {
  ASSERT_TRUE(write_file_atomically(folder_ / "kept", "text"));
  std::filesystem::create_symlink(folder_ / "kept", folder_ / "link");
  EXPECT_TRUE(move_to_trash(folder_ / "link"));
  EXPECT_EQ(read(folder_ / "kept"), "text");
  // is_symlink looks at the link itself and does not follow it.
  EXPECT_TRUE(std::filesystem::is_symlink(trash_ + "files/link"));
}

TEST_F(TrashTest, LeavesInPlaceWhatCannotBeMoved) {
  // A plain file where a folder is needed keeps the trash from being created.
  ASSERT_TRUE(write_file_atomically(home_ / ".local", "in the way"));
  ASSERT_TRUE(write_file_atomically(folder_ / "kept", "text"));
  int error = 0;
  EXPECT_FALSE(move_to_trash(folder_ / "kept", &error));
  EXPECT_NE(error, 0);
  EXPECT_EQ(read(folder_ / "kept"), "text");
  EXPECT_FALSE(move_to_trash(folder_ / "missing", &error));
  // Here "/tmp/.." is another way to write the root, and the last entry is the home folder itself.
  for (const std::string path :
       {"", "/", "kept", "./kept", "/tmp/..", "/tmp", home_.path().c_str()}) {
    EXPECT_FALSE(move_to_trash(path)) << path;
  }
}

}  // namespace
}  // namespace kolva::platform
