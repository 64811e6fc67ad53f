/*
 * Drives the two fake tools through run, which shortens a reply to its exit status and one JSON
 * member. Each test is a single story: imports fill the fake, and later commands depend on what
 * earlier ones left behind, so the order of the lines matters.
 */
#include <gtest/gtest.h>

#include "KolvaSettings/logic/fakes/fake_scheme_tool.h"
#include "KolvaSettings/logic/fakes/fake_skin_tool.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

// "STATUS member=value", or "STATUS" for no JSON.
std::string run(FakeTool& tool, std::vector<std::string> arguments, const char* member = "ok") {
  // The result is read right after the call, without an event loop, which relies on FakeTool::run
  // awaiting nothing.
  const auto ran = tool.run(std::move(arguments));
  if (!ran.result()) return "none";
  const auto said = JSONValue::parsed(ran.result()->output);
  const JSONValue* value = said ? said->member(member) : nullptr;
  return std::to_string(ran.result()->status) + (value ? " " + value->serialized() : "");
}

TEST(FakeSchemeTool, ImportsExportsAndRemoves) {
  const platform::TestFolder folder;
  FakeSchemeTool tool;
  EXPECT_EQ(run(tool, {"import", "/x/Mine.scheme.zip"}, "ref"), "0 \"custom:mine.scheme\"");
  // The id is the file's name in lower case without its last extension. It is taken by now, so the
  // import fails and offers the next free one.
  EXPECT_EQ(run(tool, {"import", "/x/Mine.scheme.zip"}, "free_id"), "1 \"mine.scheme-2\"");
  EXPECT_EQ(run(tool, {"import", "/x/Mine.scheme.zip", "--replace"}, "replaced"), "0 true");
  // Options may stand before the path, since FakeTool::run drops them before it passes the words
  // on.
  EXPECT_EQ(run(tool, {"import", "--replace", "--rename", "/x/Mine.scheme.zip"}, "id"),
            "0 \"mine.scheme-2\"");
  EXPECT_EQ(run(tool, {"import", "/x/a b.zip"}, "error_key"), "1 \"scheme.err_not_package\"");
  EXPECT_EQ(run(tool, {"import"}), "none");
  // One pack from the first import and one from the renaming; replacing added none.
  EXPECT_EQ(tool.packs.size(), 2u);

  EXPECT_EQ(run(tool, {"export", "aux", "user", folder / "x"}, "error_key"),
            "1 \"scheme.err_nothing_to_export\"");
  EXPECT_EQ(run(tool, {"export", "shuangpin", "xiaohe_shuangpin", folder / "x"}), "0 true");
  EXPECT_TRUE(platform::file_exists(folder / "x"));
  EXPECT_EQ(run(tool, {"remove", "shuangpin", "custom:mine.scheme"}, "fallback"),
            "0 \"xiaohe_shuangpin\"");
  EXPECT_EQ(run(tool, {"remove", "aux", "components"}, "error_key"),
            "1 \"scheme.err_builtin_delete\"");
  EXPECT_EQ(run(tool, {"view", "aux", "components"}, "characters"), "0 6998");
  EXPECT_EQ(run(tool, {"view", "aux"}), "2");
  // With the first pack removed, the renamed one is in front. Its check still succeeds, but its
  // state tells of the warnings.
  tool.packs.front().warnings = 3;
  EXPECT_EQ(run(tool, {"check", "shuangpin", "custom:mine.scheme-2"}), "0 true");
  EXPECT_EQ(tool.packs.front().state, "warnings");
}

TEST(FakeSkinTool, ImportsListsAndRemoves) {
  FakeSkinTool tool({}, "/skins");
  // For a bare skin.json the id comes from the folder, not from the file.
  EXPECT_EQ(run(tool, {"import", "/x/Ocean/skin.json", "--json"}, "id"), "0 \"ocean\"");
  EXPECT_EQ(run(tool, {"import", "/x/Ocean.zip"}, "suggested_id"), "2 \"ocean-2\"");
  EXPECT_EQ(run(tool, {"import", "/x/Ocean.zip", "--replace"}, "replaced"), "0 true");
  EXPECT_EQ(run(tool, {"rename", "ocean", "海"}), "0 true");
  EXPECT_EQ(run(tool, {"rename", "ocean"}), "1 false");
  tool.configured = "ocean";
  EXPECT_EQ(run(tool, {"remove", "ocean"}, "in_use"), "0 true");
  // The skin is gone although configured still names it, and the last entry of the list below is
  // marked missing.
  EXPECT_EQ(run(tool, {"validate", "ocean"}), "1 false");
  const auto listed = tool.run({"list"});
  const auto list = JSONValue::parsed(listed.result()->output);
  ASSERT_EQ(list->arrayValue()->size(), 3u);
  EXPECT_EQ(*list->arrayValue()->back().member("missing"), JSONValue(true));
  EXPECT_EQ(tool.run({"where"}).result()->output, "/skins\n");
  // Replaces the answer to one command only; the next one reaches the fake's own answer again.
  tool.script({std::nullopt});
  EXPECT_EQ(run(tool, {"list"}), "none");
  EXPECT_EQ(run(tool, {"apply"}), "2");
}

}  // namespace
}  // namespace kolva::settings
