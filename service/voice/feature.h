#pragma once

// Voice input as the service core drives it. Main thread.

#include <functional>
#include <memory>

#include "service/voice/audio_source.h"
#include "service/voice/voice_ui.h"
#include "service/voice_feature.h"

namespace mivora {

// What the application brings.
struct VoiceEnvironment {
  std::function<std::unique_ptr<VoiceUi>()> make_ui;
  // Whether a password is being typed. On the main thread.
  std::function<bool()> secure_input;
  voice::AudioSourceFactory microphone = voice::make_microphone_source;
};

std::unique_ptr<kvb::VoiceFeature> make_voice_feature(const VoiceEnvironment& environment);

}  // namespace mivora
