// The requests, and how a dictation begins and ends.

#include "service/voice/voice_service.h"

#include <utility>

#include "engine/config/config.h"
#include "service/session_manager.h"
#include "service/voice/plugin_backends.h"
#include "service/voice/remote.h"

namespace mivora {

namespace {

VoiceLook look_of(const Config& config) {
  VoiceLook look{config.ui_language, std::nullopt, config.font_face};
  // Leaves the palette unset, as it also is when neither the chosen theme nor "aqua" is found.
  if (config.theme_follow_system) return look;
  const auto& schemes = config.color_schemes;
  auto scheme = schemes.find(config.theme);
  if (scheme == schemes.end()) scheme = schemes.find("aqua");
  if (scheme == schemes.end()) return look;
  const SchemeColors& colors = scheme->second;
  // Keeps the low 24 bits, so 0xFF336699 becomes 0x336699; a negative int works too, as the
  // conversion to unsigned wraps.
  const auto color = [](int value) { return static_cast<uint32_t>(value) & 0xFFFFFF; };
  look.palette = {color(colors.back_color),
                  color(colors.border_color),
                  color(colors.candidate_text_color),
                  color(colors.comment_text_color),
                  color(colors.hilited_candidate_back_color),
                  color(colors.hilited_candidate_text_color)};
  return look;
}

}  // namespace

VoiceService::VoiceService(std::unique_ptr<VoiceUi> ui, std::unique_ptr<VoiceInput> input,
                           std::unique_ptr<VoiceBackend> builtin)
    : ui_(std::move(ui)), input_(std::move(input)), builtin_(std::move(builtin)) {}

// A dictation keeps a bare pointer to one of these backends, so the host should change only while
// no plugin dictation is under way.
void VoiceService::set_plugin_host(plugin::Host* host) {
  host_ = host;
  plugin_final_ = host ? std::make_unique<PluginFinalBackend>(*host) : nullptr;
  plugin_stream_ = host ? std::make_unique<PluginStreamBackend>(*host) : nullptr;
}

void VoiceService::start(Sessions sessions, std::shared_ptr<const Config> config) {
  sessions_ = std::move(sessions);
  {
    std::lock_guard lock(mutex_);
    // Comes before update_config(), whose task would be thrown away while stopping_ is set.
    stopping_ = false;
  }
  update_config(std::move(config));
  ui_->start([this] {
    // Session 0 means that no dictation is under way, and then there is nothing to toggle.
    if (const uint32_t session = active_session()) toggle(session);
  });
  thread_ = std::thread([this] { run(); });
}

void VoiceService::stop() {
  if (!thread_.joinable()) return;
  Dropped dropped;
  {
    std::lock_guard lock(mutex_);
    // Dropping and stopping happen under one lock, so no task can be posted between them. The stop
    // that let_go() posts is ignored from here on; run() stops the recorder itself as it leaves.
    dropped = drop_locked();
    stopping_ = true;
  }
  let_go(dropped);
  wake_.notify_all();
  thread_.join();
  std::deque<std::function<void()>> left;  // ends without the lock
  {
    std::lock_guard lock(mutex_);
    left.swap(queue_);
  }
  // Only after the join, because the service's thread uses the display until it ends.
  ui_->stop();
}

void VoiceService::update_config(std::shared_ptr<const Config> config) {
  if (!config) return;
  ui_->set_look(look_of(*config));
  std::lock_guard lock(mutex_);
  config_ = std::move(config);
  // Prepared on the service's thread, so the caller doesn't wait for the audio source.
  if (config_->voice_enable) post_locked([this] { input_->prepare(); });
}

// Requests

void VoiceService::toggle(uint32_t session) {
  uint64_t finished = 0;
  Dropped dropped;
  std::shared_ptr<const Config> config;
  {
    std::lock_guard lock(mutex_);
    // A second press while the text is being worked out is ignored, so it doesn't throw the
    // recording away.
    if (now_.session == session && now_.state == VoiceState::recognizing) return;
    // Three cases: this session is listening, so its recording ends; another session's dictation
    // or a text not yet fetched is dropped and a new one begins; or all is idle and a new one
    // begins.
    if (now_.session == session && finish_locked("user")) {
      finished = serial_;
    } else if (now_.state != VoiceState::idle) {
      dropped = drop_locked();
      ui_->hide();
    }
    config = config_;
  }
  // Done without mutex_, as halt() takes recorder_mutex_, which comes first in the order of locks.
  if (finished != 0) return halt(finished);
  let_go(dropped);

  // Built aside, since admit() calls the plugin host and the sessions, which should not happen
  // under the lock.
  Dictation next;
  if (!admit(session, config.get(), &next)) return;
  next.state = VoiceState::listening;
  next.session = session;
  next.started = Clock::now();
  std::lock_guard lock(mutex_);
  now_ = std::move(next);
  // Callbacks and tasks carry the serial they were made for, so those of earlier dictations no
  // longer match.
  ++serial_;
  ui_->hide();
  voice::remote::abort_requests();
  post_locked([this, serial = serial_] { begin_recording(serial); });
}

// Whether a dictation may begin; if not, people are told why. A hold that was taken is
// released.
bool VoiceService::admit(uint32_t session, const Config* config, Dictation* dictation) {
  const auto refuse = [&](VoiceUi::Message message) {
    // The hold is 0 until admit_plugin() has taken one, so early refusals release nothing.
    if (dictation->hold != 0) host_->release(dictation->hold);
    ui_->show_message(message);
    return false;
  };
  if (!config || !config->voice_enable) return refuse(VoiceUi::Message::disabled);
  if (!sessions_.capabilities || (sessions_.capabilities(session) & kClientVoice) == 0) {
    return refuse(VoiceUi::Message::restartProgram);
  }
  // A selected plugin replaces the built-in backend; if it can't serve, the dictation is refused
  // and not handed to the other one.
  if (host_ && host_->selected(plugin::Capability::voice)) {
    if (!admit_plugin(session, *config, dictation)) return false;
  } else {
    if (const auto message = builtin_->refuse(*config)) return refuse(*message);
    dictation->backend = builtin_.get();
  }
  if (sessions_.refused) {
    if (const auto message = sessions_.refused()) return refuse(*message);
  }
  // Capture comes last, so that no refusal has to undo it. If it fails, the hold is given back and
  // no message is shown.
  if (sessions_.capture && sessions_.capture(session, true)) return true;
  if (dictation->hold != 0) host_->release(dictation->hold);
  return false;
}

bool VoiceService::admit_plugin(uint32_t session, const Config& config, Dictation* dictation) {
  const auto refuse = [&](VoiceUi::Message message) {
    if (dictation->hold != 0) host_->release(dictation->hold);
    ui_->show_message(message);
    return false;
  };
  // Asked before the plugin is held, so a session that doesn't allow plugins never gets as far as
  // one.
  if (!sessions_.plugin_allowed || !sessions_.plugin_allowed(session)) {
    return refuse(VoiceUi::Message::pluginPrivate);
  }
  dictation->hold = host_->hold(&dictation->manifest);
  if (dictation->hold == 0) return refuse(VoiceUi::Message::pluginNotReady);
  const plugin::VoiceOptions& options = dictation->manifest.voice;
  if (!plugin::voice_language_for(options, config.voice_language)) {
    return refuse(VoiceUi::Message::pluginLanguage);
  }
  dictation->streaming = options.mode == plugin::VoiceMode::stream;
  // The mode in the manifest decides: a streaming plugin also shows partial texts during the
  // recording.
  dictation->backend = dictation->streaming ? plugin_stream_.get() : plugin_final_.get();
  return true;
}

void VoiceService::finish(uint32_t session) {
  uint64_t serial = 0;
  {
    std::lock_guard lock(mutex_);
    // False for another session or one that is no longer listening, so a second call does nothing.
    if (now_.session != session || !finish_locked("user")) return;
    serial = serial_;
  }
  halt(serial);
}

void VoiceService::cancel(uint32_t session) {
  Dropped dropped;
  {
    std::lock_guard lock(mutex_);
    if (now_.state == VoiceState::idle || now_.session != session) return;
    dropped = drop_locked();
    ui_->hide();
  }
  let_go(dropped);
}

// Moving to another session cancels the dictation of the old one; focus returning to the same
// session leaves it running.
void VoiceService::focus_in(uint32_t session) {
  const uint32_t active = active_session();
  if (active != 0 && active != session) cancel(active);
}

VoiceState VoiceService::state(uint32_t session) const {
  std::lock_guard lock(mutex_);
  return now_.session == session ? now_.state : VoiceState::idle;
}

uint32_t VoiceService::active_session() const {
  std::lock_guard lock(mutex_);
  return now_.session;
}

// Hands a finished text out once: the dictation is dropped with it, and the next call finds the
// session idle. In every other state the text stays empty.
VoiceState VoiceService::take_status(uint32_t session, std::string* text) {
  text->clear();
  Dropped dropped;
  {
    std::lock_guard lock(mutex_);
    if (now_.session != session) return VoiceState::idle;
    if (now_.state != VoiceState::done) return now_.state;
    dropped = drop_locked();
  }
  *text = std::move(dropped.dictation.text);
  // Only a recording ended by a pause is reported as doneCommit, and only to a client with the
  // flag for it; one ended by the user or the time limit gives done.
  const bool commits = dropped.dictation.reason == "pause" && sessions_.capabilities &&
                       (sessions_.capabilities(session) & kClientHandlesVoiceKey) != 0;
  let_go(dropped);
  return commits ? VoiceState::doneCommit : VoiceState::done;
}

// Beginnings and ends

bool VoiceService::is_current(uint64_t serial, VoiceState state) const {
  // Call with mutex_ held; both values may change as soon as it is released.
  return serial == serial_ && now_.state == state;
}

// Copies what a backend needs, so that it can work without mutex_ while the config or the
// dictation changes.
VoiceSession VoiceService::session_locked() const {
  VoiceSession session;
  session.serial = serial_;
  session.config = config_;
  session.language = config_ ? config_->voice_language : "auto";
  session.itn = !config_ || config_->itn;
  session.reason = now_.reason;
  session.hold = now_.hold;
  session.manifest = now_.manifest;
  if (now_.hold != 0) {
    // The plugin's own name for the language; if it has none, "auto" is used.
    session.language =
        plugin::voice_language_for(now_.manifest.voice, session.language).value_or("auto");
  }
  return session;
}

// The recording is over; whoever calls halts the recorder afterwards.
bool VoiceService::finish_locked(const char* reason) {
  // The user, a pause and the time limit may all try to end the same recording. The first one
  // changes the state, and the others get false.
  if (now_.state != VoiceState::listening) return false;
  now_.state = VoiceState::recognizing;
  now_.reason = reason;
  if (now_.hold == 0) {
    ui_->show_recognizing();
  } else {
    now_.shown_seconds = 0;
    ui_->show_waiting(now_.manifest.name, 0, now_.partial_shown);
  }
  post_locked([this, serial = serial_] { finish_recording(serial); });
  return true;
}

VoiceService::Dropped VoiceService::drop_locked() {
  // Returns the serial the dictation had, and the next line makes it stale. If it was 7, let_go()
  // works with 7 while serial_ is 8, and late answers for 7 are ignored.
  Dropped dropped{std::exchange(now_, {}), serial_};
  ++serial_;
  return dropped;
}

// Gives back what a dropped dictation held. Call it without mutex_, which post() takes, and on
// which callbacks may be waiting.
void VoiceService::let_go(const Dropped& dropped) {
  const Dictation& ended = dropped.dictation;
  // An empty Dropped, as look_after() passes when nothing has expired, ends here.
  if (ended.session == 0) return;
  if (ended.backend) ended.backend->cancel(dropped.serial);
  if (ended.hold != 0 && host_) host_->release(ended.hold);
  halt(dropped.serial);
  if (sessions_.capture) sessions_.capture(ended.session, false);
  // stop() waits for the recorder's thread, so it is left to the service's own. The serial is
  // compared again then, because a newer recording may have begun by that time.
  post([this, serial = dropped.serial] {
    if (recording_serial_ == serial && input_->recording()) input_->stop(nullptr);
  });
}

void VoiceService::end_with(uint64_t serial, std::optional<VoiceUi::Message> message) {
  Dropped dropped;
  {
    std::lock_guard lock(mutex_);
    // Makes repeated or late endings harmless: after the first one the serial no longer matches.
    if (serial != serial_ || now_.state == VoiceState::idle) return;
    dropped = drop_locked();
    if (message) {
      ui_->show_message(*message);
    } else {
      ui_->hide();
    }
  }
  let_go(dropped);
}

// The serial keeps a late call from ending the next recording.
void VoiceService::halt(uint64_t serial) {
  std::lock_guard lock(recorder_mutex_);
  if (recording_serial_ == serial) input_->halt();
}

std::string VoiceService::tidy(std::string text, uint32_t session) const {
  return tidy_voice_text(
      std::move(text), sessions_.punctuation ? sessions_.punctuation(session) : VoicePunctuation());
}

void VoiceService::post(std::function<void()> task) {
  std::lock_guard lock(mutex_);
  post_locked(std::move(task));
}

// Call with mutex_ held, so that a change of state and the task that follows from it appear
// together.
void VoiceService::post_locked(std::function<void()> task) {
  if (stopping_) return;  // a plugin or worker that answers late
  queue_.push_back(std::move(task));
  wake_.notify_all();
}

}  // namespace mivora
