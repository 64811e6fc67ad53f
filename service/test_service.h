/*
 * Gives each test folders of its own and a service that runs on them. `SetUp` fills the data
 * folder and the start parameters, which a test may still change before `start` builds the core.
 * `press` and `type` then send keys to its sessions, so `type` needs a started core. Starting
 * again replaces the core and ends references into the old one.
 */
#pragma once

// For tests: a small data folder like the one that the build makes, a service that
// runs on it, and a person's fingers.

#include <gmock/gmock.h>

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/english/english_learning.h"
#include "platform/files.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"
#include "resources/make/manifest_writer.h"
#include "resources/make/spellings_writer.h"
#include "service/core.h"

namespace kvb {

// Twelve words are spelled "shi" in it.
inline void make_test_data(const std::string& folder) {
  namespace fs = std::filesystem;
  for (const char* name : {"default.json", "themes.json", "punctuation.json", "symbols.json",
                           "uv_chars.tsv", "schemes"}) {
    // The target is absolute because a relative one would be looked up from the link's own folder.
    // `folder` must end with a separator.
    fs::create_symlink(fs::absolute(KOLVA_TEST_DATA) / name, folder + name);
  }
  std::vector<kolva::resources::DictWord> words = {
      {"你好", "ni:hao", 900},  {"你", "ni", 800},          {"好", "hao", 700},
      {"天气", "tian:qi", 600}, {"中国", "zhong:guo", 500}, {"妮", "ni", 5}};
  int weight = 90;
  for (const char* text :
       {"是", "时", "事", "十", "使", "市", "式", "试", "石", "室", "诗", "师"}) {
    // Lowered before use: 是 gets 89, 时 88 and 师 78, so the candidates come in the order of this
    // list.
    words.push_back({text, "shi", --weight});
  }
  std::string error;
  ASSERT_TRUE(kolva::resources::write_pinyin_dict(folder + "pinyin", words));
  ASSERT_TRUE(kolva::resources::write_wubi_dict(folder + "wubi86", {{"工", "aaaa", 9}}));
  ASSERT_TRUE(kolva::resources::write_spellings(folder, &error)) << error;
  // Comes last, since it describes the files written above.
  ASSERT_TRUE(kolva::resources::write_dictionary_manifest(folder, &error)) << error;
}

class ServiceTest : public testing::Test {
 protected:
  using Words = std::vector<std::string>;

  void SetUp() override {
    make_test_data(data_.path());
    params_.data_dir = data_.path();
    params_.user_dir = user_.path();
    params_.runs_background_workers = false;
  }

  mivora::SessionManager& start() {
    core_ = std::make_unique<Core>();
    StartFailure failure;
    // Does not end the test: a function that returns a value cannot use `ASSERT_TRUE`.
    EXPECT_TRUE(core_->start(params_, &failure)) << failure.message;
    return core_->sessions();
  }

  static mivora::ProcessKeyResult press(mivora::SessionManager& sessions, uint32_t session,
                                        uint32_t vk, uint32_t modifiers = 0) {
    // The answer to the key going down is what counts; that of the release is dropped.
    auto result = sessions.process_key(session, {vk, modifiers, false}, 0, {}, false, true);
    sessions.process_key(session, {vk, modifiers, true}, 0, {}, false, true);
    return result;
  }

  // Small letters, digits and spaces.
  mivora::ProcessKeyResult type(uint32_t session, std::string_view text) {
    mivora::ProcessKeyResult result;
    for (const char c : text) {
      // Letter keys have the codes of the capitals, so 'a' (97) is sent as 65; digits and the
      // space are their own codes.
      const char key = c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
      result = press(core_->sessions(), session, static_cast<uint32_t>(key));
    }
    return result;
  }

  static Words texts(const mivora::ProcessKeyResult& result) {
    Words out;
    for (const auto& item : result.page.items) out.push_back(item.text);
    return out;
  }

  std::string user_file(const std::string& name) const {
    std::string text;
    kolva::platform::read_file(user_ / name, 1 << 20, &text);
    return text;
  }

  kolva::platform::TestFolder data_;
  kolva::platform::TestFolder user_;
  StartParams params_;
  // Declared last and so destroyed first, while the folders it works in still exist.
  std::unique_ptr<Core> core_;
};

}  // namespace kvb
