/*
 * Turns key events into the request codes of a dictation. configure() makes bindings from the
 * settings, a KeyGestureTracker finds gestures in the keys, and handle() sends a code for those
 * that matter. Two things are remembered between events: whether a held key really began to
 * listen, and which key of a shortcut is still repeating.
 */
#include "service/voice/voice_key_reader.h"

#include <string_view>
#include <utility>

#include "engine/config/config.h"
#include "formats/key_event.h"

namespace mivora {
namespace {

constexpr uint32_t kToggle = 151;
constexpr uint32_t kFinish = 152;
constexpr uint32_t kCancel = 153;
constexpr uint32_t kAnyOtherKey = 252;

constexpr int32_t kShortcut = 1;
constexpr int32_t kModifierKey = 2;

// A name without a side means both keys. Other names, such as "F13", give nothing and so make no
// binding.
std::vector<uint32_t> keys_named(std::string_view name) {
  if (name == "Shift_L") return {kVkLeftShift};
  if (name == "Shift_R") return {kVkRightShift};
  if (name == "Shift") return {kVkLeftShift, kVkRightShift};
  if (name == "Control_L") return {kVkLeftControl};
  if (name == "Control_R") return {kVkRightControl};
  if (name == "Control") return {kVkLeftControl, kVkRightControl};
  if (name == "Alt_L") return {kVkLeftAlt};
  if (name == "Alt_R") return {kVkRightAlt};
  if (name == "Alt") return {kVkLeftAlt, kVkRightAlt};
  return {};
}

std::vector<GestureBinding> modifier_bindings(const Config& config, bool hold) {
  std::vector<GestureBinding> bindings;
  if (!config.voice_enable) return bindings;
  for (const auto& [name, action] : config.switch_key) {
    if (action != "toggle_voice") continue;
    for (const uint32_t key : keys_named(name)) {
      bindings.push_back({kModifierKey, GestureBinding::Kind::modifier, {}, key, hold});
    }
  }
  return bindings;
}

bool holds(const Config& config) { return config.key_mode == "hold"; }

}  // namespace

// Null and settings that fit come back as they are. The others are shared and const, so the mode
// is changed in a copy; this also happens to hold mode with voice turned off.
std::shared_ptr<const Config> VoiceKeyReader::service_config(std::shared_ptr<const Config> config) {
  if (!config || !holds(*config) || !modifier_bindings(*config, true).empty()) return config;
  auto tapped = std::make_shared<Config>(*config);
  tapped->key_mode = "tap";
  return tapped;
}

void VoiceKeyReader::configure(const Config& config) {
  const bool hold = holds(config);
  std::vector<GestureBinding> bindings = modifier_bindings(config, hold);
  if (config.voice_enable && config.voice_input.key != 0) {
    bindings.insert(bindings.begin(),
                    {kShortcut, GestureBinding::Kind::shortcut, config.voice_input, 0, false});
  }
  // The same settings again must not disturb a key that is down: clearing the state below would
  // lose the finish of a dictation under way.
  if (hold == hold_mode_ && config.hold_ms == hold_ms_ && bindings == bindings_) return;
  hold_mode_ = hold;
  hold_ms_ = config.hold_ms;
  bindings_ = bindings;
  tracker_.configure(std::move(bindings), static_cast<uint32_t>(hold_ms_));
  listens_while_held_ = false;
  swallowed_ = 0;
}

void VoiceKeyReader::handle(const KeyGestureTracker::Gestures& gestures, const Send& send) {
  using Event = Gesture::Event;
  for (const Gesture& gesture : gestures) {
    if (gesture.binding == kShortcut) {
      if (gesture.event == Event::pressed) send(kToggle);
    } else if (!hold_mode_) {
      // A tap counts at its release, so that another key in between can still spoil it.
      if (gesture.event == Event::released) send(kToggle);
    } else if (gesture.event == Event::hold_began) {
      constexpr uint32_t kListening = 1;
      // If the service refuses, the flag stays false and the release sends nothing.
      listens_while_held_ = send(kToggle) == kListening;
    } else if (std::exchange(listens_while_held_, false)) {
      if (gesture.event != Event::hold_ended) {
        send(kCancel);
      } else if (gesture.cause != Gesture::Cause::focus_lost) {
        send(kFinish);
      }
    }
  }
}

// Releases of other than modifier keys are not reported: a shortcut ends at once.
bool VoiceKeyReader::key_down(uint32_t key, uint32_t modifiers, bool repeat, uint64_t time,
                              const Send& send) {
  // Repeats of the shortcut's key are taken without asking the tracker, so they neither type nor
  // toggle again.
  if (repeat && key == swallowed_) return true;
  const KeyGestureTracker::Gestures gestures = tracker_.key(key, false, modifiers, time);
  const bool ours = tracker_.owner(key) == kShortcut;
  swallowed_ = ours ? key : 0;
  // Needed for keys that are not ours too: a letter typed while the voice key is held cancels the
  // dictation.
  handle(gestures, send);
  if (ours) tracker_.key(key, true, modifiers, time);
  return ours;
}

void VoiceKeyReader::modifier(uint32_t key, bool down, uint32_t modifiers, bool spoiled,
                              uint64_t time, const Send& send) {
  swallowed_ = 0;
  // A second press of a key that the tracker still has down. The tick reports this one key as up,
  // and its gestures are dropped, so the lost release toggles nothing.
  if (!hold_mode_ && down && tracker_.owner(key) >= 0) {
    // Its release was never seen.
    tracker_.tick(time, [key](uint32_t other) { return other != key; });
  }
  // Must come before the release: the made-up key press spoils the tap, which would otherwise
  // toggle.
  if (!hold_mode_ && !down && spoiled) handle(tracker_.key(kAnyOtherKey, false, 0, time), send);
  handle(tracker_.key(key, !down, modifiers, time), send);
}

void VoiceKeyReader::other_key(uint64_t time, const Send& send) {
  swallowed_ = 0;
  handle(tracker_.key(kAnyOtherKey, false, 0, time), send);
}

void VoiceKeyReader::tick(uint64_t time, const Held& held, const Send& send) {
  // A hold begins here, since a key that just stays down brings no event: pressed at 2000 with a
  // threshold of 400 ms, it begins with the tick at 2400.
  handle(tracker_.tick(time, held), send);
}

void VoiceKeyReader::focus_lost(const Send& send) {
  swallowed_ = 0;
  handle(tracker_.focus_lost(), send);
  // Cleared after handle(), which still reads it; a release that comes later then sends nothing.
  listens_while_held_ = false;
}

}  // namespace mivora
