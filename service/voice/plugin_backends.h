#pragma once

// Recognition by a voice plugin: one that is given the finished recording, and one that
// hears it while people speak.

#include <map>
#include <mutex>

#include "service/voice/voice_backend.h"

namespace mivora {

// What people are told when the plugin host gives up for that reason; nothing when
// Kolva itself is ending.
std::optional<VoiceUi::Message> message_of(plugin::Cause cause);
VoiceOutcome outcome_of(const plugin::VoiceResult& result);

class PluginFinalBackend : public VoiceBackend {
 public:
  explicit PluginFinalBackend(plugin::Host& host) : host_(host) {}
  void finish(const VoiceSession& session, std::vector<float> samples,
              const VoiceDeadline& deadline, Done done) override;
  void cancel(uint64_t serial) override;

 private:
  struct Job {
    uint64_t token = 0;  // 0 until the host has taken it
    bool cancelled = false;
  };
  plugin::Host& host_;
  std::mutex mutex_;
  std::map<uint64_t, Job> jobs_;  // by serial, until they are answered
};

class PluginStreamBackend : public VoiceBackend {
 public:
  explicit PluginStreamBackend(plugin::Host& host) : host_(host) {}
  bool live() override { return true; }
  void open(const VoiceSession& session, std::chrono::steady_clock::time_point load_by,
            Done done) override;
  void audio(uint64_t serial, const float* samples, size_t count, bool speech) override;
  std::optional<std::string> partial(uint64_t serial) override;
  void finish(const VoiceSession& session, std::vector<float> samples,
              const VoiceDeadline& deadline, Done done) override;
  void cancel(uint64_t serial) override;

 private:
  struct Stream {
    uint64_t serial = 0;
    uint64_t token = 0;
    bool open = false;  // takes sound
    bool cancelled = false;
    bool speech = false;
    std::vector<float> buffer;
  };
  plugin::Host& host_;
  std::mutex mutex_;
  Stream stream_;
};

}  // namespace mivora
