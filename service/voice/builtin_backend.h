#pragma once

#include "service/voice/recognizers.h"
#include "service/voice/voice_backend.h"

namespace mivora {

// Recognition with the speech model that the user has installed. It stays loaded for ten
// minutes after its last use. On the voice service's thread.
class BuiltinBackend : public VoiceBackend {
 public:
  std::optional<VoiceUi::Message> refuse(const Config& config) override;  // any thread
  void start(const VoiceSession& session) override;
  bool streams(const VoiceSession& session) override;
  bool step(const VoiceSession& session, const std::vector<float>& samples,
            std::string* text) override;
  void finish(const VoiceSession& session, std::vector<float> samples,
              const VoiceDeadline& deadline, Done done) override;
  bool idle(std::chrono::steady_clock::time_point now, bool may) override;
  void forget_lost_recognizer() override;

 private:
  bool ensure_recognizer(const Config& config, std::string* error);
  void unload();

  std::unique_ptr<voice::RemoteSpeechRecognizer> sense_;
  std::unique_ptr<voice::RemoteQwenRecognizer> qwen_;  // at most one of the two
  std::string loaded_;                                 // the model file
  std::chrono::steady_clock::time_point last_used_;
  uint64_t started_session_ = 0;  // whose text is followed while it is spoken
};

}  // namespace mivora
