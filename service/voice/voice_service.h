#pragma once

// One dictation at a time, from the key to the text that waits for its session.
//
// Requests may come from any thread and return at once: the recorder is opened and the
// speech is recognised on the service's own thread. Every step carries the serial of
// the dictation that it is for, and does nothing once that has gone.
//
// Locks: the recorder is never called with mutex_ held, since its callbacks want it.

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "service/voice/voice_backend.h"
#include "service/voice/voice_input.h"
#include "service/voice/voice_text.h"
#include "service/voice/voice_ui.h"

namespace mivora {

enum class VoiceState : uint32_t {
  idle = 0,
  listening = 1,
  recognizing = 2,
  done = 3,
  doneCommit = 4,  // the client inserts the text at once
};

class VoiceService {
 public:
  // How the service reaches the input sessions.
  struct Sessions {
    std::function<bool(uint32_t session, bool on)> capture;  // false: the session is gone
    std::function<uint64_t(uint32_t session)> capabilities;
    std::function<VoicePunctuation(uint32_t session)> punctuation;
    std::function<std::optional<VoiceUi::Message>()> refused;
    std::function<bool(uint32_t session)> plugin_allowed;
  };

  VoiceService(std::unique_ptr<VoiceUi> ui, std::unique_ptr<VoiceInput> input,
               std::unique_ptr<VoiceBackend> builtin);
  ~VoiceService() { stop(); }

  void set_plugin_host(plugin::Host* host);  // before start()
  void start(Sessions sessions, std::shared_ptr<const Config> config);
  void stop();
  void update_config(std::shared_ptr<const Config> config);

  void toggle(uint32_t session);
  void finish(uint32_t session);
  void cancel(uint32_t session);
  void focus_in(uint32_t session);  // ends the dictation of any other

  VoiceState state(uint32_t session) const;
  // Hands the text over, once.
  VoiceState take_status(uint32_t session, std::string* text);
  uint32_t active_session() const;  // 0 for none

  VoiceUi& ui() { return *ui_; }

 private:
  using Clock = std::chrono::steady_clock;
  using Time = Clock::time_point;

  struct Dictation {
    VoiceState state = VoiceState::idle;
    uint32_t session = 0;
    VoiceBackend* backend = nullptr;
    uint64_t hold = 0;
    plugin::VoiceManifest manifest;
    std::string reason = "user";
    Time started;
    bool streaming = false;      // a plugin hears the sound while it is recorded
    bool partial_shown = false;  // and its text is to be seen
    Time recognizing_since;
    Time plugin_deadline = Time::max();
    int32_t shown_seconds = -1;
    std::string text;
    Time done;
  };
  // A dictation that has ended, and what must be told of it without the lock.
  struct Dropped {
    Dictation dictation;
    uint64_t serial = 0;
  };
  struct LevelWatch;

  bool admit(uint32_t session, const Config* config, Dictation* dictation);
  bool admit_plugin(uint32_t session, const Config& config, Dictation* dictation);
  void post(std::function<void()> task);
  void post_locked(std::function<void()> task);
  bool is_current(uint64_t serial, VoiceState state) const;  // with mutex_ held
  VoiceSession session_locked() const;
  bool finish_locked(const char* reason);
  Dropped drop_locked();
  void let_go(const Dropped& dropped);
  void end_with(uint64_t serial, std::optional<VoiceUi::Message> message);

  void begin_recording(uint64_t serial);
  VoiceListener listener(uint64_t serial, const VoiceSession& session, VoiceBackend* backend);
  void heard_level(uint64_t serial, LevelWatch& watch, float level, bool speech);
  void recording_failed(uint64_t serial, VoiceListener::Error error);
  void halt(uint64_t serial);
  void stream_step(uint64_t serial);
  void finish_recording(uint64_t serial);
  void complete(uint64_t serial, VoiceOutcome outcome);
  std::string tidy(std::string text, uint32_t session) const;

  void run();
  void look_after();
  void watch_plugin();
  void show_plugin_partial(uint64_t serial);

  const std::unique_ptr<VoiceUi> ui_;
  const std::unique_ptr<VoiceInput> input_;
  const std::unique_ptr<VoiceBackend> builtin_;
  std::unique_ptr<VoiceBackend> plugin_final_;
  std::unique_ptr<VoiceBackend> plugin_stream_;
  plugin::Host* host_ = nullptr;
  Sessions sessions_;

  mutable std::mutex mutex_;
  std::condition_variable wake_;
  Dictation now_;
  uint64_t serial_ = 0;  // grows with each dictation and each end of one
  std::shared_ptr<const Config> config_;
  std::deque<std::function<void()>> queue_;
  bool stopping_ = false;

  std::mutex recorder_mutex_;      // taken before mutex_, if both
  uint64_t recording_serial_ = 0;  // of what the recorder records
  std::atomic<bool> step_pending_{false};
  bool builtin_rests_ = false;  // loaded, though nobody may need it; the service's thread
  std::thread thread_;
};

}  // namespace mivora
