#pragma once

// For tests: a plugin host with the test plugin, whose behaviour is its name.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <thread>

#include "platform/json.h"
#include "platform/test_folder.h"
#include "service/plugins/consents.h"
#include "service/plugins/host.h"

namespace mivora::plugin {

class PluginHostTest : public testing::Test {
 protected:
  void SetUp() override {
    if (consent_hash("x", "y").empty()) GTEST_SKIP() << "this machine has no id";
    const std::filesystem::path data = std::filesystem::absolute(KOLVA_TEST_DATA);
    options_.guard_program = data.parent_path().parent_path() / "Helpers/kolva-plugin-guard";
    options_.plugins_dir = folder_ / "plugins";
    options_.consent_file = folder_ / "consents.json";
    options_.status_file = folder_ / "status.json";
    options_.data_dir = folder_ / "local/plugin-data";
    options_.restart_delays_ms = {0};
  }

  // Installs the test plugin under the name of its behaviour, and chooses it.
  void choose(const std::string& mode) {
    const std::string folder = folder_ / "plugins/" + mode;
    std::filesystem::create_directories(folder);
    const std::string program = std::filesystem::absolute("test_plugin");
    const nlohmann::json manifest = {{"protocol", 0},
                                     {"name", mode},
                                     {"version", "1"},
                                     {"command", {program, mode}},
                                     {"capabilities", {"next", "rank", "translate", "voice"}},
                                     {"voice", {{"mode", "stream"}}}};
    std::ofstream(folder + "/plugin.json") << manifest;
    Manifest read;
    std::string error;
    ASSERT_TRUE(load_manifest(options_.plugins_dir, mode, &read, &error)) << error;
    ASSERT_TRUE(grant_consent(options_.consent_file, read, program));
    ASSERT_TRUE(grant_voice_ack(options_.consent_file, mode,
                                read_consents(options_.consent_file)[mode].hash));
    config_.enable = true;
    config_.next = config_.rank = config_.translate = config_.voice = mode;
    ++config_.generation;
    if (!host_) host_ = std::make_unique<Host>(options_);
    EXPECT_TRUE(host_->configure(config_));
  }

  RankResult rank() {
    return host_->rank_blocking({"pinyin", "shi", "shi", "", {{"是", false}, {"时", false}}});
  }

  // Until the plugin's entry has `text` in it.
  std::string wait_for_status(const std::string& text) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    std::string status;
    while (status.find(text) == std::string::npos && std::chrono::steady_clock::now() < end) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      status = host_->status_json();
    }
    return status;
  }

  const kolva::platform::TestFolder folder_;
  HostOptions options_;
  Config::PluginsConfig config_;
  std::unique_ptr<Host> host_;
};

}  // namespace mivora::plugin
