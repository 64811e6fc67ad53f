/*
 * Asks check() about real folders inside a temporary home and compares the word it answers with.
 * KOLVA_HOME makes that home the user's, and the test hooks replace what a test cannot arrange on
 * a disk, such as the kind of volume or the free space. check() reads the hooks that
 * set_test_hooks() was given, so a change to hooks_ has no effect until it is handed over again.
 */
#include "service/datamove/check.h"

#include <gmock/gmock.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>

#include "platform/test_folder.h"
#include "service/datamove/data_folder.h"

namespace kvb::datamove {
namespace {

namespace fs = std::filesystem;
using kolva::platform::VolumeKind;

constexpr uint64_t kMegabyte = 1 << 20;

class DataMoveCheck : public testing::Test {
 protected:
  void SetUp() override {
    ::setenv("KOLVA_HOME", home_.path().c_str(), 1);
    put("Library/Application Support/Kolva/input_state.json", "{}");
    context_ = {"Kolva", home_ / "Library/Application Support/Kolva/",
                home_ / "Program.app/Contents/data/", ""};
    // The test home itself lies in the temporary folder, which would otherwise be refused before
    // the later questions are reached.
    hooks_.allow_temporary = true;
    hooks_.volume_kind = [](const std::string&) { return VolumeKind::local; };
    set_test_hooks(hooks_);
  }
  void TearDown() override {
    // The hooks and the variable belong to the process and outlive the fixture, so they have to be
    // reset for the next test.
    set_test_hooks({});
    ::unsetenv("KOLVA_HOME");
  }

  void put(const std::string& file, const std::string& text = "") const {
    // A stream does not create folders, so the parents of the file come first.
    fs::create_directories(fs::path(home_ / file).parent_path());
    std::ofstream(home_ / file) << text;
  }
  // An empty string means that the place was accepted.
  std::string refusal(const std::string& chosen, Mode mode = Mode::copy) const {
    return check(context_, chosen, false, mode).error;
  }

  kolva::platform::TestFolder home_;
  Context context_;
  TestHooks hooks_;
};

TEST_F(DataMoveCheck, RefusesPlacesWhereDataWouldBeInTheWay) {
  const std::pair<const char*, const char*> places[] = {
      {"disk", ""},
      {"missing", "not_a_folder"},
      {"Library/Application Support/Kolva", "inside_current"},
      {"Program.app/Contents", "inside_app"},
      {"other", "inside_other_data"},
      {"other/deeper", "inside_other_data"},
      {"Library/Application Support/Browser", "inside_other_data"},
      {".cache", "caches_folder"},
      {"documents", "protected_folder"},  // whatever the case
      {"filled", "target_not_empty"},
      {"noted", ""},
      {"blocked", "target_not_folder"},
  };
  for (const char* folder : {"disk", "Program.app/Contents/data", "other/deeper",
                             "Library/Application Support/Browser", ".cache", "documents"}) {
    // "missing" is left out on purpose, and "other" comes into being as the parent of
    // "other/deeper".
    fs::create_directories(home_ / folder);
  }
  // This one file marks "other" as a data folder, which rules out both the folder itself and
  // "deeper" below it.
  put("other/user_pinyin.tsv");
  put("filled/Kolva/letter.txt");
  // A folder that holds just this file still counts as empty, unlike the one with the letter.
  put("noted/Kolva/.DS_Store");
  put("blocked/Kolva");
  for (const auto& [place, error] : places) EXPECT_EQ(refusal(home_ / place), error) << place;
  // The check made its trial folder in "disk" and must have removed it again.
  EXPECT_TRUE(fs::is_empty(home_ / "disk"));
  EXPECT_EQ(refusal("disk"), "bad_request");
  EXPECT_EQ(refusal("/"), "system_folder");
  EXPECT_EQ(refusal("/usr"), "system_folder");
  context_.name = "";
  EXPECT_EQ(refusal(home_ / "disk"), "not_movable");
}

TEST_F(DataMoveCheck, AFolderIsTheCurrentOneOnlyOnTheDisk) {
  // The default place in this home is where SetUp put the data, so nothing would have to move.
  EXPECT_TRUE(check(context_, "", true, Mode::copy).same);
  // The path through the link reads differently but resolves to the same folder.
  fs::create_directory_symlink(home_ / "Library", home_ / "link");
  EXPECT_TRUE(check(context_, home_ / "link/Application Support", false, Mode::copy).same);

  // Another name where case counts: refused, but not taken for the same.
  fs::create_directories(home_ / "library/application support");
  const Check other = check(context_, home_ / "library/application support", false, Mode::copy);
  EXPECT_FALSE(other.same);
  EXPECT_FALSE(other.ok);
}

TEST_F(DataMoveCheck, AsksWhatToDoWithDataThatLiesThere) {
  fs::create_directories(home_ / "empty");
  put("used/Kolva/default.json");
  EXPECT_EQ(refusal(home_ / "used", Mode::copy), "needs_mode");
  EXPECT_EQ(refusal(home_ / "used", Mode::replace), "");
  EXPECT_EQ(refusal(home_ / "used", Mode::use_existing), "");
  EXPECT_EQ(refusal(home_ / "empty", Mode::use_existing), "no_existing_data");
  // Without a mode the data is reported and not refused, so that the user can be asked.
  EXPECT_TRUE(check(context_, home_ / "used", false, Mode::none).existing);

  // A copy that never came to its end is no data.
  put("used/Kolva/.kolva-incomplete");
  // default.json still lies there, but beside the mark of an unfinished copy it no longer counts
  // as data: the folder is simply not empty.
  EXPECT_EQ(refusal(home_ / "used", Mode::use_existing), "target_not_empty");
}

TEST_F(DataMoveCheck, MeasuresTheDisk) {
  fs::create_directories(home_ / "disk");
  put("Library/Application Support/Kolva/words/big");
  // Gives the file its length without writing 100 MiB.
  fs::resize_file(home_ / "Library/Application Support/Kolva/words/big", 100 * kMegabyte);
  // More than the data but less than data and margin together: 100 + 64 = 164 MiB are wanted and
  // 150 are free.
  hooks_.free_bytes = 150 * kMegabyte;
  set_test_hooks(hooks_);
  const Check full = check(context_, home_ / "disk", false, Mode::copy);
  EXPECT_EQ(full.error, "no_space");
  EXPECT_EQ(full.free_bytes, 150 * kMegabyte);
  // The division drops the two bytes of input_state.json, which are counted too.
  EXPECT_EQ(full.needed_bytes / kMegabyte, 164u);

  for (const auto& [kind, error] : {std::pair(VolumeKind::network, "network_volume"),
                                    std::pair(VolumeKind::removable, "removable_volume")}) {
    // The copy in the capture keeps the stored function independent of the loop's variable.
    hooks_.volume_kind = [kind = kind](const std::string&) { return kind; };
    set_test_hooks(hooks_);
    EXPECT_EQ(refusal(home_ / "disk"), error);
  }
  set_test_hooks({});
  // With default hooks the real place of the test home counts, and it is refused before the volume
  // is asked about.
  EXPECT_EQ(refusal(home_ / "disk"), "temporary_folder");
}

}  // namespace
}  // namespace kvb::datamove
