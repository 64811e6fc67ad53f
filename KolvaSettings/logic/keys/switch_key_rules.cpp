// Which key a slot has, and which it may have.

#include <algorithm>
#include <set>

#include "KolvaSettings/logic/keys/switch_keys.h"

namespace kolva::settings {
namespace {

using mivora::KeyboardShortcut;

// A tap with this action belongs to no slot, just like a tap without an entry.
constexpr std::string_view kNoAction = "noop";
// The order decides what choice() reports for a slot with taps of several families: with both
// Shift keys and left Control it is Shift.
constexpr std::array kFamilies = {ModifierFamily::shift, ModifierFamily::control,
                                  ModifierFamily::option};

// tapNames pairs left and right keys, so twice the family's number is the left key and one more
// the right: number 1 gives 2 and 3, Control_L and Control_R. The enum must keep the order of
// tapNames. `either` would come out as left, so namesOf() splits it first.
std::string tapName(ModifierFamily family, TapSide side) {
  const size_t left = 2 * static_cast<size_t>(family);
  return std::string(SwitchKeys::tapNames[side == TapSide::right ? left + 1 : left]);
}

std::vector<std::string> namesOf(const KeyTap& tap) {
  if (tap.side != TapSide::either) return {tapName(tap.family, tap.side)};
  return {tapName(tap.family, TapSide::left), tapName(tap.family, TapSide::right)};
}

// Indexed by the slot's number, so the order must be that of SwitchSlot.
std::string_view tapAction(SwitchSlot slot) {
  constexpr std::string_view kActions[] = {"code", "toggle_style", "toggle_punct", "toggle_shape",
                                           "toggle_voice"};
  return kActions[static_cast<size_t>(slot)];
}

// Every action that no other slot has belongs to the first.
std::optional<SwitchSlot> ownerOf(const std::string& action) {
  if (action == kNoAction) return {};
  for (const SwitchSlot slot : allSwitchSlots) {
    if (action == tapAction(slot)) return slot;
  }
  // "commit_code" is no slot's own action, for example, so a key that has it counts as a
  // Chinese/English key.
  return SwitchSlot::chineseEnglish;
}

std::optional<SwitchSlot> ownerOfTap(const SwitchKeys& keys, const std::string& name) {
  const auto action = keys.tapActions.find(name);
  return action == keys.tapActions.end() ? std::nullopt : ownerOf(action->second);
}

// Taps clash by family, whatever the side: left Shift and right Shift can't go to two slots.
// Shortcuts clash when equal. NoKey and UnknownKey clash with nothing, so several slots may be
// without a key.
bool clash(const KeyChoice& one, const KeyChoice& other) {
  const auto* tap = std::get_if<KeyTap>(&one);
  const auto* otherTap = std::get_if<KeyTap>(&other);
  if (tap && otherTap) return tap->family == otherTap->family;
  return std::holds_alternative<KeyboardShortcut>(one) && one == other;
}

SwitchKeys allDefaults(const SwitchKeys& keys) {
  SwitchKeys defaults = keys;
  for (const SwitchSlot slot : allSwitchSlots) {
    KeyboardShortcut shortcut;
    mivora::parse_keyboard_shortcut(defaultShortcut(slot), &shortcut);
    // A default that the activation shortcut already uses is left empty, so that restoring can't
    // bring about a conflict that refusal() would reject.
    if (shortcut == keys.activateIME) shortcut = {};
    defaults.shortcuts[slot] = mivora::keyboard_shortcut_string(shortcut);
  }
  // Writes an entry for all six names, so that no earlier action survives: the Shift keys get
  // "code", Control and Alt "noop".
  for (const std::string_view name : SwitchKeys::tapNames) {
    const bool isShift = name.starts_with("Shift");
    defaults.tapActions[std::string(name)] =
        isShift ? tapAction(SwitchSlot::chineseEnglish) : kNoAction;
  }
  return defaults;
}

}  // namespace

// Text that doesn't parse comes first, then a shortcut with a key, then the taps. A shortcut that
// parses to key 0 is an empty one and lets the taps show.
KeyChoice SwitchKeys::choice(SwitchSlot slot) const {
  const auto text = shortcuts.find(slot);
  if (text != shortcuts.end()) {
    KeyboardShortcut shortcut;
    if (!mivora::parse_keyboard_shortcut(text->second, &shortcut)) return UnknownKey{text->second};
    if (shortcut.key != 0) return shortcut;
  }
  for (const ModifierFamily family : kFamilies) {
    const bool left = ownerOfTap(*this, tapName(family, TapSide::left)) == slot;
    const bool right = ownerOfTap(*this, tapName(family, TapSide::right)) == slot;
    if (left && right) return KeyTap{family, TapSide::either};
    if (left) return KeyTap{family, TapSide::left};
    if (right) return KeyTap{family, TapSide::right};
  }
  return NoKey();
}

std::vector<KeyChoice> SwitchKeys::choices() const {
  std::vector<KeyChoice> all;
  for (const SwitchSlot slot : allSwitchSlots) all.push_back(choice(slot));
  return all;
}

std::optional<SwitchKeys::Refusal> SwitchKeys::refusal(SwitchSlot slot,
                                                       const KeyChoice& wanted) const {
  using enum Refusal::Case;
  // Giving up a key needs no check.
  if (std::holds_alternative<NoKey>(wanted)) return {};
  const auto* shortcut = std::get_if<KeyboardShortcut>(&wanted);
  const auto* tap = std::get_if<KeyTap>(&wanted);
  // An UnknownKey is neither a shortcut nor a tap, so it ends here as well.
  if (!tap &&
      (!shortcut || shortcut->key == 0 || !mivora::is_valid_input_mode_shortcut(*shortcut))) {
    return Refusal{notASwitchKey};
  }
  // Compares with what other slots show. Taps hidden behind their shortcuts are looked at further
  // down.
  for (const SwitchSlot other : allSwitchSlots) {
    if (other != slot && clash(choice(other), wanted)) return Refusal{takenBy, other};
  }
  if (shortcut) {
    if (*shortcut == activateIME) return Refusal{activateShortcut};
    return {};
  }
  // A slot may keep the tap it shows, whatever the other key of the family does.
  if (choice(slot) == wanted) return {};
  // A shortcut may hide taps. They give way, except to the voice key, or those of it.
  for (const std::string& name : namesOf({tap->family, TapSide::either})) {
    // Both sides are looked at even if one is wanted: left Alt is refused to the voice key while
    // right Alt has a hidden punctuation action.
    const auto owner = ownerOfTap(*this, name);
    if (!owner || *owner == slot) continue;
    if (*owner == SwitchSlot::voice || slot == SwitchSlot::voice) return Refusal{takenBy, *owner};
  }
  return {};
}

// Works on a copy and doesn't ask refusal(), which callers have to do first where it matters. An
// unknown key, or the present choice, changes nothing.
SwitchKeys SwitchKeys::setting(SwitchSlot slot, const KeyChoice& to) const {
  SwitchKeys keys = *this;
  if (std::holds_alternative<UnknownKey>(to) || to == choice(slot)) return keys;
  const auto* shortcut = std::get_if<KeyboardShortcut>(&to);
  const auto* tap = std::get_if<KeyTap>(&to);
  // For a tap or no key this stores an empty shortcut; the old one would go on hiding the taps in
  // choice().
  keys.shortcuts[slot] =
      mivora::keyboard_shortcut_string(shortcut ? *shortcut : KeyboardShortcut());

  const std::vector<std::string> taps = tap ? namesOf(*tap) : std::vector<std::string>();
  const auto isWanted = [&](const std::string& name) {
    return std::find(taps.begin(), taps.end(), name) != taps.end();
  };
  // An action that the slot's old taps agreed on moves along.
  std::set<std::string> actions;
  for (const std::string_view view : tapNames) {
    const std::string name(view);
    // Ownership is read from the unchanged object, not from the copy being edited, so the outcome
    // doesn't depend on the order of names.
    if (ownerOfTap(*this, name) != slot) continue;
    actions.insert(tapActions.at(name));
    // Runs for a new shortcut too, so the slot's hidden taps are cleared and don't reappear later.
    if (!isWanted(name)) keys.tapActions[name] = kNoAction;
  }
  // If both Shift keys had "commit_code", the new key gets it. If one had "code" and the other
  // "commit_code", or there was no tap, the slot's own action is used.
  const std::string action = actions.size() == 1 ? *actions.begin() : std::string(tapAction(slot));
  for (const std::string& name : taps) {
    if (ownerOfTap(*this, name) != slot) keys.tapActions[name] = action;
  }
  return keys;
}

SwitchKeys::Restored SwitchKeys::restoringDefaults(const std::vector<SwitchSlot>& slots) const {
  const SwitchKeys defaults = allDefaults(*this);
  const auto isRestored = [&](SwitchSlot slot) {
    return std::find(slots.begin(), slots.end(), slot) != slots.end();
  };
  Restored restored{*this, {}};
  for (const SwitchSlot other : allSwitchSlots) {
    if (isRestored(other)) continue;
    // Checked against the choices before the restore, so `cleared` names just those slots that
    // held a key now taken back.
    const bool clashes = std::any_of(slots.begin(), slots.end(), [&](SwitchSlot slot) {
      return clash(choice(other), defaults.choice(slot));
    });
    if (!clashes) continue;
    restored.keys = restored.keys.setting(other, NoKey());
    restored.cleared.push_back(other);
  }
  for (const SwitchSlot slot : allSwitchSlots) {
    if (!isRestored(slot)) continue;
    // Emptying the slot first drops a custom action. Otherwise Shift taps with "commit_code" would
    // equal the default choice, and setting() would leave them as they are.
    restored.keys = restored.keys.setting(slot, NoKey()).setting(slot, defaults.choice(slot));
  }
  return restored;
}

}  // namespace kolva::settings
