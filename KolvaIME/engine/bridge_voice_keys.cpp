/*
 * Hands key events to the engine's voice object with modifiers as plain numbers. The engine
 * answers partly by calling send during the call, so each method that takes a send wraps it to
 * speak in numbers as well.
 */
#include "KolvaIME/engine/bridge_voice_keys.h"

namespace kolva {
namespace {

// Used only during the call that it is given to.
kvb::KVBVoiceKeys::Send rawStates(const VoiceKeys::Send& send) {
  // Holds the caller's function by reference and so must not be stored: it would dangle once the
  // call returns.
  return [&send](uint32_t code) { return static_cast<uint32_t>(send(code)); };
}

}  // namespace

bool BridgeVoiceKeys::keyDown(uint32_t virtualKey, EngineModifiers modifiers, bool isRepeat,
                              double time, const Send& send) {
  return raw_->keyDown(virtualKey, raw(modifiers), isRepeat, time, rawStates(send));
}

void BridgeVoiceKeys::modifierKey(uint32_t virtualKey, bool isDown, EngineModifiers modifiers,
                                  bool spoiled, double time, const Send& send) {
  raw_->modifierKey(virtualKey, isDown, raw(modifiers), spoiled, time, rawStates(send));
}

void BridgeVoiceKeys::otherKey(double time, const Send& send) {
  raw_->otherKeyAtTime(time, rawStates(send));
}

// held goes through unwrapped; only send needs its result turned into a number.
void BridgeVoiceKeys::tick(double time, const Held& held, const Send& send) {
  raw_->tickAtTime(time, held, rawStates(send));
}

}  // namespace kolva
