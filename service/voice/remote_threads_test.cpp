/*
 * Checks what a recognizer tells its caller when the worker dies, is too slow, is cancelled or
 * cannot be started. A shell script plays the worker for the first starts and then gives way to
 * the real one, so a test can lose one worker and still get text from the next. The state behind
 * `remote` belongs to the whole process, so it is reset before and after each test.
 */
#include "service/voice/remote.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <filesystem>
#include <thread>

#include "formats/test_voice_model.h"
#include "platform/test_folder.h"
#include "service/voice/recognizers.h"

namespace mivora::voice {
namespace {

// Stands in for the worker: a script that takes the load request, says that all went
// well, and then does as it is told. After `times` starts it is the real worker.
class Remote : public testing::Test {
 protected:
  // Five minutes, so that a slow machine does not fail a test; a test of the time limit passes its
  // own.
  static constexpr int32_t kPatience = 300'000;

  void SetUp() override {
    if (!models_can_run()) GTEST_SKIP() << kNoModels;
    remote::reset_for_test();
    remote::set_options(
        {.worker_path = worker_, .load_timeout_ms = kPatience, .base_timeout_ms = kPatience});
  }
  void TearDown() override { remote::reset_for_test(); }

  void use_script(const std::string& then, int times, int32_t timeout_ms = kPatience) {
    const std::string path = folder_ / "worker";
    // The script must read exactly this request, the same one that load() below makes. With a
    // larger number `head` would wait for bytes that never come; with a smaller one the rest would
    // be taken for the next request.
    const size_t request =
        kolva::asr::kHeaderSize +
        kolva::asr::load_payload({0, 1, -1, {model_.model_file, model_.tokens}}).size();
    // Each start adds a line before it counts them. With `times` 1 the first start counts 1 and
    // plays the script; the second counts 2 and becomes the real worker. `exec` keeps the process
    // id, so last_worker_pid() still names the right process.
    write_test_file(path, "#!/bin/sh\necho >>'" + (folder_ / "starts") + "'\n" +  //
                              "if [ $(wc -l <'" + (folder_ / "starts") + "') -gt " +
                              std::to_string(times) + " ]; then exec '" + worker_ + "'; fi\n" +
                              "head -c " + std::to_string(request) + " >/dev/null\n" +
                              R"(printf 'KVAW\1\0\1\200\1\0\0\0\11\0\0\0\1\0\0\0\0\0\0\0\0')" +
                              "\n" + then + "\n");
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    remote::set_options(
        {.worker_path = path, .load_timeout_ms = kPatience, .base_timeout_ms = timeout_ms});
  }
  bool load() { return recognizer_.load(model_.model_file, model_.tokens, -1, 1, &error_); }
  bool transcribe() {
    return recognizer_.transcribe(std::vector<float>(16'000), Language::Chinese, true, &text_,
                                  &error_);
  }

  const std::string worker_ =
      std::filesystem::absolute("KolvaIME.app/Contents/Helpers/kolva-asr-worker");
  // Must stay above model_, which is installed into this folder: members are made in the order of
  // their declaration.
  const kolva::platform::TestFolder folder_;
  const InstalledModel model_ = install_stand_in(folder_.path(), VoiceModel::SenseVoice);
  RemoteSpeechRecognizer recognizer_;
  std::string text_;
  std::string error_;
};

TEST_F(Remote, ALostWorkerIsReplacedOnceInARecording) {
  const uint32_t before = remote::workers_started();
  remote::begin_recording();
  // The script answers the load, then ends after 100 bytes of the recording. The real worker takes
  // over within the same call, which makes two starts.
  use_script("head -c 100 >/dev/null", 1);
  ASSERT_TRUE(load()) << error_;
  EXPECT_TRUE(transcribe()) << error_;
  EXPECT_EQ(text_, "zh itn 你好。");
  EXPECT_EQ(remote::workers_started(), before + 2);

  ::kill(remote::last_worker_pid(), SIGKILL);
  // This recording has had its replacement, so a second loss is an error and the count stays. The
  // next begin_recording() allows a new start.
  EXPECT_FALSE(transcribe());
  EXPECT_EQ(error_, "the recognizer process failed");
  EXPECT_EQ(text_, "");
  EXPECT_EQ(remote::workers_started(), before + 2);
  remote::begin_recording();
  EXPECT_TRUE(transcribe()) << error_;
}

TEST_F(Remote, TellsWhyThereIsNoText) {
  EXPECT_FALSE(transcribe());
  EXPECT_EQ(error_, "model not loaded");
  EXPECT_FALSE(recognizer_.load("missing", model_.tokens, -1, 1, &error_));
  EXPECT_TRUE(error_.starts_with("onnxruntime: ")) << error_;
  EXPECT_FALSE(remote::has_worker());

  // The limit is 1 ms plus the default 1000 ms for one second of sound, far less than the script
  // sleeps.
  use_script("exec sleep 600", 1, 1);
  ASSERT_TRUE(load());
  EXPECT_FALSE(transcribe());
  EXPECT_EQ(error_, "the recognizer took too long");

  remote::set_options({.worker_path = folder_ / "nothing"});
  EXPECT_FALSE(load());
  EXPECT_EQ(error_, "cannot start the recognizer process: No such file or directory");
}

TEST_F(Remote, CancelsARequestFromAnotherThread) {
  // The file appears once the first byte of the request has been read, so the abort below meets a
  // request under way and not one still to come.
  use_script("head -c 1 >/dev/null; echo >'" + (folder_ / "asked") + "'; exec sleep 600", 1);
  ASSERT_TRUE(load());
  std::thread other([this] {
    EXPECT_FALSE(transcribe());
    EXPECT_EQ(error_, "cancelled");
  });
  while (!std::filesystem::exists(folder_ / "asked")) std::this_thread::yield();
  remote::abort_requests();
  other.join();
  // The abort holds for new requests too, until begin_recording().
  EXPECT_FALSE(transcribe());
  EXPECT_EQ(error_, "cancelled");
  remote::begin_recording();
  // The script never answers a request for text, so this text can only come from a second start,
  // the real worker.
  EXPECT_TRUE(transcribe()) << error_;

  remote::shutdown();
  EXPECT_FALSE(remote::has_worker());
  EXPECT_FALSE(transcribe());
  EXPECT_EQ(error_, "cancelled");
  // The recognizer needs no new load() after this: the next request starts a worker again.
  remote::resume();
  EXPECT_TRUE(transcribe()) << error_;
}

}  // namespace
}  // namespace mivora::voice
