#pragma once

#include <functional>
#include <memory>
#include <string>

#include "bridge/kvb_voice.h"

namespace kolva {

// Where no program may place a window: the input method's symbol in the desktop's panel
// tells that Kolva listens, and the desktop shows the notices.
struct VoiceNoticesDesktop {
  std::function<void(const std::string& symbol)> showSymbol;  // empty: the usual one
  std::function<void(const std::string& message)> showNotice;
  bool prefersChinese = true;
};

std::unique_ptr<mivora::VoiceUi> makeVoiceNotices(VoiceNoticesDesktop desktop);

}  // namespace kolva
