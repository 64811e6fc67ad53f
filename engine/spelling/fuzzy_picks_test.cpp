/*
 * Checks the prices, the file format and the saving of the fuzzy counts against a real file in a
 * test folder. Most tests put text into the file, load it, and look at the prices or at the text
 * that is saved back. The folder is made anew with each fixture, so no test sees another's counts.
 */
#include "engine/spelling/fuzzy_picks.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

class FuzzyPicksTest : public testing::Test {
 protected:
  std::string file() {
    std::string text;
    EXPECT_TRUE(kolva::platform::read_file(path_, 1000, &text));
    return text;
  }
  void write(const std::string& text) {
    EXPECT_TRUE(kolva::platform::write_file_atomically(path_, text));
    EXPECT_TRUE(picks_.load(path_));
  }

  // Declared before path_, whose initializer uses it.
  kolva::platform::TestFolder folder_;
  const std::string path_ = folder_ / kFuzzyLearningFile;
  FuzzyPicks picks_;
};

TEST_F(FuzzyPicksTest, WelcomeGroupsGetCheapAndUnwelcomeOnesDear) {
  EXPECT_TRUE(picks_.load(path_));
  for (const double units : picks_.units()) EXPECT_DOUBLE_EQ(units, 1);
  // 1001/1010 and 1/100 lie at or beyond the two price limits, while two full counts give about
  // one half, a price of 0.301.
  write("z_zh 9 0\nc_ch 0 90\ns_sh 1000 0\nn_l 2147483647 2147483647\n");
  const FuzzyUnits units = picks_.units();
  EXPECT_NEAR(units[0], 0.279, 0.001);
  EXPECT_DOUBLE_EQ(units[1], 2);
  EXPECT_DOUBLE_EQ(units[2], 0.04342944819032518);
  EXPECT_NEAR(units[3], 0.301, 0.001);
  // Bit 3 is n_l, whose accepted count is already at its maximum and must not wrap.
  picks_.add(8, 0);
  EXPECT_NEAR(picks_.units()[3], 0.301, 0.001);
}

TEST_F(FuzzyPicksTest, CountsSurviveARestart) {
  EXPECT_TRUE(picks_.load(path_));
  // Bit 0 is z_zh and bit 4 is an_ang, the two lines expected below.
  picks_.add(0x001, 0x010);
  EXPECT_TRUE(picks_.save());
  EXPECT_EQ(file(), "z_zh 1 0\nan_ang 0 1\n");

  FuzzyPicks next;
  EXPECT_TRUE(next.load(path_));
  EXPECT_EQ(next.units(), picks_.units());
  EXPECT_TRUE(next.clear_and_save());
  EXPECT_EQ(file(), "");
}

TEST_F(FuzzyPicksTest, AFailedWriteIsTriedAgain) {
  EXPECT_TRUE(picks_.load(folder_ / "missing/x.txt"));
  picks_.add(1, 0);
  EXPECT_FALSE(picks_.save());
  ASSERT_TRUE(kolva::platform::create_directory(folder_ / "missing"));
  // The failed save left the counts marked as unsaved, so this one writes without a new add.
  EXPECT_TRUE(picks_.save());
  EXPECT_TRUE(kolva::platform::file_exists(folder_ / "missing/x.txt"));
}

TEST_F(FuzzyPicksTest, BadLinesAreSkippedInItsFileAndRefusedInOthers) {
  const struct {
    const char* line;
    bool good;
  } cases[] = {
      {"z_zh 3 1\r", true},  {" z_zh\t+3  1 ", true}, {"  ", true},
      {"z_zh 3 1 x", false}, {"z_zh -1 2", false},    {"Z_ZH 3 1", false},
      {"z_zh 3", false},     {"q 1 1", false},        {"z_zh 2147483648 1", false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FuzzyPicks::validate_contents(c.line), c.good) << c.line;
    // The price of 2 for c_ch shows that loading went on past the line under test, good or bad.
    write(std::string(c.line) + "\nc_ch 0 90\n");
    EXPECT_DOUBLE_EQ(picks_.units()[1], 2) << c.line;
  }
}

TEST_F(FuzzyPicksTest, MergingKeepsTheLargerCounts) {
  write("c_ch 4 1\n");
  size_t merged = 9;
  EXPECT_FALSE(picks_.merge_contents_and_save("z_zh 1 1\nbad\n", &merged));
  EXPECT_EQ(merged, 9u);
  EXPECT_TRUE(picks_.merge_contents_and_save("c_ch 2 5\nz_zh 0 0\n", &merged));
  // "z_zh 0 0" carries no picks and is not counted.
  EXPECT_EQ(merged, 1u);
  EXPECT_EQ(file(), "c_ch 4 5\n");
}

}  // namespace
}  // namespace mivora
