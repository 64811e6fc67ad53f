/*
 * Runs learning calls on a second thread while the main thread clears the words or opens the
 * shared store at another path. The thread is joined before the files are examined, so that no
 * write from it can still change them. The shared store is process-wide, hence the closing calls
 * at the end.
 */
#include <gtest/gtest.h>

#include <thread>

#include "engine/english/english_learning.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

// A write under way must not bring back what a clearing deletes.
TEST(EnglishLearningThreads, ClearedWordsStayGone) {
  const kolva::platform::TestFolder folder;
  const std::string path = folder / "learning_english.json";
  EnglishLearning learning;
  ASSERT_TRUE(learning.load(path));
  for (int i = 0; i < 100; ++i) {
    learning.record_correction("teh", "the");
    // flush() may run before, during or after the clearing, and each of these orders must leave a
    // file without the word.
    std::thread writer([&] { learning.flush(); });
    EXPECT_TRUE(learning.clear_and_save());
    writer.join();
    std::string text;
    ASSERT_TRUE(kolva::platform::read_file(path, UINT64_MAX, &text));
    ASSERT_EQ(text.find("teh"), std::string::npos);
  }
}

TEST(EnglishLearningThreads, TheSharedStoreMovesAndOpensAgain) {
  const kolva::platform::TestFolder folder;
  ASSERT_TRUE(EnglishLearning::open_shared(folder / "a.json"));
  const auto first = EnglishLearning::shared();
  first->record_correction("teh", "the");
  // The reader goes on using the first store after the second one has been opened, so replacing it
  // must not invalidate it.
  std::thread reader([&] {
    for (int i = 0; i < 100; ++i) first->corrections_for("teh");
  });
  ASSERT_TRUE(EnglishLearning::open_shared(folder / "b.json"));
  reader.join();
  EXPECT_TRUE(kolva::platform::file_exists(folder / "a.json"));
  EXPECT_NE(EnglishLearning::shared(), first);

  EnglishLearning::shared()->record_correction("teh", "the");
  EXPECT_TRUE(EnglishLearning::close_shared());
  EXPECT_TRUE(kolva::platform::file_exists(folder / "b.json"));
  EXPECT_TRUE(EnglishLearning::open_shared(folder / "b.json"));
  EXPECT_EQ(EnglishLearning::shared()->corrections_for("teh").size(), 1u);
  EXPECT_TRUE(EnglishLearning::close_shared());
}

}  // namespace
}  // namespace mivora
