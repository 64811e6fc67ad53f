/*
 * Runs resolve() against a made-up set of installed families, so the results do not depend on the
 * machine. The cases cover each source of a result.
 */
#include "KolvaIME/window/font_names.h"

#include <gtest/gtest.h>

#include <set>

namespace kolva::FontNameMapper {
namespace {

TEST(FontNames, FindsAnInstalledFamily) {
  const std::set<std::string> installed{"Menlo", "Noto Sans CJK SC", "Noto Serif CJK SC"};
  const struct {
    const char* name;
    Resolution expected;
  } cases[] = {
      {"Microsoft YaHei UI", {"Noto Sans CJK SC", Weight::regular, Source::mapped}},
      {"  microsoft   YAHEI ui light ", {"Noto Sans CJK SC", Weight::light, Source::mapped}},
      {"宋体", {"Noto Serif CJK SC", Weight::regular, Source::mapped}},
      {"Segoe UI Semibold", {"", Weight::semibold, Source::mapped}},
      {"Menlo", {"Menlo", Weight::regular, Source::installedAsRequested}},
      {"No Such Font", {"Noto Sans CJK SC", Weight::regular, Source::fallback}},
      {"", {"Noto Sans CJK SC", Weight::regular, Source::fallback}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(resolve(c.name, [&](const std::string& f) { return installed.contains(f); }),
              c.expected)
        << c.name;
  }
  // With nothing installed, a known name still counts as mapped but gets no family.
  EXPECT_EQ(resolve("SimSun", [](const std::string&) { return false; }),
            (Resolution{"", Weight::regular, Source::mapped}));
}

}  // namespace
}  // namespace kolva::FontNameMapper
