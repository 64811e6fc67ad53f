/*
 * Checks that well-formed settings are taken over, that malformed ones leave the defaults, and
 * that a missing theme file gives an empty catalogue.
 */
#include "KolvaIME/app/app_settings.h"

#include <gtest/gtest.h>

#include "platform/files.h"

namespace kolva {
namespace {

TEST(AppSettings, TakesOnlyWhatIsWellFormed) {
  EXPECT_FALSE(AppSettings::read("", false).adapter.uiLanguageIsChinese);
  // The array is never closed, so parsing fails. The result equals a default AppSettings because
  // Chinese is the default interface language, which is why the line above passes false.
  EXPECT_EQ(AppSettings::read("[1", true), AppSettings());

  const AppSettings full = AppSettings::read(R"({
    "style": {"preedit_type": "preview", "pinyin_in_candidates": true, "font_point": 20},
    "privacy": {"collect_input": true}, "vexa": {"enable": true, "next_words": true},
    "resolved_color_schemes": {"a": {}}})",
                                             true);
  EXPECT_EQ(full.adapter.preeditType, "preview");
  EXPECT_TRUE(full.adapter.pinyinInCandidates && full.adapter.reportsInputTarget);
  EXPECT_TRUE(full.adapter.readsContext && full.adapter.showsNextWords);
  EXPECT_EQ(full.style.fontSize, 20);
  EXPECT_FALSE(full.colorSchemes.isEmpty());

  // Each value fails in its own way: wrong case, a number for a flag, next words without "enable",
  // and an array where an object belongs. One of them slipping through would break the equality.
  EXPECT_EQ(AppSettings::read(R"({
    "style": {"preedit_type": "Preview"}, "privacy": {"collect_input": 1},
    "vexa": {"enable": false, "next_words": true}, "resolved_color_schemes": []})",
                              true),
            AppSettings());
}

TEST(ThemeCatalog, IsEmptyWithoutItsFile) {
  const std::string folder = testing::TempDir() + "theme_catalog_test";
  platform::create_directories(folder);
  ASSERT_TRUE(platform::write_file_atomically(folder + "/themes.json",
                                              R"({"preset_color_schemes": {"aqua": {}}})"));
  EXPECT_EQ(loadThemeCatalog(folder).resolvedName("aqua"), "aqua");
  // The folder "none" is never created, so reading fails there.
  EXPECT_TRUE(loadThemeCatalog(folder + "/none").isEmpty());
}

}  // namespace
}  // namespace kolva
