#pragma once

// One recording after the other, each on a thread of its own: keeps the sound, tells how
// loud it is and whether somebody speaks, and notices a source that falls silent.

#include <memory>
#include <vector>

#include "service/voice/audio_source.h"
#include "service/voice/speech_detector.h"
#include "service/voice/voice_input.h"

namespace mivora::voice {

class VoiceRecorder {
 public:
  VoiceRecorder();
  ~VoiceRecorder();

  // These three: one thread. Sound is kept, but not looked at before there is a
  // detector; it is the recorder's until stop(), and may be null.
  void start(const AudioSourceFactory& source, int seconds, VoiceListener listener);
  void set_detector(SpeechDetector* detector);
  std::vector<float> stop(bool* heard);

  // Any thread, but not from on_level and on_window.
  std::vector<float> snapshot();
  bool has_samples();
  bool stalled() const;
  bool recording() const;
  // Any thread, also from every callback.
  void halt();

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

// The recorder of the voice service, with the detector that comes with speech models.
class RecorderInput : public VoiceInput {
 public:
  explicit RecorderInput(AudioSourceFactory source) : source_(std::move(source)) {}

  void prepare() override {
    if (source_) source_();
  }
  bool has_detector(const Config& config) override;
  void start(int seconds, VoiceListener listener) override {
    recorder_.start(source_, seconds, std::move(listener));
  }
  bool load_detector(const Config& config, std::string* error) override;
  std::vector<float> stop(bool* heard) override { return recorder_.stop(heard); }
  std::vector<float> snapshot() override { return recorder_.snapshot(); }
  bool recording() override { return recorder_.recording(); }
  void halt() override { recorder_.halt(); }
  bool stalled() override { return recorder_.stalled(); }
  bool has_samples() override { return recorder_.has_samples(); }

 private:
  const AudioSourceFactory source_;
  SpeechDetector detector_;
  std::string detector_path_;
  VoiceRecorder recorder_;
};

}  // namespace mivora::voice
