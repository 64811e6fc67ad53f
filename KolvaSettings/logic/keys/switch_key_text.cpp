/*
 * Turns slots, key choices and refusals into text for display. The functions that take UIStrings
 * return text that is ready to show, while labelKey(), hintKey(), holdNote() and
 * systemShortcutAdvice() return the key of a text for the caller to look up. name() is put
 * together from modifier names and keyName(); refusal() and clearedNote() rest on slot() and
 * pageTitle(). Nothing is remembered between calls.
 */
#include "KolvaSettings/logic/keys/switch_key_text.h"

namespace kolva::settings {
namespace {

constexpr uint32_t kShift = modifierBit(ModifierFamily::shift);
constexpr uint32_t kControl = modifierBit(ModifierFamily::control);
constexpr uint32_t kOption = modifierBit(ModifierFamily::option);
constexpr uint32_t kSpace = 0x20;
// Function keys are numbered in a row, 0x70 + 7 being F8, so that the advice can test ranges.
constexpr uint32_t kF1 = 0x70;
constexpr uint32_t kF8 = 0x77;
constexpr uint32_t kF11 = 0x7A;
constexpr uint32_t kGrave = 0xC0;

std::string familyName(ModifierFamily family, const UIStrings& strings) {
  // In the order of ModifierFamily, whose number is the index.
  constexpr std::string_view kKeys[] = {"keys.mod_shift", "keys.mod_ctrl", "keys.mod_alt"};
  return strings(kKeys[static_cast<size_t>(family)]);
}

// "?" for a key without a name.
std::string keyName(uint32_t key) {
  // Formats the key without modifiers; "disabled" in return means that there is no name for it.
  const std::string name = mivora::keyboard_shortcut_string({0, key});
  return name == "disabled" ? "?" : name;
}

std::string pageTitle(SwitchSlot slot, const UIStrings& strings) {
  return strings(PageRegistry::info(pageOf(slot)).titleKey);
}

}  // namespace

const char* labelKey(SwitchSlot slot) {
  // One entry per slot in the order of SwitchSlot; a new slot needs one here and in hintKey().
  constexpr const char* kKeys[] = {"keys.switch", "keys.style", "keys.punct", "keys.shape",
                                   "keys.voice"};
  return kKeys[static_cast<size_t>(slot)];
}

const char* hintKey(SwitchSlot slot) {
  constexpr const char* kKeys[] = {"keys.switch_hint", "keys.style_hint", nullptr, nullptr,
                                   "keys.voice_hint"};
  return kKeys[static_cast<size_t>(slot)];
}

namespace SwitchKeyText {

std::string modifier(ModifierFamily family, TapSide side, const UIStrings& strings) {
  const std::string name = familyName(family, strings);
  if (side == TapSide::either) return name;
  return strings(side == TapSide::left ? "keys.side_left" : "keys.side_right") + " " + name;
}

std::string side(TapSide side, ModifierFamily family, const UIStrings& strings) {
  if (side == TapSide::either) return strings("keys.side_either");
  return strings.format("keys.side_only", {modifier(family, side, strings)});
}

std::string name(const KeyChoice& choice, const UIStrings& strings) {
  if (std::holds_alternative<NoKey>(choice)) return strings("keys.none");
  // Shows the stored text as it is, so the user can recognise a shortcut that doesn't parse.
  if (const auto* unknown = std::get_if<UnknownKey>(&choice)) return unknown->text;
  if (const auto* tap = std::get_if<KeyTap>(&choice)) {
    return modifier(tap->family, tap->side, strings);
  }
  const auto& shortcut = std::get<mivora::KeyboardShortcut>(choice);
  std::string text;
  // The order is fixed here and doesn't follow the bits: Ctrl+Alt+Q gives the control name, the
  // option name and then Q, with " + " between them.
  for (const auto family :
       {ModifierFamily::control, ModifierFamily::option, ModifierFamily::shift}) {
    if (shortcut.modifiers & modifierBit(family)) text += familyName(family, strings) + " + ";
  }
  return text + keyName(shortcut.key);
}

std::string slot(SwitchSlot slot, const UIStrings& strings) {
  std::string name = strings(labelKey(slot));
  // Goes round until a pass removes nothing, since endings may be stacked: "Style : " loses its
  // last space, then the colon and the space before it.
  for (bool isTrimmed = true; isTrimmed;) {
    isTrimmed = false;
    for (const std::string_view end : {":", "：", " "}) {
      if (!name.ends_with(end)) continue;
      // Cuts by the length of the ending, because the full-width colon takes more than one byte.
      name.resize(name.size() - end.size());
      isTrimmed = true;
    }
  }
  return name;
}

std::string refusal(const SwitchKeys::Refusal& refusal, SwitchSlot of, const UIStrings& strings) {
  using enum SwitchKeys::Refusal::Case;
  if (refusal.what == activateShortcut) return strings("keys.conflict");
  if (refusal.what == notASwitchKey) return strings("keys.invalid");
  // Only `takenBy` gets this far, the one case in which `other` means something.
  const std::string taker = slot(refusal.other, strings);
  // The page is named only if the other slot is on a different one, where the user wouldn't see
  // it.
  if (pageOf(refusal.other) == pageOf(of)) return strings.format("keys.taken", {taker});
  return strings.format("keys.taken_on_page", {taker, pageTitle(refusal.other, strings)});
}

std::string clearedNote(const std::vector<SwitchSlot>& slots, SettingsPage restoredOn,
                        const UIStrings& strings) {
  // The voice key alone, lost to the keys page, has a text of its own. Other lists get one line
  // per slot.
  if (restoredOn == SettingsPage::keys && slots == std::vector{SwitchSlot::voice}) {
    return strings("keys.voice_cleared");
  }
  std::string note;
  for (const SwitchSlot one : slots) {
    if (!note.empty()) note += "\n";
    note += strings.format("keys.other_cleared", {slot(one, strings), pageTitle(one, strings)});
  }
  return note;
}

std::optional<std::string> holdNote(const std::string& mode, const KeyChoice& voiceKey) {
  // Only a shortcut in "hold" mode brings the note; a tap, no key or an unknown key doesn't.
  if (mode != "hold" || !std::holds_alternative<mivora::KeyboardShortcut>(voiceKey)) return {};
  return "mac.keys.voice_hold_combo";
}

}  // namespace SwitchKeyText

std::optional<std::string> systemShortcutAdvice(const mivora::KeyboardShortcut& shortcut) {
  const uint32_t key = shortcut.key;
  const uint32_t modifiers = shortcut.modifiers;
  if (key == 0) return {};
  // Modifiers are compared as a whole, so Ctrl+Shift+Space gets no advice. Alt+Space goes on to
  // the option advice below.
  if (key == kSpace && (modifiers == kControl || modifiers == (kControl | kOption))) {
    return "mac.keys.advice_input_source";
  }
  // F1 to F11 are settled in here, so Alt+F5 never reaches the option advice. Ctrl+F5 (0x74) is
  // within kF8, Ctrl+F9 (0x78) is not.
  if (key >= kF1 && key <= kF11) {
    if (modifiers == 0) return "mac.keys.advice_function_key";
    if (modifiers == kControl && key <= kF8) return "mac.keys.advice_keyboard_focus";
    return {};
  }
  if (modifiers == kControl) {
    if (key >= '1' && key <= '9') return "mac.keys.advice_desktops";
    const bool isLetter = key >= 'A' && key <= 'Z';
    // The range test comes first, so only values from 'A' to 'Z' are narrowed to char and searched
    // for.
    const bool edits = isLetter && std::string_view("BDEHKLNOPRTUW").find(static_cast<char>(key)) !=
                                       std::string_view::npos;
    if (edits || key == kGrave) return "mac.keys.advice_editing";
  }
  if (modifiers == kOption || modifiers == (kOption | kShift)) return "mac.keys.advice_option";
  return {};
}

}  // namespace kolva::settings
