#pragma once

// The small panel near the bottom of the screen that goes with a dictation. The voice
// service changes what it shows from any thread; the window follows on the main one.

#include <functional>
#include <memory>

#include "bridge/kvb_voice.h"

namespace kolva {

struct VoiceOverlayDesktop {
  std::function<bool()> isDark = {};
  bool prefersChinese = true;
};

std::unique_ptr<mivora::VoiceUi> makeVoiceOverlay(VoiceOverlayDesktop desktop);

}  // namespace kolva
