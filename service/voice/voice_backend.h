#pragma once

// Who turns a recording into text: our own models or a plugin. One dictation after the
// other; its `serial` names it. Outcomes may come from any thread.

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/config/config.h"
#include "service/plugins/host.h"
#include "service/voice/voice_ui.h"

namespace mivora {

// One dictation as the backends see it.
struct VoiceSession {
  uint64_t serial = 0;
  std::shared_ptr<const Config> config;
  std::string language;
  bool itn = true;
  std::string reason = "user";  // why the recording ended: or "pause", "max"
  uint64_t hold = 0;            // of the plugin; 0 for our own models
  plugin::VoiceManifest manifest;
};

// With neither, the dictation ends without a word.
struct VoiceOutcome {
  std::optional<std::string> text;
  std::optional<VoiceUi::Message> message;
};

struct VoiceDeadline {
  std::chrono::steady_clock::time_point start;
  std::chrono::steady_clock::time_point load;  // by when the plugin must be ready
  int64_t budget_ms = 0;
};

class VoiceBackend {
 public:
  using Done = std::function<void(VoiceOutcome)>;

  virtual ~VoiceBackend() = default;
  // On the service's thread.
  virtual std::optional<VoiceUi::Message> refuse(const Config&) { return std::nullopt; }
  virtual void start(const VoiceSession&) {}
  virtual bool streams(const VoiceSession&) { return false; }
  virtual bool step(const VoiceSession&, const std::vector<float>&, std::string*) { return false; }
  virtual void finish(const VoiceSession& session, std::vector<float> samples,
                      const VoiceDeadline& deadline, Done done) = 0;
  // Now and then. True while it holds what it would give up when it isn't used; `may`
  // it do so now?
  virtual bool idle(std::chrono::steady_clock::time_point, bool /*may*/) { return false; }
  virtual void forget_lost_recognizer() {}
  // Hears the sound as it is recorded.
  virtual bool live() { return false; }
  virtual void open(const VoiceSession&, std::chrono::steady_clock::time_point, Done) {}
  virtual std::optional<std::string> partial(uint64_t) { return std::nullopt; }
  // On the recorder's thread.
  virtual void audio(uint64_t, const float*, size_t, bool) {}
  // Any thread.
  virtual void cancel(uint64_t) {}
};

}  // namespace mivora
