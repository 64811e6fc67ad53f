/*
 * Tests which reads accept a missing file, how the size limit works and which paths are refused.
 */
#include "platform/user_files.h"

#include <gtest/gtest.h>

#include "platform/test_folder.h"

namespace mivora {
namespace {

TEST(UserFiles, AMissingFileIsEmptyOnlyForAStore) {
  kolva::platform::TestFolder folder;
  std::string text = "old";
  EXPECT_TRUE(read_user_data_file(folder / "none", &text));
  EXPECT_EQ(text, "");
  EXPECT_FALSE(read_existing_user_data_file(folder / "none", 9, &text));
  // A folder is there but is not a file, so it must not pass as missing.
  EXPECT_FALSE(read_user_data_file(folder.path(), &text));

  ASSERT_TRUE(write_user_data_file_atomically(folder / "词", "你"));
  // The character takes three bytes in UTF-8: a limit of 3 admits it and a limit of 2 fails.
  EXPECT_TRUE(read_user_data_file(folder / "词", 3, &text));
  EXPECT_EQ(text, "你");
  EXPECT_FALSE(read_user_data_file(folder / "词", 2, &text));
  uint64_t size = 0;
  EXPECT_TRUE(file_size_utf8(folder / "词", &size));
  EXPECT_EQ(size, 3u);
  EXPECT_FALSE(file_size_utf8(folder.path(), &size));
}

TEST(UserFiles, UnusablePathsAreRefused) {
  kolva::platform::TestFolder folder;
  std::string text;
  // The explicit length 3 keeps the NUL inside the string; the byte 0xFF occurs in no valid UTF-8.
  for (const std::string& path :
       {std::string(), folder / std::string("a\0b", 3), folder / "\xFF"}) {
    EXPECT_FALSE(read_user_data_file(path, &text));
    EXPECT_FALSE(write_user_data_file_atomically(path, "x"));
  }
}

}  // namespace
}  // namespace mivora
