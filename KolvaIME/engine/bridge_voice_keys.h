/*
 * Gives the engine's voice key handling the shape of the VoiceKeys interface. It keeps no state of
 * its own, so what a key means depends on what the raw object remembers from earlier calls.
 */
#pragma once

#include "KolvaIME/adapter/voice_keys.h"
#include "bridge/kvb_voice.h"

namespace kolva {

// Asks the engine's voice feature what a key means.
class BridgeVoiceKeys : public VoiceKeys {
 public:
  // Takes sole ownership. The pointer must not be null, since it is used unchecked.
  explicit BridgeVoiceKeys(std::unique_ptr<kvb::KVBVoiceKeys> raw) : raw_(std::move(raw)) {}

  bool keyDown(uint32_t virtualKey, EngineModifiers modifiers, bool isRepeat, double time,
               const Send& send) override;
  void modifierKey(uint32_t virtualKey, bool isDown, EngineModifiers modifiers, bool spoiled,
                   double time, const Send& send) override;
  void otherKey(double time, const Send& send) override;
  void tick(double time, const Held& held, const Send& send) override;
  void focusLost() override { raw_->focusLost(); }
  bool needsTicks() const override { return raw_->needsTicks(); }

 private:
  const std::unique_ptr<kvb::KVBVoiceKeys> raw_;
};

}  // namespace kolva
