#include "service/phrase_service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "engine/phrases/custom_phrases.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class PhraseServiceTest : public testing::Test {
 protected:
  void SetUp() override { set_user_data_dir(folder.path()); }
  void TearDown() override { set_user_data_dir(""); }

  void write(const std::string& text) {
    ASSERT_TRUE(kolva::platform::create_directories(folder / "phrases"));
    ASSERT_TRUE(kolva::platform::write_file_atomically(custom_phrases_path(), text));
  }
  static std::string file_text() {
    std::string text;
    kolva::platform::read_file(custom_phrases_path(), UINT64_MAX, &text);
    return text;
  }
  static std::string phrase(const std::string& code) {
    const auto table = CustomPhraseTable::shared();
    const auto* phrases = table ? table->lookup(code) : nullptr;
    return phrases ? phrases->front().text : "";
  }

  kolva::platform::TestFolder folder;
};

TEST_F(PhraseServiceTest, FollowsTheFile) {
  write("old,1=x");
  PhraseService service;
  service.start();
  EXPECT_EQ(phrase("old"), "x");
  write("new,1=y");
  for (int i = 0; i < 100 && phrase("new").empty(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  EXPECT_EQ(phrase("new"), "y");
  EXPECT_EQ(phrase("old"), "");
  service.stop();
}

TEST_F(PhraseServiceTest, ABackupAddsOnlyWhatIsMissing) {
  std::string snapshot;
  EXPECT_TRUE(snapshot_custom_phrases(&snapshot));
  EXPECT_EQ(snapshot, "");
  EXPECT_FALSE(validate_custom_phrases_backup("; nothing"));
  uint32_t added = 0;
  EXPECT_TRUE(merge_custom_phrases_backup("a,1=x\nb,2=;y\nz\nb,3=;y\nz", &added));
  EXPECT_EQ(added, 2u);
  EXPECT_THAT(file_text(), StartsWith("\xEF\xBB\xBF; "));
  EXPECT_EQ(phrase("b"), ";y\nz");

  EXPECT_TRUE(snapshot_custom_phrases(&snapshot));
  EXPECT_TRUE(validate_custom_phrases_backup(snapshot));
  write("a,5=x\n; mine\nb,2=;y\nz");
  EXPECT_TRUE(merge_custom_phrases_backup(snapshot, &added));
  EXPECT_EQ(added, 0u);
  EXPECT_THAT(file_text(), HasSubstr("; mine"));
}

TEST_F(PhraseServiceTest, AMergeNeverReplacesAFileThatItCannotRead) {
  ASSERT_TRUE(kolva::platform::create_directories(custom_phrases_path()));
  EXPECT_FALSE(merge_custom_phrases_backup("a,1=x", nullptr));
}

}  // namespace
}  // namespace mivora
