/*
 * Builds a small bundle and a home in a test folder, then checks what is read from them, which
 * user folder is chosen and what reaches the engine. The steps build on each other: each
 * preference written replaces the one before.
 */
#include "tools/shared/application.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/preferences.h"
#include "platform/test_folder.h"

namespace mivora::mac_helper {
namespace {

TEST(ToolApplication, FindsTheFoldersOfTheInputMethodAroundIt) {
  const kolva::platform::TestFolder folder;
  const std::string home = folder / "home/";
  const std::string moved = folder / "moved";
  const std::string programs = folder / "K.app/Contents/Helpers/";
  std::filesystem::create_directories(programs);
  std::filesystem::create_directories(moved);
  ASSERT_TRUE(kolva::platform::write_file_atomically(
      folder / "K.app/Contents/Info.plist",
      "<plist><dict><key>CFBundleIdentifier</key><string>org.x</string>"
      "<key>KolvaAppSupportDir</key><string>K</string>"
      "<key>KolvaDataSubdir</key><string>a/b</string>"
      "<key>KolvaControlChannel</key><string>ime</string></dict></plist>"));
  ::setenv("KOLVA_HOME", home.c_str(), 1);

  const Application application = application_around(programs);
  EXPECT_EQ(application.bundle_path, folder / "K.app/");
  // The property list says "a/b", and a value with a slash is dropped.
  EXPECT_EQ(application.data_subdir, "");  // must lie directly in the resources
  EXPECT_EQ(application.control_channel, "ime");
  const std::string usual = home + "Library/Application Support/K";
  EXPECT_EQ(user_data_folder(application), usual);
  kolva::platform::write_preference("org.x", "UserDataFolder.K", moved);
  EXPECT_EQ(user_data_folder(application), moved);
  // The folder "gone" was never made, so the entry is passed over and the usual place counts
  // again.
  kolva::platform::write_preference("org.x", "UserDataFolder.K", folder / "gone");
  EXPECT_EQ(user_data_folder(application), usual);

  set_directories(application, "", "");
  // The last preference is still the unusable one, so the usual folder is set; the engine adds the
  // final "/".
  EXPECT_EQ(user_data_dir(), usual + "/");
  // Folders given by the caller win over the bundle and the preferences.
  set_directories(application, folder / "data", moved);
  EXPECT_EQ(user_data_dir(), moved + "/");
  EXPECT_EQ(data_dir(), folder / "data/");
  EXPECT_EQ(application_around(folder.path()).bundle_path, "");

  // The engine's folders outlive this test, so they are reset for the next.
  set_data_dir("");
  set_user_data_dir("");
  ::unsetenv("KOLVA_HOME");
}

}  // namespace
}  // namespace mivora::mac_helper
