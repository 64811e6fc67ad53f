/*
 * Records one stretch of sound at a time on a thread made for it. start() launches record(), which
 * opens the source and then sleeps until the shared done flag is set by a full buffer, a failure,
 * a source without sound, or halt(). Meanwhile the source's callbacks go through deliver(), which
 * keeps the samples and has look_at() cut them into detector windows for the listener. stop()
 * joins the thread and hands the samples over, so it has to come between two recordings, and
 * start() calls it itself. RecorderInput adds the choice and loading of the detector.
 */
#include "service/voice/voice_recorder.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

#include "engine/config/config.h"
#include "formats/voice_model.h"

namespace mivora::voice {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// start() multiplies this by the seconds allowed, so a limit of 60 s lets 960,000 samples in.
constexpr size_t kSamplesPerSecond = 16'000;

// How full the bars are: empty at -50 dB, full at -10 dB.
float shown_level(const float* window) {
  double sum = 0;
  for (size_t i = 0; i < kDetectorWindow; ++i) sum += double{window[i]} * double{window[i]};
  const double loud = std::sqrt(sum / kDetectorWindow);
  // The 1e-9 keeps log10 away from zero: pure silence comes out at -180 dB and is clamped to 0. A
  // window at -30 dB gives (-30 + 50) / 40 = 0.5.
  return static_cast<float>(std::clamp((20 * std::log10(loud + 1e-9) + 50) / 40, 0.0, 1.0));
}

VoiceListener::Error error_of(AudioSource::Status status) {
  switch (status) {
    case AudioSource::Status::no_device:
      return VoiceListener::Error::no_microphone;
    case AudioSource::Status::not_permitted:
      return VoiceListener::Error::microphone_denied;
    default:
      return VoiceListener::Error::microphone_failed;
  }
}

}  // namespace

// Callbacks of the sound hold data_mutex; state_mutex may be taken with it, never the
// other way round. The recording thread alone opens and stops the source.
struct VoiceRecorder::Impl {
  VoiceListener listener;
  AudioSourceFactory make_source;
  std::thread thread;

  // Guards samples, pending and the detector while sound comes in.
  std::mutex data_mutex;
  size_t most_samples = 0;
  std::vector<float> samples;
  std::vector<float> pending;  // not looked at yet
  // Kept apart from the pointer because null is a valid choice: windows are then still reported,
  // with speech false.
  bool has_detector = false;
  SpeechDetector* detector = nullptr;

  mutable std::mutex state_mutex;
  std::condition_variable changed;
  // True before the first start(), so that an early halt() or end() changes nothing.
  bool done = true;
  bool full = false;
  bool stalled = false;
  // Tells a last_audio set by real sound from the one start() fills in; without sound, halt() does
  // not report a stall.
  bool has_audio = false;
  AudioSource::Status status = AudioSource::Status::ok;
  Clock::time_point last_audio;

  void deliver(const float* sound, size_t count);
  void look_at(const float* sound, size_t count);
  void end(AudioSource::Status why);
  void record();
};

void VoiceRecorder::Impl::deliver(const float* sound, size_t count) {
  if (count == 0) return;
  bool is_full = false;
  {
    std::lock_guard data(data_mutex);
    {
      std::lock_guard state(state_mutex);
      // Sound that arrives after the end was decided is dropped, so it can't grow the recording or
      // reach the listener.
      if (done) return;
      last_audio = Clock::now();
      has_audio = true;
    }
    // Only what still fits is kept. With 100 samples of room and 160 delivered, the last 60 are
    // lost and the recording counts as full.
    const size_t taken = std::min(count, most_samples - samples.size());
    samples.insert(samples.end(), sound, sound + taken);
    look_at(sound, taken);
    is_full = samples.size() >= most_samples;
  }
  if (!is_full) return;
  std::lock_guard state(state_mutex);
  // The state lock was free in between, so halt() or end() may have come first; then the recording
  // isn't reported as full.
  if (done) return;
  full = done = true;
  changed.notify_all();
}

// Needs data_mutex. Whatever doesn't fill a window stays in pending: two and a half windows of
// sound give two calls, and the half waits for the next delivery.
void VoiceRecorder::Impl::look_at(const float* sound, size_t count) {
  pending.insert(pending.end(), sound, sound + count);
  if (!has_detector) return;
  size_t at = 0;
  for (; pending.size() - at >= kDetectorWindow; at += kDetectorWindow) {
    const float* window = pending.data() + at;
    const bool speech = detector && detector->accept(window);
    if (listener.on_window) listener.on_window(window, kDetectorWindow, speech);
    if (listener.on_level) listener.on_level(shown_level(window), speech);
  }
  // Erased once after the loop, because window points into pending while the listener reads it.
  pending.erase(pending.begin(), pending.begin() + static_cast<ptrdiff_t>(at));
}

// The first reason wins; a failure after the end is ignored.
void VoiceRecorder::Impl::end(AudioSource::Status why) {
  std::lock_guard lock(state_mutex);
  if (done) return;
  status = why;
  done = true;
  changed.notify_all();
}

void VoiceRecorder::Impl::record() {
  using Status = AudioSource::Status;
  const std::unique_ptr<AudioSource> source = make_source ? make_source() : nullptr;
  // Stays failed if there is no factory or it returns null, so that case ends like a microphone
  // that won't start.
  Status started = Status::failed;
  if (source) {
    started = source->start({
        .on_open =
            [this] {
              if (listener.on_open) listener.on_open();
            },
        .on_samples = [this](const float* sound, size_t count) { deliver(sound, count); },
        .on_failure = [this](Status why) { end(why == Status::ok ? Status::failed : why); },
    });
  }
  if (started != Status::ok) end(started);
  {
    std::unique_lock lock(state_mutex);
    // deliver() moves last_audio without waking this thread, so the deadline is worked out anew
    // after each wait. With no_audio_ms at 1000 and the last sound at 700 ms, it wakes at 1000 and
    // then sleeps until 1700.
    while (!done) {
      const auto too_late = last_audio + milliseconds(listener.no_audio_ms);
      if (Clock::now() < too_late) {
        changed.wait_until(lock, too_late);
        continue;
      }
      status = Status::failed;
      done = true;
    }
  }
  // Called without state_mutex, which a callback still inside deliver() may need.
  if (source) source->stop();
  Status why = Status::ok;
  bool was_full = false;
  {
    std::lock_guard lock(state_mutex);
    why = std::exchange(status, Status::ok);
    was_full = std::exchange(full, false);
  }
  // Reported with no lock held and after the source has stopped, so the listener may call halt()
  // or has_samples() from here.
  if (why != Status::ok && listener.on_error) listener.on_error(error_of(why));
  if (was_full && listener.on_full) listener.on_full();
}

VoiceRecorder::VoiceRecorder() : impl_(std::make_unique<Impl>()) {}
VoiceRecorder::~VoiceRecorder() { stop(nullptr); }

void VoiceRecorder::start(const AudioSourceFactory& source, int seconds, VoiceListener listener) {
  stop(nullptr);
  // Asked after the old thread was joined, since the wish may have gone while that took its time.
  if (listener.still_wanted && !listener.still_wanted()) return;
  Impl& own = *impl_;
  own.has_detector = false;
  own.detector = nullptr;
  own.listener = std::move(listener);
  own.make_source = source;
  // Zero or negative seconds count as one, so there is room for at least 16,000 samples.
  own.most_samples = static_cast<size_t>(std::max(seconds, 1)) * kSamplesPerSecond;
  own.done = own.full = own.stalled = own.has_audio = false;
  own.status = AudioSource::Status::ok;
  own.last_audio = Clock::now();
  own.thread = std::thread([&own] { own.record(); });
}

void VoiceRecorder::set_detector(SpeechDetector* detector) {
  // Clears what an earlier recording left in the detector, before any window of this one reaches
  // it.
  if (detector) detector->reset();
  std::lock_guard lock(impl_->data_mutex);
  impl_->detector = detector;
  impl_->has_detector = true;
  // Works through the sound that piled up before the detector came. The listener is called on the
  // caller's thread here, and the lock keeps new sound behind the old.
  impl_->look_at(nullptr, 0);
}

std::vector<float> VoiceRecorder::stop(bool* heard) {
  Impl& own = *impl_;
  if (heard) *heard = false;
  // Never started, or stopped already: there is nothing to hand over.
  if (!own.thread.joinable()) return {};
  halt();
  {
    // Who asked for the end needs no report of it.
    std::lock_guard lock(own.state_mutex);
    own.status = AudioSource::Status::ok;
    own.full = false;
  }
  own.thread.join();
  // Read after the join, when the source no longer feeds the detector. Without a detector the
  // answer is false.
  if (heard) *heard = own.detector && own.detector->heard();
  std::lock_guard lock(own.data_mutex);
  own.pending.clear();
  return std::exchange(own.samples, {});
}

// Only sets the flag and wakes record(), which does the stopping. It takes state_mutex alone, so
// callbacks that hold data_mutex may call it.
void VoiceRecorder::halt() {
  std::lock_guard lock(impl_->state_mutex);
  if (impl_->done) return;
  // Must be judged before done is set, as deliver() stops updating last_audio from then on.
  impl_->stalled =
      impl_->has_audio && Clock::now() - impl_->last_audio > milliseconds(impl_->listener.stall_ms);
  impl_->done = true;
  impl_->changed.notify_all();
}

// Copies the whole recording so far, and deliver() waits while it does.
std::vector<float> VoiceRecorder::snapshot() {
  std::lock_guard lock(impl_->data_mutex);
  return impl_->samples;
}

bool VoiceRecorder::has_samples() {
  std::lock_guard lock(impl_->data_mutex);
  return !impl_->samples.empty();
}

bool VoiceRecorder::stalled() const {
  std::lock_guard lock(impl_->state_mutex);
  return impl_->stalled;
}

// Stays true after the thread has ended by itself, until stop() joins it.
bool VoiceRecorder::recording() const { return impl_->thread.joinable(); }

namespace {

// Every speech model brings one; that of the chosen model comes first.
std::string find_detector(const Config& config) {
  for (const VoiceModel model :
       {parse_voice_model(config.model), VoiceModel::SenseVoice, VoiceModel::Qwen3Asr}) {
    InstalledModel installed;
    if (find_installed(model, &installed)) return installed.vad;
  }
  return {};
}

}  // namespace

bool RecorderInput::has_detector(const Config& config) { return !find_detector(config).empty(); }

// Loads only if the path has changed, and remembers the path only after success, so a failed load
// is tried again.
bool RecorderInput::load_detector(const Config& config, std::string* error) {
  const std::string path = find_detector(config);
  if (!detector_.loaded() || detector_path_ != path) {
    if (!detector_.load(path, error)) return false;
    detector_path_ = path;
  }
  // Needed even when nothing was loaded, because start() takes the detector away from the
  // recorder.
  recorder_.set_detector(&detector_);
  return true;
}

}  // namespace mivora::voice
