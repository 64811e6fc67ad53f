// The microphone, through the desktop's sound server. Its library is opened when the first
// microphone is made: without voice input Kolva does without it.

#include <dlfcn.h>
#include <pulse/pulseaudio.h>

#include <mutex>
#include <utility>

#include "service/voice/audio_source.h"

namespace mivora::voice {
namespace {

// The list is expanded twice, once to declare the pointers and once to look them up, so a function
// added here gets both.
#define KOLVA_PULSE_FUNCTIONS(use)                                                               \
  use(pa_threaded_mainloop_new) use(pa_threaded_mainloop_free) use(pa_threaded_mainloop_start)   \
      use(pa_threaded_mainloop_stop) use(pa_threaded_mainloop_lock)                              \
          use(pa_threaded_mainloop_unlock) use(pa_threaded_mainloop_get_api) use(pa_context_new) \
              use(pa_context_connect) use(pa_context_disconnect) use(pa_context_unref)           \
                  use(pa_context_set_state_callback) use(pa_context_get_state)                   \
                      use(pa_context_errno) use(pa_stream_new) use(pa_stream_connect_record)     \
                          use(pa_stream_disconnect) use(pa_stream_unref)                         \
                              use(pa_stream_set_state_callback) use(pa_stream_set_read_callback) \
                                  use(pa_stream_get_state) use(pa_stream_peek) use(pa_stream_drop)

// The pointers may be used only when `complete` is true: the library was opened and every function
// in the list was found.
struct Pulse {
#define KOLVA_DECLARE(name) decltype(&::name) name = nullptr;
  KOLVA_PULSE_FUNCTIONS(KOLVA_DECLARE)
#undef KOLVA_DECLARE
  bool complete = false;
};

const Pulse& pulse() {
  // Initialized once, even when several threads come here together. The library stays open because
  // these pointers are used until the process ends.
  static const Pulse library = [] {
    Pulse made;
    void* handle = ::dlopen("libpulse.so.0", RTLD_NOW | RTLD_LOCAL);  // never closed
    made.complete = handle != nullptr;
#define KOLVA_FIND(name)                                                               \
  if (handle) made.name = reinterpret_cast<decltype(&::name)>(::dlsym(handle, #name)); \
  made.complete = made.complete && made.name;
    KOLVA_PULSE_FUNCTIONS(KOLVA_FIND)
#undef KOLVA_FIND
    return made;
  }();
  return library;
}

// Everything happens on the library's thread, with its lock held.
class Microphone : public AudioSource {
 public:
  Microphone() { pulse(); }
  ~Microphone() override { stop(); }

  Status start(Sink sink) override {
    std::lock_guard lock(mutex_);
    const Pulse& pa = pulse();
    // stop() sets used_ too, so a source that was stopped before its start never opens the
    // microphone.
    if (used_ || !pa.complete) return Status::failed;
    used_ = true;
    sink_ = std::move(sink);
    loop_ = pa.pa_threaded_mainloop_new();
    if (!loop_) return Status::failed;
    context_ = pa.pa_context_new(pa.pa_threaded_mainloop_get_api(loop_), "Kolva");
    if (!context_) return Status::failed;
    // The loop's lock isn't needed yet, as its thread runs only from pa_threaded_mainloop_start()
    // on.
    pa.pa_context_set_state_callback(
        context_,
        [](pa_context*, void* self) { static_cast<Microphone*>(self)->context_changed(); }, this);
    // The flag keeps the library from launching a sound server when none is running. Whatever was
    // made before a failure stays in the members for stop() to free.
    if (pa.pa_context_connect(context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0 ||
        pa.pa_threaded_mainloop_start(loop_) < 0) {
      return Status::failed;
    }
    // This says only that connecting has begun; on_open follows once the stream is ready.
    return Status::ok;
  }

  void stop() override {
    std::lock_guard lock(mutex_);
    used_ = true;
    if (!loop_) return;
    const Pulse& pa = pulse();
    // Waits for a callback in progress. With the sink emptied under this lock, no further call
    // reaches its owner.
    pa.pa_threaded_mainloop_lock(loop_);
    sink_ = {};
    close_stream();
    if (context_) {
      pa.pa_context_set_state_callback(context_, nullptr, nullptr);
      pa.pa_context_disconnect(context_);
      pa.pa_context_unref(std::exchange(context_, nullptr));
    }
    // Released before the loop is stopped, because stopping waits for the loop's thread, which may
    // need the lock to finish. For the same reason a callback can't stop its own source: the
    // thread would wait for itself.
    pa.pa_threaded_mainloop_unlock(loop_);
    pa.pa_threaded_mainloop_stop(loop_);
    pa.pa_threaded_mainloop_free(std::exchange(loop_, nullptr));
  }

 private:
  void context_changed() {
    switch (pulse().pa_context_get_state(context_)) {
      case PA_CONTEXT_READY:
        return open_stream();
      case PA_CONTEXT_FAILED:
      case PA_CONTEXT_TERMINATED:
        return fail(Status::failed);
      default:
        return;
    }
  }

  void open_stream() {
    // 1,600 samples of 4 bytes each: 6,400 bytes.
    constexpr uint32_t kPiece = 16'000 / 10 * sizeof(float);  // 100 ms
    // Leaves a value to the server.
    constexpr auto kUnset = static_cast<uint32_t>(-1);
    const Pulse& pa = pulse();
    // The server converts from whatever the device delivers, so the sink gets this format with any
    // microphone.
    const pa_sample_spec format{PA_SAMPLE_FLOAT32NE, 16'000, 1};
    stream_ = pa.pa_stream_new(context_, "Dictation", &format, nullptr);
    if (!stream_) return fail(Status::failed);
    pa.pa_stream_set_state_callback(
        stream_, [](pa_stream*, void* self) { static_cast<Microphone*>(self)->stream_changed(); },
        this);
    pa.pa_stream_set_read_callback(
        stream_, [](pa_stream*, size_t, void* self) { static_cast<Microphone*>(self)->read(); },
        this);
    const pa_buffer_attr pieces{kUnset, kUnset, kUnset, kUnset, kPiece};
    // No device name is given, which selects the server's default source.
    if (pa.pa_stream_connect_record(stream_, nullptr, &pieces, PA_STREAM_ADJUST_LATENCY) < 0) {
      fail(Status::failed);
    }
  }

  void stream_changed() {
    const Pulse& pa = pulse();
    const pa_stream_state_t state = pa.pa_stream_get_state(stream_);
    if (state == PA_STREAM_READY) {
      // The next loss is one of its own.
      opened_ = true;
      if (sink_.on_open) sink_.on_open();
    } else if (state == PA_STREAM_FAILED || state == PA_STREAM_TERMINATED) {
      // Read before close_stream(), whose calls can leave another error behind.
      const bool none = pa.pa_context_errno(context_) == PA_ERR_NOENTITY;
      close_stream();
      // A stream that had opened is replaced by a new one. If that one is lost before it opens,
      // opened_ is false and the failure is reported, so a missing device doesn't cause endless
      // attempts.
      if (std::exchange(opened_, false)) return open_stream();  // unplugged: the next one
      fail(none ? Status::no_device : Status::failed);
    }
  }

  void read() {
    const Pulse& pa = pulse();
    for (;;) {
      const void* bytes = nullptr;
      size_t size = 0;
      // A size of 0 means that nothing is waiting, and then there is nothing to drop either.
      if (!stream_ || pa.pa_stream_peek(stream_, &bytes, &size) < 0 || size == 0) return;
      if (bytes && sink_.on_samples) {  // none: a hole in the sound
        sink_.on_samples(static_cast<const float*>(bytes), size / sizeof(float));
      }
      // A hole has a size but no bytes and must be dropped as well, or the next peek would return
      // it again.
      pa.pa_stream_drop(stream_);
    }
  }

  void close_stream() {
    if (!stream_) return;
    const Pulse& pa = pulse();
    // The callbacks go first: otherwise the disconnect could be taken for a lost stream and open
    // another.
    pa.pa_stream_set_state_callback(stream_, nullptr, nullptr);
    pa.pa_stream_set_read_callback(stream_, nullptr, nullptr);
    pa.pa_stream_disconnect(stream_);
    pa.pa_stream_unref(std::exchange(stream_, nullptr));
  }

  void fail(Status why) {
    // The sink is emptied before the call, so a failure is reported at most once and neither
    // samples nor on_open follow it.
    if (const auto failed = std::exchange(sink_, {}).on_failure) failed(why);
  }

  std::mutex mutex_;  // start and stop
  bool used_ = false;
  pa_threaded_mainloop* loop_ = nullptr;
  pa_context* context_ = nullptr;
  pa_stream* stream_ = nullptr;
  bool opened_ = false;
  Sink sink_;
};

}  // namespace

std::unique_ptr<AudioSource> make_microphone_source() { return std::make_unique<Microphone>(); }

}  // namespace mivora::voice
