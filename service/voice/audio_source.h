#pragma once

// Where sound comes from: 16,000 samples a second, one channel, from -1 to 1. Each
// recording has a source of its own, which is started once.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>

namespace mivora::voice {

class AudioSource {
 public:
  enum class Status : uint32_t { ok = 0, no_device = 1, not_permitted = 2, failed = 3 };

  // Called on a thread of the source, never after stop() has returned, and not for
  // stop() itself: a callback doesn't stop its own source.
  struct Sink {
    std::function<void()> on_open;  // from now on it hears
    std::function<void(const float* samples, size_t count)> on_samples;
    std::function<void(Status)> on_failure;  // at most once
  };

  virtual ~AudioSource() = default;  // stops
  virtual Status start(Sink sink) = 0;
  virtual void stop() = 0;  // any thread, also while start() runs
};

using AudioSourceFactory = std::function<std::unique_ptr<AudioSource>()>;

// The microphone that the desktop has chosen; it follows when people choose another.
std::unique_ptr<AudioSource> make_microphone_source();

}  // namespace mivora::voice
