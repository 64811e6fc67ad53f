/*
 * Passes key events to the voice key reader of whichever core the service is running. Events that
 * need a reader go through `keys()`, which finds the core, makes or replaces the reader and gives
 * it the current settings. The service and the core are held weakly, so this object keeps neither
 * alive. Without a voice feature the events are dropped.
 */
#include "bridge/kvb_voice.h"

#include "bridge/kvb_service.h"
#include "service/core.h"

namespace kvb {

namespace {

// Rounds to the nearest millisecond: 1.2346 becomes 1235 and 0.0004 becomes 0. Negative times
// become 0, since converting them to an unsigned type would be undefined.
uint64_t milliseconds(double seconds) {
  return seconds > 0 ? static_cast<uint64_t>(seconds * 1000 + 0.5) : 0;
}

}  // namespace

KVBVoiceKeys::KVBVoiceKeys(const std::shared_ptr<KVBService>& service) : service_(service) {}
KVBVoiceKeys::~KVBVoiceKeys() = default;

// The reader of the core that runs now, with the settings of now; null without one.
VoiceKeys* KVBVoiceKeys::keys() {
  const auto service = service_.lock();
  const auto core = service ? service->currentCore() : nullptr;
  VoiceFeature* voice = core ? core->voice() : nullptr;
  if (!voice) {
    // The reader goes too, so that `needsTicks()` turns false once a call has found no voice
    // feature.
    keys_.reset();
    core_.reset();
    return nullptr;
  }
  // After a restart the service has another core, and a reader made for the old one must not be
  // used with it.
  if (!keys_ || core_.lock() != core) {
    keys_ = voice->make_keys();
    core_ = core;
  }
  const auto config = core->config();
  // Done on each call, so changed settings apply from the next key on without a notification.
  if (keys_ && config) keys_->configure(*config);
  return keys_.get();
}

bool KVBVoiceKeys::keyDown(uint32_t keyCode, uint32_t modifiers, bool isRepeat, double time,
                           const Send& send) {
  VoiceKeys* reader = keys();
  return reader && reader->key_down(keyCode, modifiers, isRepeat, milliseconds(time), send);
}

void KVBVoiceKeys::modifierKey(uint32_t keyCode, bool isDown, uint32_t modifiers, bool spoiled,
                               double time, const Send& send) {
  if (VoiceKeys* reader = keys()) {
    reader->modifier(keyCode, isDown, modifiers, spoiled, milliseconds(time), send);
  }
}

void KVBVoiceKeys::otherKeyAtTime(double time, const Send& send) {
  if (VoiceKeys* reader = keys()) reader->other_key(milliseconds(time), send);
}

void KVBVoiceKeys::tickAtTime(double time, const Held& held, const Send& send) {
  if (VoiceKeys* reader = keys()) reader->tick(milliseconds(time), held, send);
}

void KVBVoiceKeys::focusLost() {
  // Uses the reader at hand and makes none, as a new one would have no key to forget. The sender
  // given here passes nothing on and answers 0, idle.
  if (keys_) keys_->focus_lost([](uint32_t) { return 0u; });
}

bool KVBVoiceKeys::needsTicks() const { return keys_ && keys_->needs_ticks(); }

}  // namespace kvb
