#pragma once

// What the voice service asks of the recorder. Callbacks come from its threads, with a
// lock of its own: nobody may wait for it with a lock that a callback wants.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace mivora {

struct Config;

struct VoiceListener {
  enum class Error : uint32_t { no_microphone = 1, microphone_denied = 2, microphone_failed = 3 };

  // A window is 512 samples, 32 ms.
  std::function<void(float level, bool speech)> on_level;
  std::function<void(const float* samples, size_t count, bool speech)> on_window;
  std::function<void()> on_open;        // the microphone hears
  std::function<void(Error)> on_error;  // either this
  std::function<void()> on_full;        // or this, once
  std::function<bool()> still_wanted;   // asked before the microphone opens
  int64_t no_audio_ms = 5000;           // silence of the source that ends the recording
  int64_t stall_ms = 1500;              // and that makes a finished one useless
};

class VoiceInput {
 public:
  virtual ~VoiceInput() = default;
  // Does what the first start() would spend time on.
  virtual void prepare() {}
  // False when people have installed no speech model.
  virtual bool has_detector(const Config& config) = 0;
  virtual void start(int seconds, VoiceListener listener) = 0;
  // After start(): people speak already, and what they say waits for it.
  virtual bool load_detector(const Config& config, std::string* error) = 0;
  // Waits for the end; the samples are the caller's then. `heard`: there was speech.
  virtual std::vector<float> stop(bool* heard) = 0;
  virtual std::vector<float> snapshot() = 0;
  virtual bool recording() = 0;  // until stop(), also after it ended by itself
  virtual void halt() = 0;       // ends it without waiting
  virtual bool stalled() = 0;
  virtual bool has_samples() = 0;
};

}  // namespace mivora
