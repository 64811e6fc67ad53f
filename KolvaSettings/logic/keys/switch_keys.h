#pragma once

// The keys that switch the way of typing: Chinese or English, punctuation, width, voice
// input. Each has a shortcut, or taps of lone modifier keys.

#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/keys/key_choice.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

enum class SwitchSlot { chineseEnglish, inputStyle, punctuation, width, voice };

inline constexpr std::array allSwitchSlots = {SwitchSlot::chineseEnglish, SwitchSlot::inputStyle,
                                              SwitchSlot::punctuation, SwitchSlot::width,
                                              SwitchSlot::voice};

std::string_view shortcutName(SwitchSlot slot);     // "ascii_toggle", below "shortcuts"
std::string_view defaultShortcut(SwitchSlot slot);  // "Ctrl+;", or "disabled"

struct SwitchKeys {
  // The modifier keys that can be tapped: "Shift_L".
  static constexpr std::array<std::string_view, 6> tapNames = {"Shift_L",   "Shift_R", "Control_L",
                                                               "Control_R", "Alt_L",   "Alt_R"};

  std::map<SwitchSlot, std::string> shortcuts;  // as stored, also what does not parse
  std::map<std::string, std::string> tapActions;
  mivora::KeyboardShortcut activateIME;  // read, never written

  SwitchKeys() = default;
  explicit SwitchKeys(const JSONValue& document);
  bool operator==(const SwitchKeys&) const = default;

  // What the slot is set to. A shortcut hides the slot's taps.
  KeyChoice choice(SwitchSlot slot) const;
  std::vector<KeyChoice> choices() const;  // of all slots

  struct Refusal {
    enum class Case { takenBy, activateShortcut, notASwitchKey };
    Case what;
    SwitchSlot other = {};  // of `takenBy`
    bool operator==(const Refusal&) const = default;
  };
  // Why the slot can't have the key; absent when it can.
  std::optional<Refusal> refusal(SwitchSlot slot, const KeyChoice& choice) const;

  SwitchKeys setting(SwitchSlot slot, const KeyChoice& to) const;

  // The slots get their default keys. Others that hold one of those lose it.
  struct Restored;
  Restored restoringDefaults(const std::vector<SwitchSlot>& slots) const;

  JSONValue writing(const JSONValue& to) const;

  // These settings travel together: a patch that holds one gets the others.
  static JSONValue completing(const JSONValue& patch, const JSONValue& from);
};

struct SwitchKeys::Restored {
  SwitchKeys keys;
  std::vector<SwitchSlot> cleared;
};

}  // namespace kolva::settings
