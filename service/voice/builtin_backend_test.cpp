#include "service/voice/builtin_backend.h"

#include <gtest/gtest.h>

#include "engine/config/config.h"
#include "formats/test_voice_model.h"
#include "platform/data_folders.h"
#include "platform/test_folder.h"
#include "service/voice/remote.h"

namespace mivora {
namespace {

using std::chrono::steady_clock;
using voice::VoiceModel;

class BuiltinBackendTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!voice::models_can_run()) GTEST_SKIP() << voice::kNoModels;
    set_user_data_dir(folder_.path());
    voice::remote::reset_for_test();
    // A relative path: the tests have to be run from the folder that holds the application.
    const std::filesystem::path helpers = "KolvaIME.app/Contents/Helpers";
    voice::remote::set_options(
        {.worker_path = std::filesystem::absolute(helpers / "kolva-asr-worker"),
         .load_timeout_ms = 300'000,
         .base_timeout_ms = 300'000});
    session_.config = config_;
    session_.language = "zh";
  }
  void TearDown() override {
    voice::remote::reset_for_test();
    set_user_data_dir("");
  }
  VoiceOutcome finish() {
    VoiceOutcome outcome;
    // One second of silence. The callback writes to a local variable, which works because the
    // backend calls it before finish() returns.
    backend_.finish(session_, std::vector<float>(16'000), {},
                    [&](VoiceOutcome o) { outcome = std::move(o); });
    return outcome;
  }

  const kolva::platform::TestFolder folder_;
  const std::shared_ptr<Config> config_ = std::make_shared<Config>();
  VoiceSession session_;
  BuiltinBackend backend_;
};

TEST_F(BuiltinBackendTest, KeepsTheModelForAWhile) {
  EXPECT_EQ(backend_.refuse(*config_), VoiceUi::Message::noModel);
  EXPECT_EQ(finish().message, VoiceUi::Message::failed);
  install_stand_in(folder_ / "local", VoiceModel::SenseVoice);
  EXPECT_FALSE(backend_.refuse(*config_));

  const uint32_t before = voice::remote::workers_started();
  backend_.start(session_);
  EXPECT_EQ(finish().text, "zh itn 你好。");
  EXPECT_EQ(finish().text, "zh itn 你好。");
  // start() loaded the model, and both calls of finish() reused it.
  EXPECT_EQ(voice::remote::workers_started(), before + 1);
  const auto later = [](int seconds) {
    return steady_clock::now() + std::chrono::seconds(seconds);
  };
  // The limit is 600 seconds: 590 is too early, and 610 unloads only when `may` is true. The
  // unloading call has to come last.
  EXPECT_TRUE(backend_.idle(later(590), true));
  EXPECT_TRUE(backend_.idle(later(610), false));
  EXPECT_FALSE(backend_.idle(later(610), true));
  EXPECT_FALSE(voice::remote::has_worker());
}

TEST_F(BuiltinBackendTest, FollowsSpeechWithTheLargerModel) {
  install_stand_in(folder_ / "local", VoiceModel::Qwen3Asr);
  config_->model = "qwen3-asr";
  // Differs from the 0 that a newly loaded recognizer starts with, so step() begins a stream.
  session_.serial = 7;
  EXPECT_TRUE(backend_.streams(session_));
  std::string text;
  EXPECT_TRUE(backend_.step(session_, std::vector<float>(16'000), &text));
  EXPECT_EQ(text, "你好。");
  // The serial is still 7, so this completes the stream that step() began.
  EXPECT_EQ(finish().text, "你好。");
  config_->model = "sensevoice";  // isn't there: nothing stands in for it
  EXPECT_EQ(backend_.refuse(*config_), VoiceUi::Message::noModel);
}

}  // namespace
}  // namespace mivora
