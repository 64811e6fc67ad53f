/*
 * Runs the service with its real thread on temporary folders and collects what it publishes in a
 * list. The tests write files or change settings, then wait on a condition variable until the list
 * is long enough. One test leaves the service switched off and compares fingerprints directly, and
 * another puts in a loader that fails.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>

#include "platform/files.h"
#include "platform/test_folder.h"
#include "service/aux_code_service.h"

namespace mivora {
namespace {

class AuxCodeServiceTest : public testing::Test {
 protected:
  void SetUp() override {
    for (const char* name : {"user", "data", "imported"}) {
      ASSERT_TRUE(kolva::platform::create_directory(folder / name));
    }
    options.user_folder = folder / "user";
    options.data_folder = folder / "data";
    options.roots = {folder / "user", folder / "data", folder / "imported"};
    // Short intervals, so that a change is noticed within some 20 ms instead of two seconds.
    options.poll_interval_ms = 20;
    options.reload_interval_ms = 1;
    // Called on the service's thread, hence the lock. It refers to the fixture, which outlives the
    // service that each test holds as a local.
    options.publish = [this](std::shared_ptr<const AuxCodeTable> table) {
      const std::lock_guard lock(mutex);
      tables.push_back(std::move(table));
      published.notify_all();
    };
  }

  // The last table, once `count` were published.
  std::shared_ptr<const AuxCodeTable> table(size_t count) {
    // The limit of 30 seconds only matters when a test fails. The result is the newest table,
    // which may be later than the one asked for.
    std::unique_lock lock(mutex);
    EXPECT_TRUE(
        published.wait_for(lock, std::chrono::seconds(30), [&] { return tables.size() >= count; }));
    return tables.empty() ? nullptr : tables.back();
  }
  void write(const std::string& name, const std::string& text) {
    ASSERT_TRUE(kolva::platform::write_file_atomically(folder / name, text));
  }

  kolva::platform::TestFolder folder;
  AuxCodeService::Options options;
  std::mutex mutex;
  std::condition_variable published;
  std::vector<std::shared_ptr<const AuxCodeTable>> tables;
};

TEST_F(AuxCodeServiceTest, FollowsTheSettingsAndTheFiles) {
  AuxCodeService service(options);
  // Starting switched off publishes nothing, so the first table comes from the update that
  // follows.
  service.start(false, false, "");
  service.update_config(true, false, "");
  ASSERT_TRUE(table(1));
  EXPECT_EQ(table(1)->size(AuxScheme::user), 0u);
  // No call tells the service of this file; polling has to find it.
  write("user/aux_user.tsv", "好\tab\n");
  EXPECT_EQ(table(2)->size(AuxScheme::user), 1u);
  // A scheme that is missing is published too, with what went wrong.
  service.update_config(true, false, "custom:missing");
  EXPECT_NE(table(3)->error, "");
  service.update_config(false, false, "custom:missing");
  // Switching off publishes null, which counts as the fourth entry.
  EXPECT_FALSE(table(4));
  // Once the thread has ended, the list can be read without the lock. Exactly four entries show
  // that no round published twice.
  service.stop();
  EXPECT_EQ(tables.size(), 4u);
}

TEST_F(AuxCodeServiceTest, OnlyFilesOfShapeCodesMatter) {
  AuxCodeService service(options);
  service.start(false, false, "");
  // Each name is new, so a changed fingerprint means that the name counts. The text "x" is never
  // loaded, as the service stays off.
  const auto changes = [&](const std::string& name) {
    const std::string before = service.fingerprint();
    write(name, "x");
    return service.fingerprint() != before;
  };
  EXPECT_TRUE(changes("user/aux_user.wubi.tsv"));
  EXPECT_TRUE(changes("user/state.json"));
  EXPECT_FALSE(changes("data/state.json"));
  EXPECT_FALSE(changes("user/notes.tsv"));
  EXPECT_TRUE(changes("data/aux_chars.v3.tsv"));
  EXPECT_TRUE(changes("data/wubi.scheme.json"));
  EXPECT_TRUE(changes("data/wubi.chars.tsv"));

  ASSERT_TRUE(kolva::platform::create_directory(folder / "imported/abc"));
  // The folder of a pack is looked at only once its scheme is chosen; then even a "readme" counts.
  EXPECT_FALSE(changes("imported/abc/notes"));
  service.update_config(false, false, "custom:abc");
  EXPECT_TRUE(changes("imported/abc/readme"));
}

TEST_F(AuxCodeServiceTest, AFailedLoadKeepsTheTableInUse) {
  // Atomic, because the loader counts on the service's thread while the test reads.
  std::atomic<int> loads = 0;
  options.loader = [&]() -> std::shared_ptr<const AuxCodeTable> {
    return ++loads == 1 ? std::make_shared<AuxCodeTable>() : nullptr;
  };
  AuxCodeService service(options);
  service.start(true, false, "");
  EXPECT_TRUE(table(1));
  write("user/aux_user.tsv", "x");
  while (loads < 2) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  // Time for several polls of 20 ms, in which a repeated attempt would show.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_EQ(loads, 2);  // not again until something changes
  service.stop();
  // The failed load published nothing, not even null.
  EXPECT_EQ(tables.size(), 1u);
}

}  // namespace
}  // namespace mivora
