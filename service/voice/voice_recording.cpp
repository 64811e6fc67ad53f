// The service's own thread: from the first sound to the recognised text.

#include <algorithm>
#include <utility>

#include "engine/config/config.h"
#include "protocols/speech_frame.h"
#include "service/voice/plugin_backends.h"
#include "service/voice/remote.h"
#include "service/voice/voice_service.h"

namespace mivora {

using std::chrono::duration_cast;
using std::chrono::milliseconds;
using std::chrono::seconds;

// What the sound of one recording has brought so far. The recorder's thread alone uses it.
struct VoiceService::LevelWatch {
  bool streams = false;
  milliseconds pause{0};  // that ends the recording; 0 for none
  Time started = Clock::now();
  // The default value means that nobody has spoken yet, which heard_level() tests for.
  Time last_speech;
  bool speech_heard = false;
  bool ended = false;
  int windows = 0;
  // The value of windows when the last step was posted; the difference spaces the steps.
  int windows_at_step = 0;
};

// Runs as a posted task on the service's thread. The dictation may have been finished or dropped
// while the task waited, hence the check of serial and state first.
void VoiceService::begin_recording(uint64_t serial) {
  VoiceSession session;
  VoiceBackend* backend = nullptr;
  Time load_by;
  {
    std::lock_guard lock(mutex_);
    if (!is_current(serial, VoiceState::listening)) return;
    voice::remote::begin_recording();
    session = session_locked();
    backend = now_.backend;
    load_by = now_.started + milliseconds(now_.manifest.voice.load_timeout_ms);
  }
  // Joins what is left of an earlier recording before recorder_mutex_ is taken below, because one
  // of its callbacks may be waiting for that mutex in halt().
  input_->stop(nullptr);
  if (!input_->has_detector(*session.config)) return end_with(serial, VoiceUi::Message::noModel);
  // A plugin may shorten the limit but not extend it: 120 s in the config and 60 s in the manifest
  // give 60 s.
  const int most = session.hold == 0
                       ? session.config->max_seconds
                       : std::min(session.config->max_seconds, session.manifest.voice.max_seconds);
  VoiceListener callbacks = listener(serial, session, backend);
  // A live backend is opened before the recorder starts, so that it is ready when on_window brings
  // the first sound.
  if (backend->live()) {
    backend->open(session, load_by, [this, serial](VoiceOutcome outcome) {
      // The answer may come on another thread; posting it makes complete() run on the service's
      // thread.
      post([=, this] { complete(serial, outcome); });
    });
  }
  // stream_step() returns without clearing the flag when its dictation is over, which would
  // otherwise block every step of this one.
  step_pending_ = false;
  {
    // Serial and start are one step for halt(). If the dictation ended before this lock, halt()
    // finds another serial and does nothing, but still_wanted then says no and start() records
    // nothing. If it ends later, halt() reaches the running recorder.
    std::lock_guard lock(recorder_mutex_);
    recording_serial_ = serial;
    input_->start(most, std::move(callbacks));
  }
  // Loaded after the start so that the first words aren't lost meanwhile: the recorder keeps the
  // sound and catches up once the detector is set.
  if (!input_->load_detector(*session.config, nullptr)) {
    return end_with(serial, VoiceUi::Message::microphoneFailed);
  }
  backend->start(session);
}

VoiceListener VoiceService::listener(uint64_t serial, const VoiceSession& session,
                                     VoiceBackend* backend) {
  // Shared, because the callback that holds it is a copyable function and all copies must count in
  // the same place.
  const auto watch = std::make_shared<LevelWatch>();
  watch->streams = backend->streams(session);
  // With a key that is held down, letting go ends the recording, so the pause stays 0 and silence
  // doesn't count.
  if (session.config->key_mode != "hold") watch->pause = milliseconds(session.config->auto_stop_ms);

  VoiceListener listener;
  listener.on_level = [this, serial, watch](float level, bool speech) {
    heard_level(serial, *watch, level, speech);
  };
  listener.on_error = [this, serial](VoiceListener::Error error) {
    recording_failed(serial, error);
  };
  // Needs no halt(), as the recorder has already ended by itself when it reports this.
  listener.on_full = [this, serial] {
    std::lock_guard lock(mutex_);
    if (serial == serial_) finish_locked("max");
  };
  listener.still_wanted = [this, serial] {
    std::lock_guard lock(mutex_);
    return is_current(serial, VoiceState::listening);
  };
  // The listening display waits for the device to be open, and is left out if the dictation ended
  // before that.
  listener.on_open = [this, serial] {
    std::lock_guard lock(mutex_);
    if (is_current(serial, VoiceState::listening)) ui_->show_listening(now_.manifest.name);
  };
  if (backend->live()) {
    listener.on_window = [serial, backend](const float* samples, size_t count, bool speech) {
      backend->audio(serial, samples, count, speech);
    };
  }
  return listener;
}

// Called for each window while the recorder holds its data_mutex, so it must not ask for a
// snapshot; heavy work is posted instead.
void VoiceService::heard_level(uint64_t serial, LevelWatch& watch, float level, bool speech) {
  constexpr int kWindowsBetweenSteps = 15;  // about half a second
  constexpr milliseconds kFirstWords(5000);
  ui_->add_level(level, speech);
  watch.speech_heard |= speech;
  ++watch.windows;
  // The exchange comes last so that the flag is taken only if a step is really due. While one step
  // is queued or running, no other is posted, and the service's queue can't fill up with them.
  if (watch.speech_heard && watch.streams &&
      watch.windows - watch.windows_at_step >= kWindowsBetweenSteps &&
      !step_pending_.exchange(true)) {
    watch.windows_at_step = watch.windows;
    post([this, serial] { stream_step(serial); });
  }
  if (watch.pause.count() == 0 || watch.ended) return;
  const Time now = Clock::now();
  if (speech) {
    watch.last_speech = now;
    return;
  }
  // Before the first word people get at least five seconds. With a pause of 1500 ms, a silent
  // start ends after 5000 ms, but silence after speech ends it after 1500 ms.
  const bool pause = watch.last_speech == Time()
                         ? now - watch.started >= std::max(kFirstWords, watch.pause)
                         : now - watch.last_speech >= watch.pause;
  if (!pause) return;
  // Set before the attempt, so later windows don't try to end the dictation again.
  watch.ended = true;
  {
    std::lock_guard lock(mutex_);
    if (serial != serial_ || !finish_locked("pause")) return;
  }
  // mutex_ has to be free here: halt() takes recorder_mutex_, and begin_recording() holds that one
  // while still_wanted takes mutex_.
  halt(serial);
}

void VoiceService::recording_failed(uint64_t serial, VoiceListener::Error error) {
  // Asked before mutex_ is taken, since has_samples() needs the recorder's data_mutex, and
  // heard_level() takes mutex_ while that one is held.
  const bool has_samples = input_->has_samples();
  {
    std::lock_guard lock(mutex_);
    // What was said before may still become text.
    if (is_current(serial, VoiceState::done) ||
        (is_current(serial, VoiceState::recognizing) && has_samples)) {
      return;
    }
  }
  using Error = VoiceListener::Error;
  end_with(serial, error == Error::no_microphone       ? VoiceUi::Message::noMicrophone
                   : error == Error::microphone_denied ? VoiceUi::Message::microphoneDenied
                                                       : VoiceUi::Message::microphoneFailed);
}

// Recognises the whole recording so far and shows the result as a partial text. The backend works
// on copies with no lock held, so requests go on while it computes.
void VoiceService::stream_step(uint64_t serial) {
  VoiceSession session;
  VoiceBackend* backend = nullptr;
  uint32_t input_session = 0;
  {
    std::lock_guard lock(mutex_);
    if (!is_current(serial, VoiceState::listening)) return;
    session = session_locked();
    backend = now_.backend;
    input_session = now_.session;
  }
  std::string text;
  const bool has_text = backend->step(session, input_->snapshot(), &text);
  // Cleared only after the work, so the next step is posted no sooner than this one is through.
  step_pending_ = false;
  if (has_text) text = tidy(std::move(text), input_session);
  {
    std::lock_guard lock(mutex_);
    // The same dictation may have moved on to recognizing, and then a partial text would cover the
    // newer display.
    if (serial == serial_) {
      if (has_text && now_.state == VoiceState::listening) ui_->show_partial(text);
      return;
    }
  }
  builtin_->forget_lost_recognizer();
}

// Posted by finish_locked(). Takes the sound from the recorder, sets the plugin's time limits and
// passes the sound to the backend, whose answer arrives in complete().
void VoiceService::finish_recording(uint64_t serial) {
  constexpr seconds kLeastLoad(3);
  constexpr seconds kAnswerTravels(5);
  constexpr int64_t kLongestBudgetMs = 180'000;
  // Must be read before stop(), after which it is false.
  const bool was_recording = input_->recording();
  bool heard = false;
  std::vector<float> samples = input_->stop(&heard);
  const Time now = Clock::now();
  VoiceSession session;
  VoiceBackend* backend = nullptr;
  VoiceDeadline deadline{now, {}, 0};
  {
    std::lock_guard lock(mutex_);
    if (!is_current(serial, VoiceState::recognizing)) return;
    session = session_locked();
    backend = now_.backend;
    if (session.hold != 0) {
      const plugin::VoiceOptions& options = session.manifest.voice;
      // Example, with the dictation begun at 0 s and ended at 20 s, and a load timeout of 10 s:
      // load is the later of 23 s and 10 s, so 23 s. An rtf of 0.5 and a timeout of 5 s give a
      // budget of 10,000 + 5,000 ms. The plugin counts as late at 23 + 15 + 5 = 43 s.
      deadline.load =
          std::max(now + kLeastLoad, now_.started + milliseconds(options.load_timeout_ms));
      const double sound_ms = static_cast<double>(samples.size()) / voice::kSampleRate * 1000;
      deadline.budget_ms = std::min(
          static_cast<int64_t>(options.rtf * sound_ms) + options.timeout_ms, kLongestBudgetMs);
      now_.plugin_deadline = deadline.load + milliseconds(deadline.budget_ms) + kAnswerTravels;
      now_.recognizing_since = now;
    }
  }
  // The stall flag lasts until the next start, so without was_recording an old one could be taken
  // for this recording's.
  if (was_recording && input_->stalled()) {
    return end_with(serial, VoiceUi::Message::microphoneFailed);
  }
  if (!heard) return end_with(serial, VoiceUi::Message::noSpeech);
  backend->finish(session, std::move(samples), deadline, [this, serial](VoiceOutcome outcome) {
    post([=, this] { complete(serial, outcome); });
  });
  {
    std::lock_guard lock(mutex_);
    // If the serial has moved on, the dictation was dropped during the call, and the built-in
    // backend is told so.
    if (serial == serial_) return;
  }
  builtin_->forget_lost_recognizer();
}

void VoiceService::complete(uint64_t serial, VoiceOutcome outcome) {
  uint32_t session = 0;
  {
    std::lock_guard lock(mutex_);
    // A plugin that listens may fail while people still speak.
    const bool early = is_current(serial, VoiceState::listening) && now_.streaming && !outcome.text;
    if (!early && !is_current(serial, VoiceState::recognizing)) return;
    session = now_.session;
  }
  // Without a message, end_with() just hides the display.
  if (outcome.message || !outcome.text) return end_with(serial, outcome.message);
  std::string text = tidy(std::move(*outcome.text), session);
  if (text.empty()) return end_with(serial, VoiceUi::Message::noText);
  uint64_t hold = 0;
  {
    std::lock_guard lock(mutex_);
    if (!is_current(serial, VoiceState::recognizing)) return;
    // The text waits in now_ until take_status() fetches it or look_after() drops it.
    now_.state = VoiceState::done;
    now_.text = std::move(text);
    now_.done = Clock::now();
    now_.plugin_deadline = Time::max();
    // Taken out of now_ so that let_go() can't release the same hold again later.
    hold = std::exchange(now_.hold, 0);
    ui_->hide();
  }
  if (hold != 0) host_->release(hold);
}

void VoiceService::run() {
  constexpr milliseconds kRested(1000);
  constexpr milliseconds kPlugin(200);
  constexpr milliseconds kLivePlugin(100);
  for (;;) {
    std::function<void()> task;
    {
      std::unique_lock lock(mutex_);
      const auto called = [this] { return stopping_ || !queue_.empty(); };
      // Sleeps without a time limit only if there is nothing to look after; otherwise it wakes
      // regularly, fastest for a streaming plugin, whose partial texts are fetched by asking.
      if (now_.state == VoiceState::idle && !builtin_rests_) {
        wake_.wait(lock, called);
      } else {
        wake_.wait_for(lock,
                       now_.hold == 0   ? kRested
                       : now_.streaming ? kLivePlugin
                                        : kPlugin,
                       called);
      }
      // Checked before the queue, so tasks still waiting at the end are not run; stop() discards
      // them.
      if (stopping_) break;
      if (!queue_.empty()) {
        task = std::move(queue_.front());
        queue_.pop_front();
      }
    }
    // Runs without the lock, because the tasks take mutex_ themselves.
    if (task) task();
    look_after();
  }
  input_->stop(nullptr);
}

// What happens by itself: results that nobody takes, models that nobody uses, and
// plugins that don't answer.
void VoiceService::look_after() {
  constexpr seconds kResultWaits(5);
  Dropped dropped;
  bool idle = false;
  bool has_plugin = false;
  {
    std::lock_guard lock(mutex_);
    if (now_.state == VoiceState::done && Clock::now() - now_.done > kResultWaits) {
      dropped = drop_locked();
    }
    // Read after the drop above, so a result that has just expired already counts as idle.
    idle = now_.state == VoiceState::idle;
    has_plugin = now_.hold != 0;
  }
  let_go(dropped);
  builtin_rests_ = builtin_->idle(Clock::now(), idle);
  if (has_plugin) watch_plugin();
}

void VoiceService::watch_plugin() {
  uint64_t serial = 0;
  uint64_t hold = 0;
  bool listening = false;
  bool late = false;
  {
    std::lock_guard lock(mutex_);
    serial = serial_;
    hold = now_.hold;
    listening = now_.state == VoiceState::listening;
    if (now_.state == VoiceState::recognizing) {
      const Time now = Clock::now();
      // Has a use only while recognizing; complete() moves the deadline out of reach once there is
      // a text.
      late = now >= now_.plugin_deadline;
      // Until finish_recording() has set the time, zero seconds are shown.
      const auto waited =
          now_.recognizing_since == Time()
              ? 0
              : static_cast<int32_t>(duration_cast<seconds>(now - now_.recognizing_since).count());
      // The loop comes by several times a second, but the display changes only with the whole
      // second.
      if (!late && waited != now_.shown_seconds) {
        now_.shown_seconds = waited;
        ui_->show_waiting(now_.manifest.name, waited, now_.partial_shown);
      }
    }
  }
  // The lock is gone by now, but end_with() compares the serial again and leaves a newer dictation
  // alone.
  if (late) return end_with(serial, VoiceUi::Message::pluginTimeout);
  if (!listening) return;
  const plugin::HoldStatus status = host_->hold_state(hold);
  if (status.state != plugin::HoldState::broken) return show_plugin_partial(serial);
  end_with(serial, message_of(status.cause));
}

void VoiceService::show_plugin_partial(uint64_t serial) {
  VoiceBackend* backend = nullptr;
  uint32_t session = 0;
  {
    std::lock_guard lock(mutex_);
    if (!is_current(serial, VoiceState::listening) || !now_.streaming) return;
    backend = now_.backend;
    session = now_.session;
  }
  auto text = backend->partial(serial);
  if (!text) return;
  text = tidy(std::move(*text), session);
  std::lock_guard lock(mutex_);
  if (!is_current(serial, VoiceState::listening)) return;
  // An empty text is passed on only to wipe a partial one that is already on show.
  if (!text->empty() || now_.partial_shown) ui_->show_partial(*text);
  now_.partial_shown = !text->empty();
}

}  // namespace mivora
