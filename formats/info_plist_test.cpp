/*
 * Checks that only top-level strings are kept, with their entities resolved, and that an empty
 * string counts as a value while a key without one leaves nothing.
 */
#include "formats/info_plist.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

TEST(InfoPlist, HoldsTheTextsOfTheTopLevel) {
  const InfoPlist values = parse_info_plist(R"(<?xml version="1.0"?>
<!-- <key>Commented</key><string>out</string> -->
<plist version="1.0"><dict>
  <key>Name</key> <string>A &amp; B &#x4f60;</string>
  <key>Flag</key> <true/>
  <key>Inner</key> <dict><key>Name</key><string>inner</string></dict>
  <key>Empty</key> <string></string>
</dict></plist>)");
  EXPECT_EQ(values, (InfoPlist{{"Name", "A & B 你"}, {"Empty", ""}}));
  EXPECT_TRUE(parse_info_plist("<plist><dict><key>Cut").empty());
}

}  // namespace
}  // namespace mivora
