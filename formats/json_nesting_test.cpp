#include "formats/json_nesting.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

TEST(JsonNesting, CountsOnlyBracketsOutsideStrings) {
  EXPECT_EQ(json_nesting("7"), 0);
  EXPECT_EQ(json_nesting(R"({"a":[1,{}],"b":[]})"), 3);
  EXPECT_EQ(json_nesting(R"(["[[[\"[[[\\",["]]"]])"), 2);
}

}  // namespace
}  // namespace mivora
