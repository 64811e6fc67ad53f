// The whole tool, but for the running input method.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "formats/zip.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/ordered_json.h"
#include "platform/test_folder.h"
#include "tools/skin/commands.h"

namespace mivora::skin_tool {
namespace {

using kolva::platform::OrderedJson;
using testing::HasSubstr;
using Files = std::vector<std::pair<std::string, std::string>>;

constexpr char kSkin[] = R"({"schema_version": 1, "name": "Blue", "base": "moon_dark"})";

// Runs the commands inside the test process, with a fresh folder as the home and user data folder.
// Skins, settings and trash therefore end up where exists() can look for them.
class SkinToolTest : public testing::Test {
 protected:
  SkinToolTest() {
    ::setenv("KOLVA_HOME", folder_.path().c_str(), 1);
    set_data_dir(KOLVA_TEST_DATA);
    set_user_data_dir(folder_ / "user");
  }
  ~SkinToolTest() override {
    // These settings belong to the process and would otherwise carry over into the next test.
    set_data_dir("");
    set_user_data_dir("");
    ::unsetenv("KOLVA_HOME");
  }

  // Clears both texts first, so out_ and err_ hold what the last command wrote and nothing older.
  int run(const std::vector<std::string>& arguments) {
    out_.clear();
    err_.clear();
    // Nothing is created at the socket path, so commands that need the running input method fail
    // in a predictable way.
    return skin_tool::run(
        arguments, {[this](const std::string& text) { out_ += text; },
                    [this](const std::string& text) { err_ += text; }, folder_ / "no socket"});
  }
  // Drops the exit code. Output that isn't JSON gives a discarded value instead of an exception.
  OrderedJson answer(std::vector<std::string> arguments) {
    arguments.push_back("--json");
    run(arguments);
    return OrderedJson::parse(out_, nullptr, false);
  }
  // Creates the folders on the way and replaces a file that is already there. Takes a name within
  // the test folder and returns the full path for use as an argument.
  std::string write(const std::string& name, const std::string& text) {
    const std::string path = folder_ / name;
    kolva::platform::create_directories(path.substr(0, path.rfind('/')));
    EXPECT_TRUE(kolva::platform::write_file_atomically(path, text)) << path;
    return path;
  }
  std::string zip(const std::string& name, const Files& files) {
    ZipWriter archive;
    for (const auto& [file, text] : files) archive.add(file, text);
    return write(name, archive.finish());
  }
  bool exists(const std::string& name) { return std::filesystem::exists(folder_ / name); }

  const kolva::platform::TestFolder folder_;
  std::string out_;
  std::string err_;
};

TEST_F(SkinToolTest, StartsASkinThatPassesItsCheck) {
  for (const char* kind : {"basic", "figure"}) {
    EXPECT_EQ(run({"new", std::string("--template=") + kind, kind}), 0) << err_;
    EXPECT_EQ(run({"validate", "--strict", kind}), 0) << out_;
  }
  // The folder is filled by now, and starting a skin there again must not overwrite it.
  EXPECT_EQ(run({"new", "basic"}), 2);
  EXPECT_THAT(err_, HasSubstr("not an empty folder"));
  // Text in a file named as a picture has to be noticed by the check.
  write("user/skins/figure/bird.png", "no picture");
  EXPECT_EQ(answer({"validate", "figure"})["ok"], false);
}

TEST_F(SkinToolTest, ImportsUnderAnotherIdOrInPlaceOfTheOldSkin) {
  // The id comes from the file name, "Blue Theme.zip". SKIN.JSON in capitals must still be
  // recognised and stored as skin.json.
  const std::string file =
      zip("Blue Theme.zip", {{"SKIN.JSON", kSkin}, {"图.png", ""}, {"__MACOSX/x", ""}});
  OrderedJson result = answer({"import", file});
  EXPECT_EQ(result["id"], "blue-theme");
  EXPECT_EQ(result["ignored_files"], 1);
  EXPECT_TRUE(exists("user/skins/blue-theme/skin.json"));
  // The same file again, without saying what to do about the taken id: the answer only suggests
  // one. That "blue-theme-2" is still free for --rename below shows that nothing was stored.
  result = answer({"import", file});
  EXPECT_EQ(result["id_taken"], true);
  EXPECT_EQ(result["suggested_id"], "blue-theme-2");
  EXPECT_EQ(answer({"import", file, "--rename"})["id"], "blue-theme-2");

  // An ordinary space in front and a wide one behind; the list must show the name without either.
  run({"rename", "blue-theme", " 蓝　"});
  EXPECT_THAT(answer({"list"}).dump(), HasSubstr("\"id\":\"blue-theme\",\"name\":\"蓝\""));
  // Marks the old folder, so that finding this file in the trash proves the old skin was moved
  // there and not just overwritten.
  write("user/skins/blue-theme/old", "");
  EXPECT_EQ(answer({"import", file, "--replace"})["replaced"], true);
  EXPECT_TRUE(exists(".local/share/Trash/files/blue-theme/old"));
  // The name 蓝 belonged to the skin that was replaced; the new one shows its own.
  EXPECT_THAT(answer({"list"}).dump(), HasSubstr("\"id\":\"blue-theme\",\"name\":\"Blue\""));
  // A skin.json can be named directly too, and --id then sets the id.
  EXPECT_EQ(answer({"import", folder_ / "user/skins/blue-theme/skin.json", "--id", "x"})["id"],
            "x");
}

TEST_F(SkinToolTest, RefusesWhatIsNoSkinAndLeavesNothingBehind) {
  // With the 201 pictures below this makes 202 entries.
  Files many = {{"skin.json", kSkin}};
  for (int i = 0; i < 201; ++i) many.emplace_back(std::to_string(i) + ".png", "");
  const struct {
    Files files;
    const char* error;
  } cases[] = {
      {{{"skin.json", kSkin}, {"../x", ""}}, "unsafe path"},
      {many, "too many entries"},
      {{{"skin.json", kSkin}, {"a.png", std::string(4194305, ' ')}}, "larger than 4 MB"},
      {{{"a/skin.json", kSkin}, {"b/skin.json", kSkin}}, "more than one skin"},
      {{{"a/b/skin.json", kSkin}}, "found at a/b/skin.json"},
      {{{"scheme.json", "{}"}}, "no skin.json"},
      {{{"skin.json", "{"}}, "has errors"},
  };
  for (const auto& [files, error] : cases) {
    // Every case uses the name x.zip, so a skin stored by mistake would be in the folder x, which
    // is looked for at the end.
    const OrderedJson result = answer({"import", zip("x.zip", files)});
    EXPECT_EQ(result["ok"], false);
    EXPECT_THAT(result["error"]["en"].get<std::string>(), HasSubstr(error));
  }
  write("loose/skin.json", kSkin);
  // The link points to a file in the same folder, and even that is refused.
  std::filesystem::create_symlink("skin.json", folder_ / "loose/link.png");
  EXPECT_THAT(answer({"import", folder_ / "loose"}).dump(), HasSubstr("has a link"));
  EXPECT_FALSE(exists("user/skins/.staging"));
  EXPECT_FALSE(exists("user/skins/x"));
}

TEST_F(SkinToolTest, KeepsTheSkinInUse) {
  write("user/skins/blue/skin.json", kSkin);
  // Any one of the three settings is enough to protect the skin.
  for (const char* setting : {"skin", "skin_light", "skin_dark"}) {
    write("user/default.json", std::string("{\"") + setting + "\": \"blue\"}");
    EXPECT_EQ(answer({"remove", "blue"})["in_use"], true) << setting;
    EXPECT_EQ(run({"remove", "blue", "--reset"}), 2);  // the input method isn't there
    EXPECT_TRUE(exists("user/skins/blue"));
  }
  // No setting names the skin any longer, so the same command now works, and the folder goes to
  // the trash.
  write("user/default.json", "{}");
  EXPECT_EQ(answer({"remove", "blue"}).dump(), R"({"id":"blue","ok":true})");
  EXPECT_TRUE(exists(".local/share/Trash/files/blue/skin.json"));
}

TEST_F(SkinToolTest, ListsWhatChoosingASkinChanges) {
  write("user/skins/blue/skin.json", kSkin);
  write("user/skins/bad/skin.json", "{");
  // No folder has the id "gone"; the list must still show it, as its last entry and marked as
  // missing.
  write("user/default.json", R"({"skin": "gone", "theme": "moon_light"})");
  const OrderedJson list = answer({"list"});
  // Entries 0 and 1 are the looks. Choosing the dark one clears the skin and stops the theme from
  // following the system.
  EXPECT_EQ(list[1]["patch"].dump(),
            R"({"skin":"","theme":"moon_dark","theme_follow_system":false})");
  // "bad" comes before "blue", and is listed with its problem although it can't be loaded.
  EXPECT_EQ(list[2]["id"], "bad");
  EXPECT_TRUE(list[2].contains("problem"));
  // The theme in the patch is the base that kSkin names.
  EXPECT_EQ(list[3]["patch"].dump(), R"({"skin":"blue","theme":"moon_dark"})");
  EXPECT_EQ(list.back()["missing"], true);
}

TEST_F(SkinToolTest, AppliesAFolderFromElsewhereAndKeepsWhatItReplaces) {
  // Not JSON, so the check at the end can only pass if the new skin.json has taken its place.
  write("user/skins/blue/skin.json", "old");
  write("user/skins/blue/own.txt", "");
  write("work/blue/skin.json", kSkin);
  // Fails because no input method answers, but only after the files were copied, as the lines
  // below show.
  EXPECT_EQ(run({"apply", folder_ / "work/blue"}), 2);
  EXPECT_THAT(err_, HasSubstr("(error 2)"));
  EXPECT_TRUE(exists("user/skins/.blue.previous/skin.json"));
  // The applied folder has no own.txt; the user's file has to outlive the copying.
  EXPECT_TRUE(exists("user/skins/blue/own.txt"));
  EXPECT_EQ(run({"validate", "blue"}), 0);
}

// Each of these must end with 2 and say why on the error output. An option is known only to some
// commands and only behind the command: --json is refused for "new", and in front it is taken for
// a command.
TEST_F(SkinToolTest, RefusesWrongCommandLines) {
  const struct {
    std::vector<std::string> arguments;
    const char* error;
  } cases[] = {
      {{"list", "x"}, "takes no argument"},
      {{"rename", "blue"}, "the new name are needed"},
      {{"new", "blue", "--template"}, "needs a value"},
      {{"new", "blue", "--json"}, "unknown option --json"},
      {{"list", "--socket=/x"}, "unknown option --socket=/x"},
      {{"--json", "list"}, "unknown command --json"},
      {{"import", "a.zip", "--replace", "--rename"}, "only one of"},
      {{"new", "Blue"}, "a skin folder name may only use"},
  };
  for (const auto& [arguments, error] : cases) {
    EXPECT_EQ(run(arguments), 2);
    EXPECT_THAT(err_, HasSubstr(error));
  }
}

}  // namespace
}  // namespace mivora::skin_tool
