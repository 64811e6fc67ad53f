#pragma once

// The application's side of voice input: the devices it brings, what a session
// has recognised, and the reader of the voice key. Main thread.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "bridge/kvb_values.h"
#include "service/voice/feature.h"
#include "service/voice_feature.h"

namespace kvb {

class Core;
class KVBService;

// Makes the core's voice feature when the service starts.
class KVBVoiceDevices {
 public:
  using Factory = std::function<std::unique_ptr<VoiceFeature>()>;

  KVBVoiceDevices() = default;
  explicit KVBVoiceDevices(Factory factory) : factory_(std::move(factory)) {}
  // The real feature, with the application's panel.
  explicit KVBVoiceDevices(mivora::VoiceEnvironment environment)
      : factory_([environment = std::move(environment)] {
          return mivora::make_voice_feature(environment);
        }) {}
  const Factory& factory() const { return factory_; }

 private:
  Factory factory_;
};

struct KVBVoiceStatus {
  KVBVoiceState state = 0;
  std::string text;  // recognised, to be inserted now
};

// Tells the voice key from other keys. Times are seconds. `send` takes a voice key
// code and returns the voice state; it is called during the call that it came with.
class KVBVoiceKeys {
 public:
  using Send = std::function<KVBVoiceState(uint32_t code)>;
  using Held = std::function<bool(uint32_t keyCode)>;

  explicit KVBVoiceKeys(const std::shared_ptr<KVBService>& service);
  ~KVBVoiceKeys();

  // True when the key belongs to voice input.
  bool keyDown(uint32_t keyCode, uint32_t modifiers, bool isRepeat, double time, const Send& send);
  void modifierKey(uint32_t keyCode, bool isDown, uint32_t modifiers, bool spoiled, double time,
                   const Send& send);
  void otherKeyAtTime(double time, const Send& send);
  void tickAtTime(double time, const Held& held, const Send& send);
  void focusLost();
  bool needsTicks() const;

 private:
  VoiceKeys* keys();

  std::weak_ptr<KVBService> service_;
  std::weak_ptr<Core> core_;  // that `keys_` was made for
  std::unique_ptr<VoiceKeys> keys_;
};

}  // namespace kvb
