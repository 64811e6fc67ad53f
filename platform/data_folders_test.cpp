/*
 * Tests the order in which folders are picked and what happens when a chosen folder is missing.
 * The cases build up step by step within a temporary home: each setting is laid over the one
 * before, and the expected folder moves with it. Overrides, variables and the preferences domain
 * belong to the whole process, so the fixture resets them.
 */
#include "platform/data_folders.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "platform/directories.h"
#include "platform/files.h"
#include "platform/preferences.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using kolva::platform::Directory;
using kolva::platform::directory_exists;

// Gives each test an empty home and clears the variables that the developer's own environment may
// hold.
class DataFolders : public testing::Test {
 protected:
  DataFolders() {
    ::setenv("KOLVA_HOME", home_.path().c_str(), 1);
    for (const char* name : kVariables) ::unsetenv(name);
  }
  // Empty paths and null undo the overrides, so the next test starts from the defaults.
  ~DataFolders() override {
    set_data_dir("");
    set_user_data_dir("");
    set_data_folder_registry_key_for_test(nullptr);
    for (const char* name : kVariables) ::unsetenv(name);
    ::unsetenv("KOLVA_HOME");
  }

  static constexpr const char* kVariables[] = {"KOLVA_USER_DATA_DIR", "KOLVA_LOCAL_DATA_DIR",
                                               "KOLVA_LOG_DIR"};
  kolva::platform::TestFolder home_;
};

TEST_F(DataFolders, AnOverrideComesBeforeTheVariableAndTheDefault) {
  const std::string fallback = home_ / "Library/Logs/KolvaIME/";
  EXPECT_EQ(directory_location(Directory::Log), fallback);
  // Asking for the location must not create the folder; directory() on the next line does.
  EXPECT_FALSE(directory_exists(fallback));
  EXPECT_EQ(directory(Directory::Log), fallback);
  EXPECT_TRUE(directory_exists(fallback));

  ::setenv("KOLVA_LOG_DIR", (home_ / "logs").c_str(), 1);
  EXPECT_EQ(directory_location(Directory::Log), home_ / "logs/");
  set_directory_override(Directory::Log, "/elsewhere");
  EXPECT_EQ(directory_location(Directory::Log), "/elsewhere/");
  set_directory_override(Directory::Log, "");
  EXPECT_EQ(directory_location(Directory::Log), home_ / "logs/");

  // A plain file stands where a parent folder would be needed, so creation fails and the result is
  // empty.
  kolva::platform::append_file(home_ / "file", "");
  ::setenv("KOLVA_LOG_DIR", (home_ / "file/logs").c_str(), 1);
  EXPECT_EQ(directory(Directory::Log), "");
}

TEST_F(DataFolders, TheChosenFolderCountsOnlyWhileItStands) {
  const std::string fallback = home_ / "Library/Application Support/KolvaIME/";
  EXPECT_EQ(user_data_dir(), fallback);
  EXPECT_FALSE(chosen_data_folder_unavailable());

  // The two final slashes must be gone when the choice is read back.
  ASSERT_TRUE(set_chosen_data_folder(home_ / "disk//"));
  EXPECT_EQ(chosen_data_folder(), home_ / "disk");
  EXPECT_TRUE(chosen_data_folder_unavailable());
  // The missing folder is passed over and, as the next check shows, not made, as with a disk that
  // is not mounted.
  EXPECT_EQ(user_data_dir(), fallback);
  EXPECT_FALSE(directory_exists(home_ / "disk"));

  kolva::platform::create_directory(home_ / "disk");
  EXPECT_FALSE(chosen_data_folder_unavailable());
  EXPECT_EQ(user_data_dir(), home_ / "disk/kolva/");
  EXPECT_EQ(local_data_dir(), home_ / "disk/kolva/local/");
  EXPECT_TRUE(directory_exists(home_ / "disk/kolva/local"));

  ::setenv("KOLVA_USER_DATA_DIR", (home_ / "mine").c_str(), 1);
  // The variable wins over the chosen folder, though that one now exists.
  EXPECT_EQ(user_data_dir(), home_ / "mine/");
  // The user's variable takes the caches out of the chosen folder as well, and they go to their
  // default.
  EXPECT_EQ(local_data_dir(), home_ / "Library/Caches/KolvaIME/");

  // With an override the caches sit below it in "local", whatever the variables say.
  set_user_data_dir(home_ / "mine");
  EXPECT_EQ(local_data_path("x"), home_ / "mine/local/x");

  // Clearing a choice that is already cleared must succeed too.
  ASSERT_TRUE(set_chosen_data_folder(""));
  ASSERT_TRUE(set_chosen_data_folder(""));
  EXPECT_EQ(chosen_data_folder(), "");
}

TEST_F(DataFolders, TestsKeepTheirOwnPreferences) {
  set_data_folder_registry_key_for_test(L"Software\\Kolva/Test");
  ASSERT_TRUE(set_chosen_data_folder("/x"));
  std::string value;
  // Read past data_folders, to show which domain the value really went to.
  EXPECT_TRUE(kolva::platform::read_preference("Software.Kolva.Test", "DataDirectory", &value));
  EXPECT_EQ(value, "/x");
  set_data_folder_registry_key_for_test(nullptr);
  // Back in the shared domain, the test's "/x" is not seen.
  EXPECT_EQ(chosen_data_folder(), "");
}

}  // namespace
}  // namespace mivora
