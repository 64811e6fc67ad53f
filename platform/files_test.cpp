#include "platform/files.h"

#include <gtest/gtest.h>

namespace kolva::platform {
namespace {

TEST(Files, ADefaultFileInfoIsNothing) {
  FileInfo info;
  EXPECT_FALSE(info.is_directory || info.is_regular_file);
}

}  // namespace
}  // namespace kolva::platform
