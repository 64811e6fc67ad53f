#pragma once

// The keys that switch the way of typing: Chinese or English, punctuation, width, voice
// input. Each has a shortcut, or taps of lone modifier keys.

#include <array>
#include <map>
#include <string>
#include <string_view>

#include "KolvaSettings/logic/state/json_value.h"
#include "formats/keyboard_shortcut.h"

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

  JSONValue writing(const JSONValue& to) const;

  // These settings travel together: a patch that holds one gets the others.
  static JSONValue completing(const JSONValue& patch, const JSONValue& from);
};

}  // namespace kolva::settings
