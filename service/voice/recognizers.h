#pragma once

// The speech models as the input method sees them: their work is done by a worker
// program. One thread at a time; a call waits for its answer.

#include <memory>
#include <span>
#include <string>

#include "formats/voice_model.h"
#include "protocols/speech_frame.h"

namespace mivora::voice {

class WorkerSession;

// SenseVoice: the whole recording at once.
class RemoteSpeechRecognizer {
 public:
  RemoteSpeechRecognizer();
  ~RemoteSpeechRecognizer();
  bool load(const std::string& model, const std::string& tokens, int device, int threads,
            std::string* error);
  bool loaded() const { return session_ != nullptr; }
  bool transcribe(std::span<const float> samples, Language language, bool itn, std::string* text,
                  std::string* error);

 private:
  std::unique_ptr<WorkerSession> session_;
};

// Qwen3-ASR: also while people speak.
class RemoteQwenRecognizer {
 public:
  RemoteQwenRecognizer();
  ~RemoteQwenRecognizer();
  bool load(const QwenFiles& files, int threads, std::string* error);
  bool loaded() const { return session_ != nullptr; }
  bool transcribe(std::span<const float> samples, Language language, std::string* text,
                  std::string* error);
  // Each step takes the whole recording so far.
  void start(Language language);
  bool partial(std::span<const float> samples, std::string* text, std::string* error);
  bool finish(std::span<const float> samples, std::string* text, std::string* error);

 private:
  std::unique_ptr<WorkerSession> session_;
};

}  // namespace mivora::voice
