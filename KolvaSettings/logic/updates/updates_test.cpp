/*
 * Tests release parsing, the download folder and the whole course of an update against a network
 * in memory. The fixture publishes a signed list with its package and starts a controller; `start`
 * can be called again to play a restart, because the network and folders outlive the controller.
 * Work goes on in the background, so the tests call `settle` after each step before they look at
 * status, state file or folder.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/packs/test_network.h"
#include "KolvaSettings/logic/packs/test_release.h"
#include "KolvaSettings/logic/updates/update_controller.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;

const std::string base = "https://releases.example/";

// Builds the name and address by the same pattern that `UpdateRelease::parse` expects. The number
// under "fr" is there to show that a note of the wrong type doesn't spoil the release.
JSONValue announce(const std::string& version, const std::string& package) {
  const std::string file = "Kolva-v" + version + ".deb";
  JSONValue::Object release = TestRelease::entry(file, package);
  release["version"] = version;
  release["url"] = base + "linux-v" + version + "/" + file;
  release["notes"] = JSONValue::Object{{"zh-CN", "更快"}, {"fr", 3}};
  return release;
}

TEST(UpdateRelease, EveryFieldMustHold) {
  const JSONValue good = announce("2.1.0", "package");
  const auto read = [](const JSONValue& json) {
    return UpdateRelease::parse(json.serialized(), base, "Kolva");
  };
  ASSERT_TRUE(read(good));
  EXPECT_EQ(read(good)->path(), "linux-v2.1.0/Kolva-v2.1.0.deb");
  // There is neither a German nor an English note, so the only text left is returned.
  EXPECT_EQ(read(good)->notesFor("de"), "更快");
  // Each entry spoils one field of a good list. "2.1.1" is a proper version, but file and address
  // still say 2.1.0; "kolva" differs only in case; 7.0 is a number but no integer; the digest has
  // the right length but capital letters.
  const std::pair<const char*, JSONValue> faults[] = {{"version", "2.1"},
                                                      {"version", "2.1.1"},
                                                      {"file", "kolva-v2.1.0.deb"},
                                                      {"size", 0},
                                                      {"size", 7.0},
                                                      {"sha256", std::string(64, 'A')},
                                                      {"url", base + "x.deb"}};
  for (const auto& [key, value] : faults) {
    const std::string name = key;
    EXPECT_FALSE(read(good.setting({&name, 1}, value))) << key;
  }
}

class Updates : public testing::Test {
 protected:
  // The list must be on the network before the controller starts.
  Updates() {
    package.assign(1 << 20, 'p');
    publish("2.1.0");
    start("2.0.0");
  }
  ~Updates() override { updates->close(); }

  void publish(const std::string& version) {
    // The signature covers exactly the bytes that are served, so the text is serialized once and
    // used for both. Publishing again also undoes whatever a test did to these files.
    const std::string list = announce(version, package).serialized();
    network->files[base + "linux/latest-linux.json"].bytes = list;
    network->files[base + "linux/latest-linux.json.sig"].bytes = signer.sign(list);
    network->files[base + "linux-v" + version + "/Kolva-v" + version + ".deb"].bytes = package;
  }
  // As the program does, from its version on.
  void start(const std::string& version) {
    // The old controller is closed before its successor uses the same folders. The model is new
    // too, and tests that need it loaded must load it again.
    if (updates) updates->close();
    PackDownloader downloader(*PackTrust::releases(base, signer.publicKey()), version, network);
    network->connect(downloader);
    UpdateController::Parts parts;
    parts.feed = UpdateFeed{downloader, "Kolva"};
    parts.folders = folders;
    parts.currentVersion = version;
    parts.openInstaller = [this](const std::string& path) {
      opened.push_back(path);
      return canInstall;
    };
    updates = std::make_shared<UpdateController>(std::move(parts));
    model = std::make_shared<ConfigModel>(std::make_shared<FakeBackend>());
    router = std::make_unique<Router>(SettingsPage::general);
    updates->open(model, *router);
  }
  void settle() {
    ASSERT_TRUE(run_main_queue_until(
        [this] { return updates->activity() == UpdateController::Activity::idle; }, 60));
  }
  std::string status() { return updates->status() ? *updates->status()->textKey() : ""; }
  std::string state() {
    std::string text;
    platform::read_file(folders.stateFile, 1000, &text);
    return text;
  }

  TestSigner signer;
  std::string package;
  std::shared_ptr<TestNetwork> network = std::make_shared<TestNetwork>();
  platform::TestFolder folder;
  // Built from `folder`, so it must be declared after it.
  const UpdateFolders folders{folder / "a/update-state.json", folder / "b/updates"};
  std::shared_ptr<ConfigModel> model;
  std::unique_ptr<Router> router;
  std::shared_ptr<UpdateController> updates;
  std::vector<std::string> opened;
  bool canInstall = true;
};

TEST_F(Updates, AreFoundDownloadedHandedOverAndFinished) {
  ASSERT_TRUE(run_until_finished(model->load()));
  settle();
  ASSERT_TRUE(updates->prompt());
  TestFile& file = network->files[base + "linux-v2.1.0/Kolva-v2.1.0.deb"];
  // The package has 1,048,576 bytes, so at 500,000 a connection it can't arrive in one piece.
  file.breaksAfter = 500'000;
  file.statuses = {200, 404};
  updates->updateNow();
  settle();
  EXPECT_EQ(status(), "update.download_failed");
  updates->press();
  settle();
  // The last request starts after two pieces of 500,000 bytes, which shows that the part from the
  // failed attempt was continued. Only 48,576 bytes were left to fetch.
  EXPECT_EQ(network->requests().back().headers["Range"], "bytes=1000000-");
  EXPECT_EQ(status(), "mac.update.installer_opened");
  EXPECT_THAT(opened, ElementsAre(folders.downloads + "/Kolva-v2.1.0.deb"));
  EXPECT_EQ(state(), "{\"pending_version\":\"2.1.0\"}");

  // Now the running version equals the pending one: the update is reported once as done, the
  // pending entry is cleared and the package removed.
  start("2.1.0");
  EXPECT_EQ(status(), "update.updated");
  EXPECT_EQ(router->selection(), SettingsPage::update);
  EXPECT_EQ(state(), "{}");
  EXPECT_TRUE(PackFiles::names(folders.downloads).empty());
}

TEST_F(Updates, OnlyGenuineOnesAreInstalled) {
  updates->check();
  settle();
  EXPECT_EQ(status(), "update.available_status");
  // One changed bit keeps the size right, so only the digest can tell the difference.
  network->files[base + "linux-v2.1.0/Kolva-v2.1.0.deb"].bytes[5] ^= 1;
  updates->press();
  settle();
  EXPECT_EQ(status(), "update.verify_failed");
  EXPECT_TRUE(PackFiles::names(folders.downloads).empty());
  for (const char* name : {"linux/latest-linux.json", "linux/latest-linux.json.sig"}) {
    // Restores both files, so that in each round just one of list and signature is damaged.
    publish("2.1.0");
    network->files[base + name].bytes[5] ^= 1;
    updates->check();
    settle();
    EXPECT_EQ(status(), "update.invalid");
  }
  EXPECT_TRUE(opened.empty());
}

TEST_F(Updates, WhatWasSkippedIsNotAskedAbout) {
  ASSERT_TRUE(run_until_finished(model->load()));
  settle();
  updates->skip();
  EXPECT_EQ(state(), "{\"skipped_version\":\"2.1.0\"}");
  start("2.0.0");
  ASSERT_TRUE(run_until_finished(model->load()));
  settle();
  EXPECT_FALSE(updates->prompt());
  // Skipping silences only the prompt; the release is still known and can be installed by hand.
  EXPECT_TRUE(updates->release());
  canInstall = false;
  updates->press();
  settle();
  EXPECT_EQ(status(), "update.launch_failed");
  // The installer didn't open, so no pending version may be recorded.
  EXPECT_EQ(state(), "{\"skipped_version\":\"2.1.0\"}");
}

TEST_F(Updates, OldPackagesGoAndOthersStay) {
  platform::create_directories(folders.downloads);
  // In order: the current version, an older part, a newer version, one that can't be compared, and
  // another product. Only the first two are up to 2.0.0.
  for (const char* name : {"Kolva-v2.0.0.deb", "Kolva-v1.9.0.deb.part", "Kolva-v2.2.0.deb",
                           "Kolva-vx.deb", "Other-v1.0.0.deb"}) {
    platform::write_file_atomically(folders.downloads + "/" + name, "x");
  }
  folders.cleanInstalled("Kolva", "2.0.0");
  EXPECT_THAT(PackFiles::names(folders.downloads),
              ElementsAre("Kolva-v2.2.0.deb", "Kolva-vx.deb", "Other-v1.0.0.deb"));
  // With nothing to keep, everything that starts with "Kolva-v" goes, whatever its version.
  folders.clean("Kolva", "");
  EXPECT_THAT(PackFiles::names(folders.downloads), ElementsAre("Other-v1.0.0.deb"));
}

}  // namespace
}  // namespace kolva::settings
