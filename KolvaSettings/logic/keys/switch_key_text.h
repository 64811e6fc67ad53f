#pragma once

// What the window says about switch keys.

#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/keys/switch_keys_editor.h"
#include "KolvaSettings/logic/texts/ui_strings.h"

namespace kolva::settings {

// Keys of texts.
const char* labelKey(SwitchSlot slot);
const char* hintKey(SwitchSlot slot);  // null when there is nothing to add

namespace SwitchKeyText {

std::string modifier(ModifierFamily family, TapSide side, const UIStrings& strings);
std::string side(TapSide side, ModifierFamily family, const UIStrings& strings);
std::string name(const KeyChoice& choice, const UIStrings& strings);
// Of a slot, without a colon at its end.
std::string slot(SwitchSlot slot, const UIStrings& strings);
std::string refusal(const SwitchKeys::Refusal& refusal, SwitchSlot of, const UIStrings& strings);
// Empty when no other page lost a key.
std::string clearedNote(const std::vector<SwitchSlot>& slots, SettingsPage restoredOn,
                        const UIStrings& strings);
// The key of a text, for a voice key that can't be held down; absent when it can.
std::optional<std::string> holdNote(const std::string& mode, const KeyChoice& voiceKey);

}  // namespace SwitchKeyText

// The key of a text that says who else may want the shortcut; absent when nobody does.
std::optional<std::string> systemShortcutAdvice(const mivora::KeyboardShortcut& shortcut);

}  // namespace kolva::settings
