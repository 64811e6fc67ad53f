/*
 * Runs counting, saving and pricing at once on one FuzzyPicks and checks that the final file holds
 * every count.
 */
#include <gtest/gtest.h>

#include <thread>

#include "engine/spelling/fuzzy_picks.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

TEST(FuzzyPicksThreads, NothingCountedDuringASaveIsLost) {
  const kolva::platform::TestFolder folder;
  const std::string path = folder / kFuzzyLearningFile;
  FuzzyPicks picks;
  ASSERT_TRUE(picks.load(path));
  constexpr int kCommits = 2000;
  // Loading raised the version to 1 and each add raises it by one, so it ends at 2001 and the
  // pricing loop below stops.
  std::thread typing([&] {
    for (int i = 0; i < kCommits; ++i) picks.add(1, 2);
  });
  std::thread saving([&] {
    for (int i = 0; i < 20; ++i) EXPECT_TRUE(picks.save());
  });
  while (picks.version() <= kCommits) EXPECT_GT(picks.units()[0], 0);
  typing.join();
  saving.join();
  EXPECT_TRUE(picks.save());
  std::string text;
  EXPECT_TRUE(kolva::platform::read_file(path, 1000, &text));
  EXPECT_EQ(text, "z_zh 2000 0\nc_ch 0 2000\n");
}

}  // namespace
}  // namespace mivora
