#pragma once

// Turns speech into text with a Qwen3-ASR model: an encoder that hears, and a decoder
// that writes token by token. It can follow a recording that grows: every pass hears
// all of it, and only works on what is new. One caller at a time.

#include <memory>
#include <span>
#include <string>

#include "formats/voice_model.h"
#include "protocols/speech_frame.h"

namespace mivora::voice {

class QwenRecognizer {
 public:
  QwenRecognizer();
  ~QwenRecognizer();

  // After a failure no model is loaded.
  bool load(const QwenFiles& files, int threads, std::string* error);
  bool loaded() const { return impl_ != nullptr; }

  bool transcribe(std::span<const float> samples, Language language, std::string* text,
                  std::string* error);

  // A recording begins; what was kept of the last one goes.
  void start(Language language);
  // The text of the recording so far, and of the whole of it.
  bool partial(std::span<const float> samples, std::string* text, std::string* error);
  bool finish(std::span<const float> samples, std::string* text, std::string* error);

 private:
  struct Impl;
  bool step(std::span<const float> samples, bool last, std::string* text, std::string* error);
  std::unique_ptr<Impl> impl_;
};

}  // namespace mivora::voice
