#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <future>
#include <thread>

#include "engine/config/config_write_coordinator.h"
#include "platform/data_folders.h"
#include "platform/json.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using nlohmann::json;
using Kind = UserConfigMutationKind;

std::string page_size(int size) {
  return R"({"engine":{"page_size":)" + std::to_string(size) + "}}";
}

class ConfigWriteCoordinatorTest : public testing::Test {
 protected:
  void SetUp() override {
    set_user_data_dir(folder.path());  // for the problems log
    std::filesystem::create_directory(folder / "user");
    std::shared_ptr<const Config> config;
    ASSERT_TRUE(store.initialize(KOLVA_TEST_DATA "/default.json", folder / "user/default.json",
                                 KOLVA_TEST_DATA "/themes.json", &config, nullptr, nullptr));
    const auto publish = [this](const std::shared_ptr<const Config>& config) {
      published.push_back(config->page_size);
      if (on_publish) std::exchange(on_publish, nullptr)();
    };
    const auto prepare = [this](const std::shared_ptr<const Config>&, uint64_t* error) {
      *error = refusal;
      return refusal == 0;
    };
    ASSERT_TRUE(coordinator.start(&store, publish, prepare, [this] { ++cancelled; }));
  }
  void TearDown() override {
    coordinator.stop();
    set_user_data_dir("");
  }

  // Lets `requests` fill the queue while the writer is held up in another change,
  // and forgets about that one.
  void queue_together(const std::function<void()>& requests) {
    std::promise<void> entered;
    std::promise<void> release;
    on_publish = [&] {
      published.clear();
      entered.set_value();
      release.get_future().wait();
    };
    coordinator.enqueue_patch(R"({"theme":"moon_dark"})");
    entered.get_future().wait();
    requests();
    release.set_value();
    settings();
  }

  json settings() {
    std::string text;
    EXPECT_TRUE(coordinator.snapshot_user_config(&text, nullptr));
    return json::parse(text);
  }

  kolva::platform::TestFolder folder;
  ConfigStore store;
  // The writer thread changes these; the test reads them when it has had an answer.
  std::vector<int> published;  // page sizes
  std::function<void()> on_publish;
  int cancelled = 0;
  uint64_t refusal = 0;
  ConfigWriteCoordinator coordinator;
};

TEST_F(ConfigWriteCoordinatorTest, PatchesThatWaitTogetherAreOneChange) {
  queue_together([&] {
    for (const int size : {3, 4, 5}) EXPECT_TRUE(coordinator.enqueue_patch(page_size(size)));
  });
  EXPECT_EQ(published, std::vector<int>{5});
}

TEST_F(ConfigWriteCoordinatorTest, AReplacementIsAChangeOfItsOwn) {
  std::future<bool> replaced;
  queue_together([&] {
    coordinator.enqueue_patch(page_size(3));
    replaced = std::async(std::launch::async, [&] {
      return coordinator.submit(Kind::Replace, page_size(4), nullptr, nullptr);
    });
  });
  EXPECT_TRUE(replaced.get());
  EXPECT_EQ(published, (std::vector<int>{3, 4}));
  EXPECT_EQ(settings(), json::parse(page_size(4)));
}

TEST_F(ConfigWriteCoordinatorTest, AnswersWithTheNewSettingsOrTheError) {
  std::string text;
  uint64_t error = 1;
  EXPECT_TRUE(coordinator.submit(Kind::Patch, page_size(200), &text, &error));
  EXPECT_EQ(json::parse(text)["engine"]["page_size"], 100);
  EXPECT_EQ(error, 0u);

  const struct {
    Kind kind;
    std::string text;
    int error;
  } refused[] = {{Kind::Patch, "", EINVAL},
                 {Kind::Patch, std::string(65537, ' '), EINVAL},
                 {static_cast<Kind>(3), "{}", EINVAL},
                 {Kind::Replace, "[]", EILSEQ}};
  for (const auto& c : refused) {
    EXPECT_FALSE(coordinator.submit(c.kind, c.text, &text, &error));
    EXPECT_EQ(error, static_cast<uint64_t>(c.error));
    EXPECT_EQ(text, "");
  }
  coordinator.stop();
  EXPECT_FALSE(coordinator.submit(Kind::Patch, "{}", &text, &error));
  EXPECT_EQ(error, static_cast<uint64_t>(ECANCELED));
}

TEST_F(ConfigWriteCoordinatorTest, AFailedChangeLeavesEverythingAsItWas) {
  uint64_t error = 0;
  refusal = EBUSY;
  EXPECT_FALSE(coordinator.submit(Kind::Patch, page_size(3), nullptr, &error));
  EXPECT_EQ(error, static_cast<uint64_t>(EBUSY));
  EXPECT_EQ(cancelled, 0);

  refusal = 0;
  std::filesystem::remove_all(folder / "user");
  EXPECT_FALSE(coordinator.submit(Kind::Patch, page_size(3), nullptr, &error));
  EXPECT_EQ(error, static_cast<uint64_t>(ENOENT));
  EXPECT_EQ(cancelled, 1);
  EXPECT_EQ(settings(), json::object());
  EXPECT_TRUE(published.empty());
}

TEST_F(ConfigWriteCoordinatorTest, StoppingFinishesTheQueue) {
  coordinator.enqueue_patch(page_size(3));
  coordinator.enqueue_patch(R"({"theme":"moon_dark"})");
  coordinator.stop();
  EXPECT_EQ(json::parse(store.user_settings()),
            json::parse(R"({"engine":{"page_size":3},"theme":"moon_dark"})"));
}

TEST_F(ConfigWriteCoordinatorTest, NoChangeOfManyThreadsIsLost) {
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([this, thread] {
      for (int i = 0; i < 10; ++i) {
        const std::string key = std::to_string(thread * 10 + i);
        EXPECT_TRUE(coordinator.submit(Kind::Patch, "{\"" + key + "\":1}", nullptr, nullptr));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(settings().size(), 40u);
}

}  // namespace
}  // namespace mivora
