/*
 * Pins down which ids can be folder names, how references survive a round trip through text, and
 * how a reference and the two roots give a pack's folder.
 */
#include "formats/scheme_ref.h"

#include <gtest/gtest.h>

#include "formats/skin_id.h"

namespace mivora {
namespace {

TEST(SkinId, WorksAsAFolderNameEverywhere) {
  for (const std::string id : {"xiaohe_shuangpin", "0a", "com10", "a.b-c", "console"}) {
    EXPECT_TRUE(valid_skin_id(id)) << id;
  }
  // "con.x" and "com9.zip" fail because what precedes the first dot is a device name; "com10" and
  // "console" above are merely longer than one.
  for (const std::string id : {"", ".a", "a.", "-a", "Xiaohe", "a b", "a/b", "..", "con.x", "nul",
                               "lpt0", "com9.zip", "小鹤"}) {
    EXPECT_FALSE(valid_skin_id(id)) << id;
  }
  EXPECT_TRUE(valid_skin_id(std::string(64, 'a')));
  EXPECT_FALSE(valid_skin_id(std::string(65, 'a')));
}

TEST(SchemeRef, ReadsAndWritesReferences) {
  SchemeRef ref;
  ASSERT_TRUE(parse_scheme_ref("custom:my.pack", &ref));
  EXPECT_EQ(ref, (SchemeRef{true, "my.pack"}));
  EXPECT_EQ(scheme_ref_string(ref), "custom:my.pack");
  // Without its colon, "custom" is an ordinary built-in id.
  ASSERT_TRUE(parse_scheme_ref("custom", &ref));
  EXPECT_EQ(ref, (SchemeRef{false, "custom"}));
  EXPECT_EQ(scheme_ref_string(ref), "custom");
  for (const char* bad : {"", "custom:", "custom:custom:x", "Custom:abc", "custom:Abc", " a"}) {
    EXPECT_FALSE(parse_scheme_ref(bad, &ref)) << bad;
  }
  // The failed parses above must have left the earlier result in place.
  EXPECT_EQ(ref.id, "custom");
}

TEST(SchemeRef, EachKindOfPackHasOneFolder) {
  // One root ends in a slash and the other does not; both must give exactly one before the id.
  const SchemeRoots roots{"/d/schemes/", "/u/schemes"};
  EXPECT_EQ(shuangpin_pack_folder({false, "x"}, roots), "/d/schemes/x");
  EXPECT_EQ(shuangpin_pack_folder({true, "x"}, roots), "/u/schemes/x");
  EXPECT_EQ(shuangpin_pack_folder({true, "x"}, {"/d", ""}), "");
  EXPECT_EQ(shuangpin_pack_folder({false, "../x"}, roots), "");
  EXPECT_EQ(aux_supplement_file_name({true, "wubi86"}), "aux_user.custom_wubi86.tsv");
}

}  // namespace
}  // namespace mivora
