/*
 * Tries to get out of an opened folder by odd names and by links, and checks that each way is
 * refused. The fixture lays out the same tree for each test, with `root_` open on "inside" and a
 * neighbour "outside" that must stay untouched. The helper outcome closes what a call opened and
 * turns it into a number to compare.
 */
#include "platform/folder_walk.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::platform {
namespace {

// Link targets count from the folder that holds the link, so "../outside" in "inside" leads to the
// neighbour. The constructor checks nothing itself; a setup that failed shows in the tests.
class FolderWalk : public testing::Test {
 protected:
  FolderWalk() {
    create_directories(folder_ / "inside/sub");
    create_directories(folder_ / "outside");
    append_file(folder_ / "outside/secret", "s");
    append_file(folder_ / "inside/sub/file", "text");
    std::filesystem::create_symlink("../outside", folder_ / "inside/link");
    std::filesystem::create_symlink("sub/file", folder_ / "inside/file-link");
    root_ = open_folder(folder_ / "inside//");
  }
  ~FolderWalk() override { ::close(root_); }

  // 0, or the errno value of the failure.
  static int outcome(int fd) {
    if (fd < 0) return errno;
    ::close(fd);
    return 0;
  }

  TestFolder folder_;
  int root_ = -1;
};

TEST_F(FolderWalk, NoNameLeadsOutside) {
  ASSERT_GE(root_, 0);
  for (const char* path : {"a/../b", "./a", "a//b", "/a", "..", "sub/."}) {
    EXPECT_EQ(outcome(open_folder_beneath(root_, path, true)), EINVAL) << path;
  }
  // The length of 3 keeps the NUL and the "b" behind it; a plain literal would arrive as "a".
  EXPECT_EQ(outcome(open_folder_beneath(root_, std::string("a\0b", 3), true)), EINVAL);
  // With `create` set, mkdirat finds the name taken by the link, which counts as there; the open
  // after it must refuse.
  EXPECT_NE(outcome(open_folder_beneath(root_, "link", true)), 0);
  EXPECT_NE(outcome(open_folder_beneath(root_, "new", false)), 0);
  EXPECT_EQ(outcome(open_folder_beneath(root_, "", false)), 0);
  EXPECT_EQ(outcome(open_folder_beneath(root_, "new/er/", true)), 0);
  EXPECT_TRUE(directory_exists(folder_ / "inside/new/er"));
  EXPECT_EQ(outcome(open_folder(folder_ / "inside/link/")), ENOTDIR);
}

TEST_F(FolderWalk, OnlyRegularFilesAreOpened) {
  EXPECT_EQ(outcome(open_file_beneath(root_, "sub/file")), 0);
  EXPECT_EQ(outcome(open_file_beneath(root_, "sub")), EINVAL);
  // Nothing follows the slash, so the last name is empty and is refused before anything is opened.
  EXPECT_EQ(outcome(open_file_beneath(root_, "sub/")), EINVAL);
  EXPECT_EQ(outcome(open_file_beneath(root_, "/sub")), EINVAL);
  EXPECT_EQ(outcome(open_file_beneath(root_, "file-link")), ELOOP);
  // Here the link is a parent, so the walk fails before the file is reached.
  EXPECT_NE(outcome(open_file_beneath(root_, "link/secret")), 0);

  std::string text;
  EXPECT_TRUE(read_regular_file(folder_ / "inside/sub/file", 4, &text));
  EXPECT_EQ(text, "text");
  // The file has 4 bytes, one more than the limit.
  EXPECT_FALSE(read_regular_file(folder_ / "inside/sub/file", 3, &text));
  EXPECT_FALSE(read_regular_file(folder_ / "inside/file-link", 9, &text));
  EXPECT_EQ(text, "");
}

TEST_F(FolderWalk, RemovingNeverFollowsALink) {
  // From "inside/sub" this leads to "outside", so removing "sub" has to take the link and spare
  // its target.
  std::filesystem::create_symlink("../../outside", folder_ / "inside/sub/link");
  EXPECT_FALSE(remove_beneath(root_, "sub/file"));
  EXPECT_FALSE(remove_beneath(root_, ".."));
  EXPECT_TRUE(remove_beneath(root_, "missing"));
  EXPECT_TRUE(remove_beneath(root_, "sub"));
  EXPECT_TRUE(remove_beneath(root_, "link"));
  EXPECT_FALSE(directory_exists(folder_ / "inside/sub"));
  EXPECT_TRUE(file_exists(folder_ / "outside/secret"));
}

}  // namespace
}  // namespace kolva::platform
