/*
 * Joins the voice service to the input sessions: it forwards the core's calls to the service and
 * answers the service's questions about capture, capabilities, punctuation and passwords. Those
 * questions may come from another thread, so capture changes are passed to the main thread, and
 * punctuation is copied beforehand into a map under a lock. toggle(), finish() and take_status()
 * also look for password entry and cancel a dictation that meets it. sessions_ is null unless the
 * feature is started, and the calls that need it then do nothing.
 */
#include "service/voice/feature.h"

#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "platform/main_queue.h"
#include "service/session_manager.h"
#include "service/voice/builtin_backend.h"
#include "service/voice/remote.h"
#include "service/voice/voice_key_reader.h"
#include "service/voice/voice_recorder.h"
#include "service/voice/voice_service.h"

namespace mivora {
namespace {

class Feature : public kvb::VoiceFeature {
 public:
  explicit Feature(const VoiceEnvironment& environment)
      : secure_input_(environment.secure_input),
        service_(environment.make_ui(),
                 std::make_unique<voice::RecorderInput>(environment.microphone),
                 std::make_unique<BuiltinBackend>()) {}
  ~Feature() override { stop(); }

  void start(SessionManager& sessions, std::shared_ptr<const Config> config,
             plugin::Host* host) override {
    if (sessions_) return;
    sessions_ = &sessions;
    // The pointer inside doesn't own the feature. stop() drops self_, so tasks queued before then
    // find their weak pointer expired, even if the feature has been started again since.
    self_ = std::make_shared<Feature*>(this);
    voice::remote::resume();
    service_.set_plugin_host(host);
    service_.start(
        {
            .capture = [this](uint32_t session, bool on) { return capture(session, on); },
            .capabilities =
                [&sessions](uint32_t session) { return sessions.client_capabilities(session); },
            .punctuation = [this](uint32_t session) { return punctuation(session); },
            .refused = [this]() -> std::optional<VoiceUi::Message> {
              if (secure()) return VoiceUi::Message::secureInput;
              return std::nullopt;
            },
            .plugin_allowed =
                [&sessions](uint32_t session) { return sessions.voice_plugin_allowed(session); },
        },
        VoiceKeyReader::service_config(std::move(config)));
  }

  void stop() override {
    if (!sessions_) return;
    service_.cancel(service_.active_session());
    voice::remote::shutdown();
    service_.stop();
    self_.reset();
    // A release that another thread has queued is dropped once self_ is gone, so the remaining
    // captures are released here. The set is emptied first: nothing called from the loop can
    // change what it walks through.
    for (const uint32_t session : std::exchange(captured_, {})) {
      sessions_->set_voice_capture(session, false);
    }
    // Comes last, because the loop above and any capture change made while the service stops still
    // need the sessions.
    sessions_ = nullptr;
  }

  void update_config(std::shared_ptr<const Config> config) override {
    service_.update_config(VoiceKeyReader::service_config(std::move(config)));
  }

  void toggle(uint32_t session) override {
    // When a password ends the dictation, the toggle is used up; passing it on could start a new
    // one at once.
    if (!sessions_ || ended_by_password(session)) return;
    // Before the service is told, so that the marks are there when its thread asks for them.
    remember_punctuation(session);
    service_.toggle(session);
    watch_passwords();
  }
  void finish(uint32_t session) override {
    if (sessions_ && !ended_by_password(session)) service_.finish(session);
  }
  void cancel(uint32_t session) override {
    if (sessions_) service_.cancel(session);
  }
  uint32_t state(uint32_t session) override {
    if (!sessions_) return 0;
    const VoiceState state = service_.state(session);
    // Asking for the state also refreshes the marks, so a switch of punctuation during a dictation
    // is noticed.
    if (state != VoiceState::idle) remember_punctuation(session);
    return static_cast<uint32_t>(state);
  }
  void focus_in(uint32_t session) override {
    if (sessions_) service_.focus_in(session);
  }
  void focus_out(uint32_t session) override { cancel(session); }
  void session_ended(uint32_t session) override {
    cancel(session);
    // Otherwise stop() would later release the capture of a session that has ended.
    captured_.erase(session);
    std::lock_guard lock(punctuation_mutex_);
    punctuation_.erase(session);
  }
  uint32_t take_status(uint32_t session, std::string* text) override {
    text->clear();
    if (!sessions_) return 0;
    // Checked before the status is taken, so that the answer already reflects the cancelled
    // dictation.
    if (secure()) end_for_password();
    return static_cast<uint32_t>(service_.take_status(session, text));
  }
  void set_anchor(double x, double y, double width, double height, int32_t level) override {
    service_.ui().set_anchor(x, y, width, height, level);
  }
  std::unique_ptr<kvb::VoiceKeys> make_keys() override {
    return std::make_unique<VoiceKeyReader>();
  }

 private:
  // Without a function to ask, no password is ever reported.
  bool secure() const { return secure_input_ && secure_input_(); }

  void end_for_password() {
    const uint32_t active = service_.active_session();
    if (active == 0) return;
    service_.cancel(active);
    service_.ui().show_message(VoiceUi::Message::secureInput);
  }
  bool ended_by_password(uint32_t session) {
    // In any state but listening, the caller's own request goes ahead. The password check comes
    // last, as it is needed only for a session that listens.
    if (service_.state(session) != VoiceState::listening || !secure()) return false;
    end_for_password();
    return true;
  }
  // As long as a dictation goes on.
  void watch_passwords() {
    constexpr std::chrono::milliseconds kInterval(100);
    if (service_.active_session() == 0 || std::exchange(watching_, true)) return;
    kolva::platform::main_queue().post_after(kInterval, [weak = std::weak_ptr(self_)] {
      const auto self = weak.lock();
      if (!self) return;
      Feature& feature = **self;
      feature.watching_ = false;
      if (feature.secure()) feature.end_for_password();
      feature.watch_passwords();
    });
  }

  // Sessions change on the main thread only. Elsewhere the answer is always yes.
  bool capture(uint32_t session, bool on) {
    kolva::platform::MainQueue& main = kolva::platform::main_queue();
    // On the main thread the caller gets the real result. From another thread the change is queued
    // and its result is lost, so a refused capture isn't noticed there.
    if (main.is_main()) return set_capture(session, on);
    main.post([weak = std::weak_ptr(self_), session, on] {
      const auto self = weak.lock();
      // It may have begun to dictate again.
      if (!self || (!on && (*self)->service_.state(session) != VoiceState::idle)) return;
      (*self)->set_capture(session, on);
    });
    return true;
  }
  bool set_capture(uint32_t session, bool on) {
    const bool done = sessions_ && sessions_->set_voice_capture(session, on);
    // A capture is noted only when it succeeded, but a release forgets the session whatever the
    // result, so stop() doesn't release it again.
    if (on && done) captured_.insert(session);
    if (!on) captured_.erase(session);
    return done;
  }

  // Read here, so that the service's thread never waits for a session.
  void remember_punctuation(uint32_t session) {
    VoicePunctuation marks;
    // If the status can't be read, the marks keep their defaults and still get the table.
    const StatusResult status = sessions_->get_ime_status(session);
    if (status.status == IPCStatus::ok) {
      marks.chinese = (status.ime_status.flags & kStatusChinesePunct) != 0;
      marks.full_shape = (status.ime_status.flags & kStatusFullShape) != 0;
    }
    marks.table = sessions_->punctuation_table();
    // Taken after the sessions have been asked, so the service's thread waits for no more than the
    // store into the map.
    std::lock_guard lock(punctuation_mutex_);
    punctuation_[session] = std::move(marks);
  }
  VoicePunctuation punctuation(uint32_t session) {
    std::lock_guard lock(punctuation_mutex_);
    const auto known = punctuation_.find(session);
    // A copy, as the main thread may replace the entry once the lock is released.
    return known == punctuation_.end() ? VoicePunctuation() : known->second;
  }

  const std::function<bool()> secure_input_;
  SessionManager* sessions_ = nullptr;  // while it is started
  std::shared_ptr<Feature*> self_;      // the same; queued tasks hold it weakly
  std::set<uint32_t> captured_;
  bool watching_ = false;
  std::mutex punctuation_mutex_;
  std::map<uint32_t, VoicePunctuation> punctuation_;
  // Declared last and so destroyed first: the members that its callbacks use outlive it.
  VoiceService service_;
};

}  // namespace

std::unique_ptr<kvb::VoiceFeature> make_voice_feature(const VoiceEnvironment& environment) {
  return std::make_unique<Feature>(environment);
}

}  // namespace mivora
