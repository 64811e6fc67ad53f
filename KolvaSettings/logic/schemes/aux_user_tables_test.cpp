/*
 * Tests which table lines count, first on single lines and then through the controller with real
 * files. Every sample line is tried both as part of the user's own table and as part of one beside
 * a scheme; the two differ only in accepting a leading "-".
 */
#include "KolvaSettings/logic/schemes/aux_user_tables.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

TEST(AuxUserTables, CountsLinesThatTheInputMethodCanUse) {
  const struct {
    const char* line;
    bool counts;
    bool countsBesideAScheme;
  } cases[] = {
      {"中\tzh,zhong", true, true}, {" 中 \t zh , zz \t more\r", true, true},
      {"中\t-khk", false, true},    {"中\t--khk", false, false},
      {"a\tab", false, false},      {"中文\tzz", false, false},
      {"中", false, false},         {"中\t", false, false},
      {"中\tzh,,zz", false, false}, {"中\tabcdefg", false, false},
      {"中\tZH", false, false},     {"\t中\tzh", false, false},
      {"\xE4\tzh", false, false},
  };
  for (const auto& one : cases) {
    for (const bool isSupplement : {false, true}) {
      AuxUserTables tables;
      // The byte order mark, the comment and the blank line must add to neither count, so exactly
      // one line is left to count.
      tables.count(std::string("\xEF\xBB\xBF# comment\r\n \t\r\n") + one.line, isSupplement);
      const bool counts = isSupplement ? one.countsBesideAScheme : one.counts;
      EXPECT_EQ(tables, (AuxUserTables{false, counts, !counts})) << one.line << isSupplement;
    }
  }
}

TEST(AuxUserTables, TheFolderIsMadeAndItsTablesAreCounted) {
  const platform::TestFolder data;
  std::string opened;
  bool opens = true;
  const auto controller = std::make_shared<AuxUserTablesController>(
      std::make_shared<FixedPhraseFolder>(data.path()), [&](const std::string& folder) {
        opened = folder;
        return opens;
      });
  run_until_finished(controller->openFolder());
  EXPECT_EQ(opened, data / "auxcode");
  EXPECT_FALSE(controller->failure());
  // Making the folder loads nothing, so there is no status yet.
  EXPECT_FALSE(controller->status());

  platform::write_file_atomically(opened + "/aux_user.tsv", "中\tzh\n国\tgw\nx\n");
  platform::write_file_atomically(opened + "/aux_user.wubi.tsv", "中\t-khk\n");
  run_until_finished(controller->load());
  // Three lines count: two in the own table and "-khk" beside the scheme. The "x" is skipped.
  EXPECT_EQ(controller->status(), LocalText::key("advanced.aux_code_user_status", {"3", "1"}));

  // The folder exists by now, so the failure comes from the opener and not from making it.
  opens = false;
  run_until_finished(controller->openFolder());
  EXPECT_EQ(controller->failure(), LocalText::key("mac.aux.open_failed", {opened}));
}

}  // namespace
}  // namespace kolva::settings
