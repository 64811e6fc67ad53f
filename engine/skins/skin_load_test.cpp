/*
 * Exercises skin loading end to end with real files in a test folder. A test gives the fixture
 * JSON text; load writes it as skin.json, runs load_skin on it, and the test compares package
 * values or the diagnostics that problems turns into lines. Pictures have to be written before
 * load is called, because loading checks them. The last test does without the fixture and loads
 * the skins in the test data folder.
 */
#include "engine/skins/skin_load.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "engine/skins/skin_decode.h"
#include "engine/skins/skin_look.h"
#include "engine/skins/test_pictures.h"
#include "platform/json.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

struct SkinLoadTest : testing::Test {
  // May be called repeatedly in one test: skin.json is overwritten, while other files in the
  // folder, such as pictures, stay.
  SkinLoadResult load(const std::string& text, const std::string& id = "ink") {
    fs::create_directories(folder / id);
    // The temporary stream is closed at the end of this statement, so the text is on disk before
    // load_skin reads it.
    std::ofstream(folder / (id + "/skin.json")) << text;
    // The stub knows one font, so results do not depend on the fonts of the machine.
    return load_skin({.user = folder.path()}, id,
                     {.font_installed = [](const std::string& f) { return f == "Installed"; }});
  }
  // With the members of a sound skin around it.
  SkinLoadResult load_candidate(const std::string& candidate) {
    // The text is pasted in as raw JSON. The name is there because a skin without one is an error.
    return load(R"({"schema_version":1,"name":"墨","candidate":)" + candidate + "}");
  }
  // Keeps the order of the diagnostics. An empty pointer leaves two spaces in a row, as in "error
  // the JSON is nested too deeply".
  std::vector<std::string> problems(const SkinLoadResult& result) {
    std::vector<std::string> lines;
    for (const SkinDiagnostic& d : result.diagnostics) {
      lines.push_back((d.error ? "error " : "warning ") + d.pointer + " " + d.en);
    }
    return lines;
  }

  kolva::platform::TestFolder folder;
};

TEST_F(SkinLoadTest, ReadsColoursFontsAndMeasuresOfEachLayout) {
  // The vertical layout overrides one colour, removes another with null and inherits the rest.
  const SkinLoadResult result = load_candidate(R"({
      "font": {"family": "Missing", "fallback": ["Installed"]},
      "colors": {"text": "#abc", "background": "#10203040", "border": "transparent"},
      "geometry": {"corner_radius": 8.5, "padding": {"x": 7}},
      "layouts": {"vertical": {"colors": {"text": "#000000", "border": null}}}})");
  ASSERT_TRUE(result.package);
  EXPECT_EQ(result.package->id, "ink");
  const SkinCandidate& horizontal = result.package->horizontal;
  // "Missing" is refused by the stub, so the first fallback is taken.
  EXPECT_EQ(horizontal.font, "Installed");
  // Each digit of the short form is doubled, #abc becoming #aabbcc, and the absent alpha means
  // 255.
  EXPECT_EQ(horizontal.colors.text, (SkinColor{0xAA, 0xBB, 0xCC, 255}));
  // "transparent" is a colour that is set, with all channels zero. It differs from the absent
  // border that null leaves in the vertical layout below.
  EXPECT_EQ(horizontal.colors.border, SkinColor());
  // 8.5 is rounded up, and the warning for it is expected once although both layouts take in the
  // shared geometry.
  EXPECT_EQ(horizontal.corner_radius, 9);
  EXPECT_EQ(horizontal.padding_x, 7);
  EXPECT_FALSE(horizontal.padding_y);
  const SkinCandidate& vertical = result.package->vertical;
  EXPECT_EQ(vertical.colors.text, (SkinColor{0, 0, 0, 255}));
  // Not named under the vertical layout, so it comes from the shared part.
  EXPECT_EQ(vertical.colors.background, (SkinColor{0x10, 0x20, 0x30, 0x40}));
  EXPECT_FALSE(vertical.colors.border);
  EXPECT_THAT(problems(result), ElementsAre("warning /candidate/geometry/corner_radius should be a "
                                            "whole number; rounded"));
}

TEST_F(SkinLoadTest, TellsEveryProblemOnceWhereItStands) {
  // In a JSON pointer "~" is written "~0" and "/" is written "~1", hence a~1b~0c for the key
  // a/b~c.
  const SkinLoadResult result = load_candidate(R"({
      "colors": {"text": "red", "a/b~c": 1},
      "geometry": {"row_gap": 61, "padding": 3},
      "layouts": {"vertical": {"colors": {"label": "#12345"}}}})");
  // The errors cost the package; the unknown key alone would be a warning.
  EXPECT_FALSE(result.package);
  // Problems of the shared part are expected once, under the place where they were written, and
  // the label's under the vertical layout.
  EXPECT_THAT(
      problems(result),
      ElementsAre("warning /candidate/colors/a~1b~0c unknown key, ignored",
                  "error /candidate/colors/text must be #RGB, #RRGGBB, #RRGGBBAA or transparent",
                  "error /candidate/geometry/row_gap out of range 0..60",
                  "error /candidate/geometry/padding must be an object {...}",
                  "error /candidate/layouts/vertical/colors/label must be #RGB, #RRGGBB, #RRGGBBAA "
                  "or transparent"));
}

TEST_F(SkinLoadTest, RefusesWhatIsNoSkin) {
  // The 33 brackets and the 65537 spaces are each one past a limit. Neither is valid JSON, but the
  // earlier check has to answer first. 1.0 is refused because the version has to be an integer in
  // the JSON.
  const struct {
    std::string text;
    const char* problem;
  } cases[] = {
      {"[]", "error  skin.json must be an object {...}"},
      {"{\n\n  x", "error  skin.json is not valid UTF-8 JSON (near line 3, column 3)"},
      {std::string(33, '['), "error  the JSON is nested too deeply"},
      {std::string(65537, ' '), "error  skin.json is larger than 64 KB"},
      {R"({"schema_version":1.0})", "error /schema_version \"schema_version\": 1 is required"},
      {R"({"schema_version":2})",
       "error /schema_version this skin needs a newer version of Kolva IME"},
      {R"({"schema_version":1})", "error /name a skin \"name\" is required"},
  };
  // Exactly one diagnostic is expected per case. A wrong version ends the parse, so the missing
  // name is not told as well.
  for (const auto& c : cases) {
    const SkinLoadResult result = load(c.text);
    EXPECT_FALSE(result.package);
    EXPECT_THAT(problems(result), ElementsAre(c.problem));
  }
  // The target is a real folder and "linked" is a valid id, so nothing but the link itself can
  // cause the refusal.
  fs::create_symlink(folder / "ink", folder / "linked");
  EXPECT_THAT(problems(load_skin({.user = folder.path()}, "linked")),
              ElementsAre("error  the skin folder must not be a link"));
  EXPECT_THAT(problems(load_skin({.user = folder.path()}, "../ink")),
              ElementsAre("error  the skin id is not valid"));
  // Both are listed although neither loads: "ink" still holds the last case, which has no name.
  EXPECT_THAT(list_skin_ids({.user = folder.path()}), ElementsAre("ink", "linked"));
}

TEST_F(SkinLoadTest, ReadsPicturesShadowAndDecorations) {
  // The picture has to exist before the skin is loaded, so the folder is made here and not left to
  // load.
  fs::create_directories(folder / "ink");
  std::ofstream(folder / "ink/a.png") << plain_png(60, 40, "1234");
  const SkinLoadResult result = load_candidate(R"({
      "colors": {"background": "#fff"},
      "background_image": {"src": "a.png", "scale": 2, "slice": [10, 20, 10, 20], "opacity": 0.5},
      "highlight_image": {"src": "a.png"},
      "preedit_icon": {"src": "a.png", "width": 30, "height": 10},
      "shadow": {"offset": [1, -3]},
      "decorations": [
        {"id": "a", "src": "a.png", "anchor": "bottom-left", "layer": "back", "layouts": ["vertical"]},
        {"id": "b", "src": "a.png", "width": 30, "placements": ["below_caret"], "caret_overlap": "keep"}],
      "layouts": {"vertical": {"shadow": null, "decorations": null}}})");
  EXPECT_THAT(problems(result), IsEmpty());
  ASSERT_TRUE(result.package);
  const SkinCandidate& horizontal = result.package->horizontal;
  EXPECT_EQ(horizontal.background_image->image.width, 60);
  // A slice is given as top, right, bottom, left, so the second number is the right inset.
  EXPECT_EQ(horizontal.background_image->slice.right, 20);
  EXPECT_EQ(horizontal.background_image->opacity, 0.5);
  // The icon keeps its proportions inside the 30 by 10 box: 60 by 40 is scaled by min(30/60,
  // 10/40) = 0.25, giving 15 by 10.
  EXPECT_EQ(horizontal.preedit_icon->draw_width, 15);
  EXPECT_EQ(horizontal.shadow->offset_y, -3);
  // The skin gives just the offset, so the colour keeps its default alpha of 64.
  EXPECT_EQ(horizontal.shadow->color.a, 64);
  // Decoration "a" names the vertical layout alone, which leaves "b" here.
  ASSERT_EQ(horizontal.decorations.size(), 1);
  const SkinDecoration& decoration = horizontal.decorations[0];
  // Only the width is given, so the height follows the picture: 40 * 30 / 60 = 20.
  EXPECT_EQ(decoration.draw_height, 20);
  EXPECT_EQ(decoration.pivot, SkinPoint::bottom_right);
  EXPECT_FALSE(decoration.above_caret || decoration.hide_on_caret_overlap);
  // null in the layout takes away what the shared part had set.
  EXPECT_FALSE(result.package->vertical.shadow);
  EXPECT_THAT(result.package->vertical.decorations, IsEmpty());

  const auto look = skin_look_json(*result.package, "horizontal");
  // Comparing the whole object shows that colours the skin does not set are left out.
  EXPECT_EQ(look["colors"].dump(), R"({"background":"#FFFFFFFF"})");
  EXPECT_EQ(look["background_image"]["slice"].dump(), "[10,20,10,20]");
  // "b" gives no anchor, so this is the default, written with an underscore.
  EXPECT_EQ(look["decorations"][0]["anchor"], "top_right");
  EXPECT_FALSE(skin_look_json(*result.package, "vertical").contains("shadow"));
}

TEST_F(SkinLoadTest, TellsWhatIsWrongWithPictures) {
  fs::create_directories(folder / "ink");
  // PNG data under a .jpg name: the format is recognised by content, and the mismatch is a
  // warning, so the checks of slices and decorations still run.
  std::ofstream(folder / "ink/a.jpg") << plain_png(60, 40, "1234");
  // The slice takes 30 + 11 = 41 pixels of a picture 40 high. StartsWith compares just the
  // beginning of the longer messages.
  EXPECT_THAT(
      problems(load_candidate(R"({
          "background_image": {"src": "a.jpg"},
          "highlight_image": {"src": "a.jpg", "slice": [30, 0, 11, 0]},
          "decorations": [
            {"id": "a", "src": "a.jpg", "width": 900, "anchor": "middle", "layouts": []},
            {"id": "a", "src": "none.png"}, {"src": "a.jpg"}]})")),
      ElementsAre(
          "warning /candidate/background_image/src the file extension does not match the image "
          "format",
          StartsWith("warning /candidate/background_image no slice"),
          StartsWith("warning /candidate/background_image also give an opaque"),
          "warning /candidate/highlight_image/src the file extension does not match the image "
          "format",
          StartsWith("error /candidate/highlight_image/slice the slices are larger"),
          "warning /candidate/decorations/0/src the file extension does not match the image format",
          StartsWith("error /candidate/decorations/0/anchor must be one of"),
          "warning /candidate/decorations/0/layouts empty: this decoration is never shown",
          StartsWith("error /candidate/decorations/0 a decoration may reach at most 800"),
          "error /candidate/decorations/1/src the image file does not exist",
          "error /candidate/decorations/1/id duplicate decoration id",
          StartsWith("error /candidate/decorations/2 each decoration needs")));
}

TEST(ShippedSkins, HaveNothingToComplainAbout) {
  // Saying yes to every font keeps font warnings out on any machine, and the pictures are checked
  // in full.
  const SkinLoadOptions options{.font_installed = [](const std::string&) { return true; },
                                .check_picture_contents = true};
  const std::string skins = KOLVA_TEST_DATA "/skins/";
  // The templates lie one level deeper than list_skin_ids looks, so they are added by hand.
  std::vector<std::string> folders{skins + "templates/basic", skins + "templates/figure"};
  for (const std::string& id : list_skin_ids({.builtin = skins})) folders.push_back(skins + id);
  // The two templates are already in the list, so this demands at least one listed skin; a wrong
  // path would otherwise go unnoticed.
  EXPECT_GE(folders.size(), 3);
  for (const std::string& folder : folders) {
    const SkinLoadResult result = load_skin_folder(folder, options);
    // ASSERT and not EXPECT, because the package is dereferenced below.
    ASSERT_TRUE(result.package) << folder;
    EXPECT_THAT(result.diagnostics, IsEmpty()) << folder;
    EXPECT_THAT(undecodable_skin_images(*result.package), IsEmpty());
  }
}

}  // namespace
}  // namespace mivora
