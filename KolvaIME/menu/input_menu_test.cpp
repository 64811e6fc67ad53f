/*
 * Checks where withSettings puts the settings line and which folders NestedSettingsApp::locate
 * accepts. The second test builds a bundle in a temporary folder and completes it piece by piece,
 * so each expectation reaches the next check inside locate; its steps cannot be reordered freely.
 */
#include "KolvaIME/menu/input_menu.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "KolvaIME/menu/settings_launcher.h"
#include "platform/test_folder.h"

namespace kolva {
namespace {

using Entries = std::vector<InputMethodMenuEntry>;
namespace fs = std::filesystem;

TEST(InputMenu, HasOneLineForTheSettings) {
  // The tags are MenuCommand values: 6 must equal settings, 7 about and 14 exit, or withSettings
  // will not find the lines.
  const InputMethodMenuEntry settings{"Settings…", 6, false, true};
  const struct {
    Entries given;
    Entries expected;
  } cases[] = {
      {{{"中文", 8}, {"About", 7, false, true}}, {{"中文", 8}, settings, {"About", 7}}},
      {{{"中文", 8}, {"Exit", 14, false, true}},
       {{"中文", 8}, settings, {"Exit", 14, false, true}}},
      {{{"中文", 8}}, {{"中文", 8}, settings}},
      {{{"About", 7}}, {settings, {"About", 7}}},
      {{{"S", 6}, {"中文", 8}, {"S", 6, true}}, {{"S", 6}, {"中文", 8}}},
  };
  for (const auto& c : cases) EXPECT_EQ(InputMethodMenu::withSettings(c.given, false), c.expected);
}

TEST(SettingsApp, IsTakenOnlyFromTheOwnFolder) {
  const platform::TestFolder folder;
  const fs::path bundle = fs::path(folder.path()) / "KolvaIME.app";
  const fs::path app = bundle / "Contents/Helpers/KolvaSettings.app";
  // An empty string means that the program was located.
  const auto problem = [&] {
    const auto located = NestedSettingsApp::locate(bundle, "org.kolva");
    const auto* found = std::get_if<SettingsAppProblem>(&located);
    return found ? description(*found) : "";
  };
  EXPECT_EQ(problem(), "missing");
  fs::create_directories(app / "Contents/MacOS");
  EXPECT_EQ(problem(), "not an application");

  const auto write = [&](const std::string& identifier) {
    std::ofstream(app / "Contents/Info.plist")
        << "<plist><dict><key>CFBundlePackageType</key><string>APPL</string>"
           "<key>CFBundleExecutable</key><string>KolvaSettings</string>"
           "<key>CFBundleIdentifier</key><string>"
        << identifier << "</string></dict></plist>";
  };
  // The identifier is wrong on purpose, but locate looks at the executable first, so this shows
  // only after the chmod below.
  write("org.kolva");
  std::ofstream(app / "Contents/MacOS/KolvaSettings") << "#!/bin/sh\n";
  EXPECT_EQ(problem(), "not an application");  // nobody may run it
  ::chmod((app / "Contents/MacOS/KolvaSettings").c_str(), 0755);
  EXPECT_EQ(problem(), "wrong bundle identifier");
  write("org.kolva.settings");
  EXPECT_EQ(problem(), "");

  // The new place is a sibling whose path begins with the bundle's whole path. A prefix comparison
  // without a closing slash would take it for a folder inside.
  fs::rename(app, fs::path(folder.path()) / "KolvaIME.app.other");
  fs::create_directory_symlink(fs::path(folder.path()) / "KolvaIME.app.other", app);
  EXPECT_EQ(problem(), "outside the bundle");
}

}  // namespace
}  // namespace kolva
