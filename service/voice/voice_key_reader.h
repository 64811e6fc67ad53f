#pragma once

// Makes the hot keys of the settings requests for a dictation. Main thread.

#include <memory>

#include "service/voice/key_gestures.h"
#include "service/voice_feature.h"

namespace mivora {

class VoiceKeyReader : public kvb::VoiceKeys {
 public:
  void configure(const Config& config) override;
  bool key_down(uint32_t key, uint32_t modifiers, bool repeat, uint64_t time,
                const Send& send) override;
  void modifier(uint32_t key, bool down, uint32_t modifiers, bool spoiled, uint64_t time,
                const Send& send) override;
  void other_key(uint64_t time, const Send& send) override;
  void tick(uint64_t time, const Held& held, const Send& send) override;
  void focus_lost(const Send& send) override;
  bool needs_ticks() const override { return hold_mode_ && tracker_.any_pressed(); }

  // The settings as the voice service must see them: only modifier keys can be held.
  static std::shared_ptr<const Config> service_config(std::shared_ptr<const Config> config);

 private:
  void handle(const KeyGestureTracker::Gestures& gestures, const Send& send);

  KeyGestureTracker tracker_;
  std::vector<GestureBinding> bindings_;
  int hold_ms_ = 400;
  bool hold_mode_ = false;
  bool listens_while_held_ = false;
  uint32_t swallowed_ = 0;  // the shortcut's key: its repeats type nothing
};

}  // namespace mivora
