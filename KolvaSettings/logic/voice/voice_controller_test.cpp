// Voice input with an input method in memory, and the real speech worker with a small model.

#include "KolvaSettings/logic/voice/voice_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "KolvaSettings/logic/fakes/models_fixture.h"
#include "formats/test_voice_model.h"
#include "platform/files.h"
#include "protocols/speech_frame.h"

namespace kolva::settings {
namespace {

using mivora::voice::VoiceModel;

constexpr VoiceModelKind kSense = VoiceModelKind::senseVoice;
constexpr VoiceModelKind kQwen = VoiceModelKind::qwen;

class VoiceControllerTest : public ModelsFixture {
 protected:
  // The fixture is connected first, because the controller is built from its packs and models. The
  // worker named here doesn't exist until `useWorker` writes it.
  VoiceControllerTest() {
    PackApplication application;
    application.voiceWorker = folder_ / "worker";
    application.onnxRuntime = "KolvaIME.app/Contents/Frameworks/libonnxruntime.so";
    connect(application);
    voice_ = std::make_shared<VoiceController>(VoiceController::Parts{model_, packs_, models_});
    voice_->connect();
  }
  ~VoiceControllerTest() override { voice_->close(); }

  // The worker hears what the script lets through.
  void useWorker(const std::string& script) {
    // Made absolute, so that the script finds the worker from whatever folder it is started in.
    const auto worker = std::filesystem::absolute("KolvaIME.app/Contents/Helpers/kolva-asr-worker");
    // A shell script takes the worker's place: the controller's requests go through `script` and
    // then by pipe into the real worker, which answers directly.
    mivora::voice::write_test_file(folder_ / "worker",
                                   "#!/bin/sh\n" + script + " | " + worker.string() + "\n");
    std::filesystem::permissions(folder_ / "worker", std::filesystem::perms::owner_all);
  }
  void installed(VoiceModelKind kind) {
    // Only sends the event and installs nothing. A trial needs the model's files to be in place
    // already.
    packs_->events({PackEvent::Kind::installed, PackSubject::voice(kind)});
  }
  std::string shown(const std::optional<LocalText>& text) {
    return text ? text->textKey().value_or("?") : "";
  }
  void finishTrial() {
    EXPECT_TRUE(run_main_queue_until([this] { return !voice_->isTesting(); }, 300));
  }

  std::shared_ptr<VoiceController> voice_;
};

TEST_F(VoiceControllerTest, TriesAModelThatWasJustInstalled) {
  if (!mivora::voice::models_can_run()) GTEST_SKIP() << mivora::voice::kNoModels;
  install_stand_in(folder_ / "local", VoiceModel::SenseVoice);
  load();
  // `tee` passes the requests on unchanged and keeps a copy, which is taken apart below.
  useWorker("tee " + (folder_ / "heard"));
  installed(kSense);
  EXPECT_EQ(shown(voice_->trialLine()), "voice.device_testing");
  EXPECT_FALSE(voice_->canPress(kSense));
  finishTrial();
  EXPECT_EQ(shown(voice_->trialLine()), "voice.device_cpu_result");

  std::string heard;
  ASSERT_TRUE(platform::read_file(folder_ / "heard", 2 << 20, &heard));
  std::vector<size_t> samples;
  // Each request is a header followed by as many bytes as its `length` says. Loading the model is
  // a request too, but doesn't parse as speech and adds nothing to `samples`.
  for (size_t at = 0; at < heard.size();) {
    std::array<char, asr::kHeaderSize> head{};
    ASSERT_GE(heard.size() - at, head.size());
    std::copy_n(heard.begin() + static_cast<ptrdiff_t>(at), head.size(), head.begin());
    asr::Header request;
    ASSERT_TRUE(asr::parse_header(head, &request));
    at += head.size();
    asr::SpeechRequest speech;
    if (asr::parse_speech(asr::Kind(request.kind), heard.substr(at, request.length), &speech)) {
      samples.push_back(speech.samples.size());
    }
    at += request.length;
  }
  // The first is the warm-up with three fifths of 80,000 samples; the others leave out 12,800,
  // 6,400 and none.
  EXPECT_THAT(samples, testing::ElementsAre(48'000, 67'200, 73'600, 80'000));
}

TEST_F(VoiceControllerTest, SaysWhenAModelDoesNotWork) {
  if (!mivora::voice::models_can_run()) GTEST_SKIP() << mivora::voice::kNoModels;
  install_stand_in(folder_ / "local", VoiceModel::SenseVoice);
  install_stand_in(folder_ / "local", VoiceModel::Qwen3Asr);
  load();
  // At most two blocks of 100,000 bytes get through, then the worker's input ends.
  useWorker("dd bs=100000 count=2 2>/dev/null");  // is gone in the middle of a request
  installed(kSense);
  finishTrial();
  EXPECT_TRUE(voice_->trialFailed());
  EXPECT_EQ(shown(voice_->trialLine()), "voice.model_failed");

  EXPECT_TRUE(voice_->inUse(kSense));
  ASSERT_TRUE(voice_->canUse(kQwen));
  voice_->use(kQwen);
  EXPECT_TRUE(voice_->inUse(kQwen));
  // The failure belongs to SenseVoice, so with Qwen selected there is nothing to tell.
  EXPECT_EQ(shown(voice_->trialLine()), "");
  installed(kSense);  // isn't the one in use
  EXPECT_FALSE(voice_->isTesting());
}

TEST_F(VoiceControllerTest, SaysWhatAModelStillNeedsOnlyWhileThatIsSo) {
  install_stand_in(folder_ / "local", VoiceModel::SenseVoice);
  load();
  const auto notes = [this] { return models_->usingHints(ModelRole::voice).size(); };
  installed(kSense);
  // The installed model is chosen, but the voice feature is still off, and that is the one hint.
  EXPECT_EQ(notes(), 1U);  // it is to be switched on
  EXPECT_TRUE(models_->setFeature(ModelFeature::voice, true));
  EXPECT_EQ(notes(), 0U);
  EXPECT_TRUE(models_->setFeature(ModelFeature::voice, false));
  EXPECT_EQ(notes(), 1U);
  std::filesystem::remove_all(folder_ / "local");
  // The packs must look at the folder again before the event, or they would still take the model
  // for installed.
  EXPECT_TRUE(run_until_finished(packs_->refresh()));
  packs_->events({PackEvent::Kind::removed, PackSubject::voice(kSense)});
  // The count is the same as before, though the reason is another.
  EXPECT_EQ(notes(), 1U);  // it is to be downloaded
}

}  // namespace
}  // namespace kolva::settings
