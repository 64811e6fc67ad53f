#include "engine/skins/skin_load.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "engine/skins/skin_parser.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

struct SkinLoadTest : testing::Test {
  SkinLoadResult load(const std::string& text, const std::string& id = "ink") {
    fs::create_directories(folder / id);
    std::ofstream(folder / (id + "/skin.json")) << text;
    return load_skin({.user = folder.path()}, id,
                     {.font_installed = [](const std::string& f) { return f == "Installed"; }});
  }
  // With the members of a sound skin around it.
  SkinLoadResult load_candidate(const std::string& candidate) {
    return load(R"({"schema_version":1,"name":"墨","candidate":)" + candidate + "}");
  }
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
  const SkinLoadResult result = load_candidate(R"({
      "font": {"family": "Missing", "fallback": ["Installed"]},
      "colors": {"text": "#abc", "background": "#10203040", "border": "transparent"},
      "geometry": {"corner_radius": 8.5, "padding": {"x": 7}},
      "layouts": {"vertical": {"colors": {"text": "#000000", "border": null}}}})");
  ASSERT_TRUE(result.package);
  EXPECT_EQ(result.package->id, "ink");
  const SkinCandidate& horizontal = result.package->horizontal;
  EXPECT_EQ(horizontal.font, "Installed");
  EXPECT_EQ(horizontal.colors.text, (SkinColor{0xAA, 0xBB, 0xCC, 255}));
  EXPECT_EQ(horizontal.colors.border, SkinColor());
  EXPECT_EQ(horizontal.corner_radius, 9);
  EXPECT_EQ(horizontal.padding_x, 7);
  EXPECT_FALSE(horizontal.padding_y);
  const SkinCandidate& vertical = result.package->vertical;
  EXPECT_EQ(vertical.colors.text, (SkinColor{0, 0, 0, 255}));
  EXPECT_EQ(vertical.colors.background, (SkinColor{0x10, 0x20, 0x30, 0x40}));
  EXPECT_FALSE(vertical.colors.border);
  EXPECT_THAT(problems(result), ElementsAre("warning /candidate/geometry/corner_radius should be a "
                                            "whole number; rounded"));
}

TEST_F(SkinLoadTest, TellsEveryProblemOnceWhereItStands) {
  const SkinLoadResult result = load_candidate(R"({
      "colors": {"text": "red", "a/b~c": 1},
      "geometry": {"row_gap": 61, "padding": 3},
      "layouts": {"vertical": {"colors": {"label": "#12345"}}}})");
  EXPECT_FALSE(result.package);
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
  for (const auto& c : cases) {
    const SkinLoadResult result = load(c.text);
    EXPECT_FALSE(result.package);
    EXPECT_THAT(problems(result), ElementsAre(c.problem));
  }
  fs::create_symlink(folder / "ink", folder / "linked");
  EXPECT_THAT(problems(load_skin({.user = folder.path()}, "linked")),
              ElementsAre("error  the skin folder must not be a link"));
  EXPECT_THAT(problems(load_skin({.user = folder.path()}, "../ink")),
              ElementsAre("error  the skin id is not valid"));
  EXPECT_THAT(list_skin_ids({.user = folder.path()}), ElementsAre("ink", "linked"));
}

TEST_F(SkinLoadTest, SaysThatPicturesAreNotDrawn) {
  const SkinLoadResult result = load_candidate(R"({"background_image": {"src": "bg.png"}})");
  EXPECT_TRUE(result.package);
  ASSERT_EQ(result.diagnostics.size(), 1);
  EXPECT_EQ(result.diagnostics[0].pointer, "/candidate/background_image");
}

}  // namespace
}  // namespace mivora
