/*
 * Checks how colour schemes, themes and candidate styles are read from JSON and derived from one
 * another. Two helpers turn JSON text into resolved schemes and catalogs, and the tests compare
 * the results with fixed RGB values. No state is shared, so the tests can run in any order.
 */
#include "KolvaIME/theme/theme.h"

#include <gtest/gtest.h>

#include "KolvaIME/theme/candidate_style.h"
#include "KolvaIME/theme/theme_catalog.h"
#include "KolvaIME/values/json_value.h"

namespace kolva {
namespace {

// Both steps are dereferenced unchecked, so the text must parse to a JSON object.
SchemeColors scheme(std::string_view json) {
  return SchemeColors::read(*JSONValue::parse(json))->resolved();
}

// Goes in through `readSchemes`, so the text is the bare object of schemes, without the member
// around it.
ThemeCatalog catalog(std::string_view schemes) {
  return *ThemeCatalog::readSchemes(*JSONValue::parse(schemes));
}

TEST(SchemeColors, FindsReadableColoursForWhatIsUnset) {
  const SchemeColors empty = scheme(R"({"text_color": 4294967295})");
  EXPECT_EQ(RGBColor::fromBgr(empty.backColor), (RGBColor{255, 255, 255}));
  EXPECT_EQ(RGBColor::fromBgr(empty.labelTextColor), (RGBColor{0, 0, 0}));
  // Equals black at 60 per cent over white: 255 * 0.4 = 102. The dark scheme below mirrors it with
  // 255 * 0.6 = 153.
  EXPECT_EQ(RGBColor::fromBgr(empty.commentTextColor), (RGBColor{102, 102, 102}));
  EXPECT_EQ(RGBColor::fromBgr(empty.preeditCursorColor), (RGBColor{102, 102, 102}));

  const SchemeColors dark = scheme(R"({"text_color": 16777215, "back_color": 0})");
  EXPECT_EQ(RGBColor::fromBgr(dark.commentTextColor), (RGBColor{153, 153, 153}));
  EXPECT_EQ(RGBColor::fromBgr(dark.preeditCursorColor), (RGBColor{122, 122, 122}));
}

TEST(ThemeCatalog, RefusesABadSchemeAltogether) {
  // An empty set of schemes is refused with and without the member, while a scheme without colours
  // is accepted.
  EXPECT_FALSE(ThemeCatalog::parse("{}"));
  EXPECT_FALSE(ThemeCatalog::parse(R"({"preset_color_schemes": {}})"));
  EXPECT_FALSE(ThemeCatalog::parse(R"({"preset_color_schemes": {"a": {}, "b": "blue"}})"));
  EXPECT_TRUE(ThemeCatalog::parse(R"({"preset_color_schemes": {"a": {}}})"));
}

TEST(ThemeCatalog, LaysOneOverTheOther) {
  const ThemeCatalog both = catalog(R"({"a": {"text_color": 1}, "b": {"text_color": 1}})")
                                .overlaid(catalog(R"({"c": {}, "b": {"text_color": 2}})"));
  // "b" keeps its place from the lower catalog although its colours now come from the upper one;
  // only "c" is appended.
  EXPECT_EQ(both.order(), (std::vector<std::string>{"a", "b", "c"}));
  EXPECT_EQ(both.scheme("b")->textColor, 2);
  EXPECT_EQ(both.resolvedName("unknown"), "a");
  EXPECT_EQ(ThemeCatalog().resolvedName("a"), std::nullopt);
}

TEST(Theme, FollowsTheSystemUnlessASkinIsApplied) {
  const ThemeCatalog schemes =
      catalog(R"({"moon_light": {}, "moon_dark": {"back_color": 0}, "aqua": {}})");
  CandidateStyle style;
  style.themeName = "aqua";
  style.followSystem = true;
  // "aqua" is in the catalog, yet following the system wins until `skinApplied` is set.
  const Theme dark = Theme::make(style, schemes, true);
  EXPECT_TRUE(dark.builtIn && dark.dark);
  EXPECT_EQ(dark.recommendation, RecommendationColors::builtIn(true));

  style.skinApplied = true;
  EXPECT_FALSE(Theme::make(style, schemes, true).builtIn);

  // Assigns a whole new style, so `followSystem` and `skinApplied` are back at their defaults.
  style = {.themeName = "gone"};
  EXPECT_TRUE(Theme::make(style, schemes, false).builtIn) << "the first scheme there is";
  EXPECT_EQ(Theme::make(style, {}, false), Theme::azureFallback(style));
}

TEST(Theme, DerivesTheFinerColours) {
  const Theme plain;
  EXPECT_EQ(plain.hoverBack(), (RGBColor{127, 187, 235}));
  EXPECT_EQ(plain.preeditDivider(), (RGBColor{191, 191, 191}));
  EXPECT_EQ(plain.preeditCursorIdle(), (RGBColor{45, 123, 185}));

  const Theme glass = plain.forGlass();
  // Alpha is a byte: 153 of 255 is 60 per cent.
  EXPECT_EQ(glass.background, (RGBColor{255, 255, 255, 153}));
  EXPECT_EQ(glass.border, (RGBColor{0, 0, 0, 31}));
  EXPECT_EQ(glass.hilitedBack, (RGBColor{0, 0, 0, 26}));
  EXPECT_EQ(glass.selectedCommentText, (RGBColor{51, 51, 51}));
  // Applying it twice must change nothing more.
  EXPECT_EQ(glass.forGlass(), glass);

  Theme skinned;
  skinned.skinned = true;
  skinned.background.alpha = 200;
  EXPECT_EQ(skinned.forGlass().background, skinned.background);
  EXPECT_FALSE(skinned.forRendering(HighContrastPalette{}).skinned);
}

TEST(RGBColor, LaysATranslucentColourOverAnother) {
  // Red gives 255 * 128 / 255 = 128, blue keeps the remaining 127.
  EXPECT_EQ((RGBColor{255, 0, 0, 128}.composited({0, 0, 255})), (RGBColor{128, 0, 127}));
}

TEST(CandidateStyle, ReadsTheRuntimeConfiguration) {
  const auto read = [](std::string_view json) {
    return CandidateStyle::read(*JSONValue::parse(json));
  };
  const CandidateStyle style = read(R"({
    "style": {"font_face": "Noto", "font_point": 100, "layout": "horizontal"},
    "layout": {"min_width": -5, "label_font_point": 90},
    "learning": {"chinese_target": "", "english_target": "de"}, "theme": "aqua"})");
  EXPECT_EQ(style.fontName, "Noto");
  // 100 is cut to 72, whereas the negative width below passes unchanged.
  EXPECT_EQ(style.fontSize, 72);
  EXPECT_EQ(style.orientation, CandidateOrientation::horizontal);
  EXPECT_EQ(style.layout.minWidth, -5);
  EXPECT_EQ(style.preeditFontSize(), 72);
  // One target that isn't empty is enough.
  EXPECT_TRUE(style.learningMode);
  EXPECT_EQ(style.themeName, "aqua");

  EXPECT_EQ(read("null"), CandidateStyle());
  // Each value is wrong in its own way: letter case, a string for an object, a number for a flag.
  // Each leaves its default.
  EXPECT_EQ(read(R"({"style": {"layout": "Horizontal"}, "layout": "wide", "skin_applied": 1})"),
            CandidateStyle());
}

}  // namespace
}  // namespace kolva
